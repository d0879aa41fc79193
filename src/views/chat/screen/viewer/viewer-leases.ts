import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import type { PlaybackLease } from '@/files/cache/media-streams'

type Cache = Pick<ReturnType<typeof getMediaBlobCache>, 'acquireForPlayback' | 'acquireForViewer'>

interface SharedLease {
  lease: Promise<PlaybackLease | undefined>
  /** The lease, once it is there. */
  held?: PlaybackLease | undefined
  holders: number
}

/** The URLs that one opening of the media viewer has borrowed, at most one for each file. */
export class ViewerLeases {
  readonly #leases = new Map<string, SharedLease>()
  #isOver = false

  constructor(
    private readonly chatId: string,
    /** Returns the kind of a listed file, such as "video". */
    private readonly kindOf: (fileId: string) => string | undefined,
    private readonly cache: Cache = getMediaBlobCache(),
  ) {}

  /**
   * Returns undefined if the bytes cannot be had, or once `releaseAll` has been called. Throws if
   * their download fails.
   */
  readonly borrow = async (fileId: string, mode?: 'address'): Promise<string | undefined> => {
    if (this.#isOver) return undefined
    const shared = this.#leases.get(fileId) ?? { lease: this.#acquire(fileId, mode), holders: 0 }
    this.#leases.set(fileId, shared)
    shared.holders++
    let url: string | undefined
    try {
      shared.held = await shared.lease
      url = shared.held?.url
    } catch (error) {
      if (!this.#isOver) throw error
    } finally {
      // A failed request is forgotten, so that the next one tries again.
      if (!url && this.#leases.get(fileId) === shared) this.#leases.delete(fileId)
    }
    return this.#isOver ? undefined : url
  }

  /** Each successful call of `borrow` needs one release. */
  readonly release = (fileId: string): void => {
    const shared = this.#leases.get(fileId)
    if (!shared || --shared.holders > 0) return
    this.#leases.delete(fileId)
    giveBack(shared)
  }

  /** Also releases what is still being fetched, as soon as it arrives. */
  releaseAll(): void {
    this.#isOver = true
    for (const shared of this.#leases.values()) giveBack(shared)
    this.#leases.clear()
  }

  #acquire(fileId: string, mode?: 'address'): Promise<PlaybackLease | undefined> {
    return mode === 'address'
      ? this.cache.acquireForPlayback(fileId, this.chatId)
      : this.cache.acquireForViewer(fileId, this.kindOf(fileId) ?? '', this.chatId)
  }
}

function giveBack({ lease, held }: SharedLease): void {
  // At once, because a request that follows must not get the same URL.
  if (held) return held.release()
  // The borrower has reported a failure.
  void lease.then(
    (held) => held?.release(),
    () => {},
  )
}
