import type { RangeReader } from '../chunks/range-reader'
import type { MediaSources } from './media-sources'
import { MediaStreams, type PlaybackLease } from './media-streams'
import { safeMediaUrl } from './safe-media-url'

export const MAX_IDLE_BYTES = 128 * 1024 * 1024

interface Content {
  url: string
  /** Typed as its sender declared. Never make an object URL of it: use `url`. */
  blob: Blob
}

export interface BlobLease extends PlaybackLease, Content {
  fileId: string
}

export interface CacheStats {
  entries: number
  bytes: number
  idleBytes: number
  held: number
}

interface Entry {
  loading: Promise<Content | undefined>
  content?: Content | undefined
  /** Counts the leases, and the callers who wait for one. */
  refs: number
}

/** Lends out URLs of decrypted files, and keeps recently used files that nobody holds any more. */
export class MediaBlobCache {
  /** In the order of their last release. An invalidated entry lives on only in its leases. */
  readonly #entries = new Map<string, Entry>()
  readonly #streams: MediaStreams

  constructor(
    private readonly sources: MediaSources,
    private readonly maxIdleBytes = MAX_IDLE_BYTES,
  ) {
    this.#streams = new MediaStreams(sources)
  }

  /** Loads the whole file. One that is not held yet is downloaded only if `chatId` is given. */
  async acquire(fileId: string, chatId?: string): Promise<BlobLease | undefined> {
    const entry = this.#entries.get(fileId) ?? { loading: this.#load(fileId, chatId), refs: 0 }
    this.#entries.set(fileId, entry)
    entry.refs++
    try {
      entry.content = await entry.loading
    } finally {
      if (!entry.content && this.#entries.get(fileId) === entry) this.#entries.delete(fileId)
    }
    let isReleased = false
    const release = () => {
      if (!isReleased) this.#release(fileId, entry)
      isReleased = true
    }
    return entry.content && { fileId, ...entry.content, release }
  }

  /** Prefers a stream, which plays before the file is complete. */
  async acquireForPlayback(fileId: string, chatId?: string): Promise<PlaybackLease | undefined> {
    return (await this.#streams.acquire(fileId, chatId)) ?? this.acquire(fileId, chatId)
  }

  acquireForViewer(
    fileId: string,
    kind: string,
    chatId?: string,
  ): Promise<PlaybackLease | undefined> {
    const isPlayed = kind === 'video' || kind === 'audio'
    return isPlayed ? this.acquireForPlayback(fileId, chatId) : this.acquire(fileId, chatId)
  }

  /** Returns whether the file is in the cache afterwards. */
  async prefetch(fileId: string, chatId?: string): Promise<boolean> {
    const lease = await this.acquire(fileId, chatId)
    lease?.release()
    return this.peekUrl(fileId) !== undefined
  }

  async openRange(fileId: string, chatId?: string): Promise<RangeReader | undefined> {
    return this.sources.openRange?.(fileId, chatId)
  }

  readonly streamUrl = (fileId: string, chatId?: string) => this.#streams.url(fileId, chatId)
  readonly isStreamLost = async (url: string) => this.sources.isStreamLost?.(url) ?? false
  readonly releaseStream = (fileId: string) => this.#streams.close(fileId)
  readonly peekUrl = (fileId: string) => this.#entries.get(fileId)?.content?.url
  readonly peekBlob = (fileId: string) => this.#entries.get(fileId)?.content?.blob

  /** Forgets a file. Those who hold it, or wait for it, keep a working URL until they release it. */
  invalidate(fileId: string): void {
    this.#streams.close(fileId)
    this.#drop(fileId)
  }

  /** Revokes every URL, even those that are held. */
  clear(): void {
    this.#streams.closeAll()
    for (const entry of this.#entries.values()) revoke(entry)
    this.#entries.clear()
  }

  stats(): CacheStats {
    const loaded = [...this.#entries.values()].filter(({ content }) => content)
    const idle = loaded.filter(({ refs }) => !refs)
    const bytesOf = (entries: Entry[]) => entries.reduce((sum, entry) => sum + sizeOf(entry), 0)
    return {
      entries: loaded.length,
      bytes: bytesOf(loaded),
      idleBytes: bytesOf(idle),
      held: loaded.length - idle.length,
    }
  }

  async #load(fileId: string, chatId?: string): Promise<Content | undefined> {
    const blob = await this.sources.load(fileId, chatId)
    return blob && { blob, url: await safeMediaUrl(blob) }
  }

  #release(fileId: string, entry: Entry): void {
    if (--entry.refs) return
    if (this.#entries.get(fileId) !== entry) return revoke(entry)
    this.#entries.delete(fileId)
    this.#entries.set(fileId, entry)
    this.#trimIdleEntries()
  }

  #trimIdleEntries(): void {
    let excess = this.stats().idleBytes - this.maxIdleBytes
    for (const [fileId, entry] of this.#entries) {
      if (excess <= 0) return
      if (entry.refs) continue
      excess -= sizeOf(entry)
      this.#drop(fileId)
    }
  }

  #drop(fileId: string): void {
    const entry = this.#entries.get(fileId)
    this.#entries.delete(fileId)
    if (entry && !entry.refs) revoke(entry)
  }
}

const sizeOf = ({ content }: Entry): number => content?.blob.size ?? 0

function revoke({ content }: Entry): void {
  if (content) URL.revokeObjectURL(content.url)
}
