import { type ChatDatabase, db } from '@/storage/database'
import type { MediaPositionRow } from '@/storage/schema'

/** An earlier position is not worth resuming from. */
const MIN_POSITION_SECONDS = 5
const END_MARGIN_SECONDS = 5

export type MediaKind = NonNullable<MediaPositionRow['kind']>

export interface PublishedPosition extends Pick<
  MediaPositionRow,
  'fileId' | 'position' | 'duration'
> {
  kind: MediaKind
  /** Set if the user caused the save, for example by pausing. */
  byUser?: true
}

export const isNearEnd = (position: number, duration: number): boolean =>
  duration > 0 && position > duration - END_MARGIN_SECONDS

/** Remembers where the user stopped in each video, audio file and voice message. */
export class MediaPositionStore {
  #publish: ((position: PublishedPosition) => void) | null = null

  constructor(private readonly database: Pick<ChatDatabase, 'mediaPositions'>) {}

  /** Sets the function that sends saved positions to the user's other devices. */
  setPublisher(publish: ((position: PublishedPosition) => void) | null): void {
    this.#publish = publish
  }

  /** Returns the seconds at which to resume, or undefined to start from the beginning. */
  async load(fileId: string): Promise<number | undefined> {
    const row = await this.database.mediaPositions.get(fileId)
    return row && !isNearEnd(row.position, row.duration) ? row.position : undefined
  }

  async save(
    fileId: string,
    position: number,
    duration: number,
    nowMs = Date.now(),
    kind: MediaKind = 'video',
    byUser = false,
  ): Promise<void> {
    if (!fileId || !Number.isFinite(position) || position < 0) return
    const length = Number.isFinite(duration) && duration > 0 ? duration : 0
    const isFinished = isNearEnd(position, length)
    if (!isFinished && position < MIN_POSITION_SECONDS) return this.forget(fileId)
    const saved = { kind, fileId, position: isFinished ? length : position, duration: length }
    await this.database.mediaPositions.put({ ...saved, updatedAt: new Date(nowMs), synced: true })
    this.#publish?.({ ...saved, ...(byUser && { byUser }) })
  }

  /** Forgets the position on this device only. */
  forget(fileId: string): Promise<void> {
    return this.database.mediaPositions.delete(fileId)
  }

  /** Takes over a position from another device. Without `state`, it was removed there. */
  async applyRemote(
    kind: MediaKind,
    fileId: string,
    state?: Pick<MediaPositionRow, 'position' | 'duration' | 'updatedAt'>,
  ): Promise<void> {
    const positions = this.database.mediaPositions
    if (state) await positions.put({ ...state, fileId, kind, synced: true })
    else
      await positions
        .where({ fileId })
        .filter((row) => kindOf(row) === kind)
        .delete()
  }

  /** Publishes the positions that predate syncing, and returns their count. */
  async migrateToCollections(isVoice: (fileId: string) => Promise<boolean>): Promise<number> {
    if (!this.#publish) return 0
    const positions = this.database.mediaPositions
    const rows = await positions.filter(({ synced }) => !synced).toArray()
    for (const row of rows) {
      const { fileId, position, duration } = row
      const kind = row.kind === 'audio' && (await isVoice(fileId)) ? 'voice' : kindOf(row)
      await positions.update(fileId, { kind, synced: true })
      this.#publish?.({ kind, fileId, position, duration })
    }
    return rows.length
  }
}

const kindOf = ({ kind = 'video' }: MediaPositionRow): MediaKind => kind

export const mediaPositionStore = new MediaPositionStore(db)
