import { SingleFlight } from '@/base/single-flight'
import { WaitExpired, waitWithin } from '@/base/wait-within'
import type { QueueSource } from '@/client/contract/types'
import type { FileRecord } from '@/stores/files/file-record'
import { nextPlaylistItem, type PlaylistItem, prefetchAhead } from './next-playlist-item'
import type { PlaybackMode, Track } from './types'

/** How long a file may take to show any progress before it is passed over. */
export const ARRIVAL_WAIT_MS = 10_000

/** The tracks that follow each other. Playback keeps the one that it started with. */
export interface Queue {
  /** Tells what plays after a track, and resolves once that can be played. */
  next(fileId: string, mode: PlaybackMode): Promise<Track | undefined>
  /** Leaves out a track that does not play. */
  passOver(fileId: string): void
  /** Whether the track is in the queue, beside others. */
  hasOthers(fileId: string): Promise<boolean>
  /** The same tracks as a local node knows them, if it does. */
  source?: QueueSource | undefined
}

export type QueuedFile = Pick<
  FileRecord,
  | 'id'
  | 'chatId'
  | 'mime'
  | 'name'
  | 'duration'
  | 'senderDid'
  | 'downloadStatus'
  | 'downloadedChunks'
>

export interface PlayQueueDeps {
  /** Reads the files in their order. They can change while the queue plays. */
  list(): Promise<readonly QueuedFile[]>
  toTrack(file: QueuedFile): Track
  /** Resolves once the file is on this device. Rejects if it cannot be fetched. */
  ensure(file: QueuedFile, inBackground: boolean): Promise<unknown>
  isOffline(): boolean
  source?: QueueSource | undefined
  /** Set for a playlist, which is shuffled once, before it starts. */
  keepsOrder?: true
}

/**
 * Finds the track after the current one. The mode chooses among the files that are here or can still
 * be fetched. A chosen file that is missing is waited for: for ten seconds, or to the end if its bytes
 * are coming in. If it does not arrive, the choice is made anew without it. While a file plays, the
 * next two are fetched.
 */
export class PlayQueue implements Queue {
  /** The files that did not arrive in time. They are passed over until they are complete. */
  readonly #late = new Set<string>()
  readonly #unplayable = new Set<string>()
  /** An impatient user asks again for a file that is being waited for, which must not prolong it. */
  readonly #waits = new SingleFlight<PlayQueue, boolean>()
  readonly source: QueueSource | undefined

  constructor(private readonly deps: PlayQueueDeps) {
    this.source = deps.source
  }

  async next(currentId: string, mode: PlaybackMode): Promise<Track | undefined> {
    if (mode === 'stop' || (mode === 'one' && this.#unplayable.has(currentId))) return undefined
    const direction = this.deps.keepsOrder && mode === 'shuffle' ? 'down' : mode
    for (let pass = 0; ; pass++) {
      const files = await this.deps.list()
      // Every pass rules one file out, and the list can change meanwhile.
      if (pass > files.length) return undefined
      const items = files.map((file) => this.#toItem(file))
      const pick = nextPlaylistItem(items, currentId, direction, this.deps.isOffline())
      const file = pick && files.find(({ id }) => id === pick.id)
      if (!file) return undefined
      if (pick.wait && !(await this.#waits.share(this, file.id, () => this.#arrives(file)))) {
        this.#late.add(file.id)
        continue
      }
      if (!this.deps.isOffline()) this.#prefetch(files, prefetchAhead(items, file.id, direction))
      return this.deps.toTrack(file)
    }
  }

  passOver(fileId: string): void {
    this.#unplayable.add(fileId)
  }

  async hasOthers(fileId: string): Promise<boolean> {
    const files = await this.deps.list()
    return files.length > 1 && files.some(({ id }) => id === fileId)
  }

  #toItem({ id, downloadStatus }: QueuedFile): PlaylistItem {
    if (this.#unplayable.has(id)) return { id, state: 'unreachable' }
    if (downloadStatus === 'complete') this.#late.delete(id)
    if (downloadStatus === 'complete') return { id, state: 'here' }
    return { id, state: this.#late.has(id) ? 'unreachable' : 'coming' }
  }

  async #arrives(wanted: QueuedFile): Promise<boolean> {
    const arrival = this.deps.ensure(wanted, false)
    const inTime = await succeeds(waitWithin(arrival, ARRIVAL_WAIT_MS, wanted.id))
    if (inTime !== 'late') return inTime
    const file = (await this.deps.list()).find(({ id }) => id === wanted.id)
    if (file?.downloadStatus === 'complete') return true
    const isMoving = file?.downloadStatus === 'partial' || (file?.downloadedChunks ?? 0) > 0
    return isMoving && (await succeeds(arrival)) === true
  }

  #prefetch(files: readonly QueuedFile[], ids: readonly string[]): void {
    for (const file of files)
      if (ids.includes(file.id)) this.deps.ensure(file, true).catch(() => {})
  }
}

const succeeds = (arrival: Promise<unknown>): Promise<boolean | 'late'> =>
  arrival.then(
    () => true,
    (error: unknown) => error instanceof WaitExpired && 'late',
  )
