import type { MediaSources } from './media-sources'

export interface PlaybackLease {
  url: string
  /** Counts once, however often it is called. */
  release: () => void
}

interface Stream {
  opening: Promise<string | undefined>
  isOpen: boolean
  leases: Set<PlaybackLease>
}

/** Keeps at most one stream URL open for each file. */
export class MediaStreams {
  readonly #streams = new Map<string, Stream>()

  constructor(private readonly sources: MediaSources) {}

  /** The stream closes with its last lease. */
  async acquire(fileId: string, chatId?: string): Promise<PlaybackLease | undefined> {
    const stream = this.#streams.get(fileId) ?? this.#open(fileId, chatId)
    const release = () => {
      stream.leases.delete(lease)
      if (!stream.leases.size && this.#streams.get(fileId) === stream) this.close(fileId)
    }
    // The lease counts from now, so that another holder's release cannot close the stream first.
    const lease = { url: '', release }
    stream.leases.add(lease)
    lease.url = (await stream.opening) ?? ''
    return lease.url ? lease : undefined
  }

  url(fileId: string, chatId?: string): Promise<string | undefined> {
    return (this.#streams.get(fileId) ?? this.#open(fileId, chatId)).opening
  }

  close(fileId: string): void {
    if (this.#streams.get(fileId)?.isOpen) this.sources.closeStream?.(fileId)
    this.#streams.delete(fileId)
  }

  closeAll(): void {
    for (const fileId of this.#streams.keys()) this.close(fileId)
  }

  #open(fileId: string, chatId?: string): Stream {
    const isCurrent = () => this.#streams.get(fileId) === stream
    const opening = Promise.resolve(this.sources.openStreamUrl?.(fileId, chatId))
      .then((url) => {
        stream.isOpen = Boolean(url)
        if (isCurrent()) return url
        // The stream was closed while it opened.
        if (url && !this.#streams.has(fileId)) this.sources.closeStream?.(fileId)
        return undefined
      })
      .finally(() => isCurrent() && !stream.isOpen && this.#streams.delete(fileId))
    const stream: Stream = { opening, isOpen: false, leases: new Set() }
    this.#streams.set(fileId, stream)
    return stream
  }
}
