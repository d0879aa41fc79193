import { SingleFlight } from '@/base/single-flight'
import { WaitExpired, waitWithin } from '@/base/wait-within'
import type { PlaybackLease } from '@/files/cache/media-streams'
import type { FileRecord } from '@/stores/files/file-record'
import { nextPlaylistItem, type PlaylistItem, prefetchAhead } from './next-playlist-item'
import type { PlayableTrack, PlaybackMode } from './types'

/** How long a file may take to show any progress before it is passed over. */
export const ARRIVAL_WAIT_MS = 10_000

type ChatFile = Pick<
  FileRecord,
  | 'id'
  | 'mime'
  | 'name'
  | 'createdAt'
  | 'announcedAtMs'
  | 'duration'
  | 'isDeleted'
  | 'downloadStatus'
  | 'downloadedChunks'
>

export interface PlaylistDeps {
  describe(chatId: string): Promise<readonly ChatFile[]>
  /** Resolves once the file is on this device. Rejects if it cannot be fetched. */
  ensure(fileId: string, chatId: string, inBackground: boolean): Promise<unknown>
  offline(): boolean
  acquire(fileId: string, chatId: string): Promise<PlaybackLease | undefined>
}

/** Returns a function that finds the sound file after the current one in a chat. */
export function playlistNextResolver(deps: PlaylistDeps) {
  /** The files that did not arrive in time. They are passed over until they are complete. */
  const unreachable = new Set<string>()
  /** An impatient user asks again for a file that is being waited for, which must not prolong it. */
  const waits = new SingleFlight<typeof unreachable, boolean>()

  async function next(
    chatId: string,
    currentId: string,
    mode: PlaybackMode,
  ): Promise<PlayableTrack | null> {
    if (mode === 'stop') return null
    for (let pass = 0; ; pass++) {
      const files = audioFilesOf(await deps.describe(chatId))
      // Every pass rules one file out, and the list can change meanwhile.
      if (pass > files.length) return null
      const items = files.map(toItem)
      const pick = nextPlaylistItem(items, currentId, mode, deps.offline())
      const file = pick && files.find(({ id }) => id === pick.id)
      if (!file) return null
      const wait = () => arrives(file.id, chatId)
      if (pick.wait && !(await waits.share(unreachable, file.id, wait))) {
        unreachable.add(file.id)
        continue
      }
      if (!deps.offline()) {
        for (const id of prefetchAhead(items, file.id, mode))
          deps.ensure(id, chatId, true).catch(() => {})
      }
      return toTrack(file, chatId)
    }
  }

  function toItem({ id, downloadStatus }: ChatFile): PlaylistItem {
    if (downloadStatus === 'complete') unreachable.delete(id)
    if (downloadStatus === 'complete') return { id, state: 'here' }
    return { id, state: unreachable.has(id) ? 'unreachable' : 'coming' }
  }

  async function arrives(fileId: string, chatId: string): Promise<boolean> {
    const arrival = deps.ensure(fileId, chatId, false)
    const inTime = await succeeds(waitWithin(arrival, ARRIVAL_WAIT_MS, fileId))
    if (inTime !== 'late') return inTime
    const file = (await deps.describe(chatId)).find(({ id }) => id === fileId)
    if (file?.downloadStatus === 'complete') return true
    const isMoving = file?.downloadStatus === 'partial' || (file?.downloadedChunks ?? 0) > 0
    return isMoving && (await succeeds(arrival)) === true
  }

  const toTrack = ({ id, duration, mime, name }: ChatFile, chatId: string): PlayableTrack => ({
    fileId: id,
    duration,
    async acquire() {
      const lease = await deps.acquire(id, chatId)
      return lease && { url: lease.url, release: lease.release, mime, name }
    },
  })

  return next
}

const succeeds = (arrival: Promise<unknown>): Promise<boolean | 'late'> =>
  arrival.then(
    () => true,
    (error: unknown) => error instanceof WaitExpired && 'late',
  )

/** Whether a chat has another sound file beside the given one. */
export function hasOtherAudio(files: readonly ChatFile[], fileId: string): boolean {
  const audio = audioFilesOf(files)
  return audio.length > 1 && audio.some(({ id }) => id === fileId)
}

/**
 * In the order of their messages. A row's creation time is when it reached this device, which after
 * a history sync says nothing about the order.
 */
const audioFilesOf = (files: readonly ChatFile[]): ChatFile[] =>
  files
    .filter(({ mime, isDeleted }) => mime.startsWith('audio/') && !isDeleted)
    .sort((a, b) => timeOf(a) - timeOf(b))

const timeOf = ({ announcedAtMs, createdAt }: ChatFile): number =>
  announcedAtMs ?? createdAt.getTime()
