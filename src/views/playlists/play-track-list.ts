import type { CollectionItem } from '@/client/collections-client'
import type { CollectionRef } from '@/client/contract/types'
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import { mimeOf } from '@/files/describe/media-types'
import { translate } from '@/locales'
import { setPlaylistNeighbourProvider } from '@/media/player/neighbours'
import { setQueueSource } from '@/media/player/node-queue'
import { playlistNextResolver } from '@/media/player/playlist-next-resolver'
import { showPlayRefusal } from '@/media/player/report-failure'
import type { PlaybackMode } from '@/media/player/types'
import { useAudioPlayer } from '@/media/player/use-audio-player'
import { showToast } from '@/shell/dialogs/toast'
import { useChatStore } from '@/stores/chat'
import { fileDescription, fileDescriptions } from '@/stores/files/file-descriptions'
import { downloadPercent, type FileRecord } from '@/stores/files/file-record'
import { nodeFiles } from '@/stores/files/ports'

export interface Track {
  fileId: string
  chatId: string
}

export interface PlayListOptions {
  /** The file to start with. */
  from?: string
  shuffle?: boolean
  random?: () => number
  /** The list that the tracks come from, so that a local node can run its queue. */
  node?: CollectionRef
}

/** "downloading" means that the first track was requested, and that nothing plays yet. */
export type PlayListResult = 'empty' | 'downloading' | 'unavailable' | 'refused' | 'played'

/** Returns the files among a list's items, in their order. */
export const tracksOfItems = (items: readonly CollectionItem[], chat: string): Track[] =>
  items.flatMap(({ pointer }) =>
    pointer.y === 'file' ? [{ fileId: pointer.i, chatId: pointer.c ?? chat }] : [],
  )

/** Plays a list of files. The player then follows the list's order instead of the chat's. */
export async function playTrackList(
  tracks: readonly Track[],
  options: PlayListOptions = {},
): Promise<PlayListResult> {
  return (await start(tracks, options)).result
}

/** Like `playTrackList`, and says in a toast why nothing plays. */
export async function playListWithToast(
  tracks: readonly Track[],
  options: PlayListOptions,
): Promise<void> {
  const { result, first } = await start(tracks, options)
  if (result !== 'downloading' && result !== 'unavailable') return
  const percent = (first && downloadPercent(first)) ?? 0
  const color = result === 'unavailable' ? { color: 'danger' } : {}
  const message = translate(`playlists.${result}`, { percent })
  await showToast({ message, duration: 3000, ...color })
}

async function start(
  tracks: readonly Track[],
  { from, shuffle = false, random = Math.random, node }: PlayListOptions,
): Promise<{ result: PlayListResult; first?: FileRecord }> {
  const order = shuffle ? shuffled(tracks, random) : tracks
  const candidates = from === undefined ? order : order.filter(({ fileId }) => fileId === from)
  if (!candidates.length) return { result: 'empty' }
  setQueueSource(node ? { kind: 'playlist', ...node, ...(shuffle && { shuffle }) } : null)
  follow(order)

  const [first] = await describe(candidates)
  if (!first) return { result: 'unavailable' }
  if (first.downloadStatus !== 'complete') {
    useChatStore()
      .ensureFileHere(first.id, first.chatId)
      .catch((error: unknown) => console.warn('[Playlists] A track did not arrive:', error))
    return { result: 'downloading', first }
  }
  const answer = await useAudioPlayer().startFile(
    first.id,
    async () => {
      const lease = await getMediaBlobCache().acquireForPlayback(first.id)
      return lease && { url: lease.url, release: lease.release, mime: first.mime, name: first.name }
    },
    first.duration,
  )
  if (answer?.road !== 'refuse') return { result: 'played', first }
  showPlayRefusal(answer.why)
  return { result: 'refused', first }
}

/** Lets the player go on in this order, and leaves all other files to the chat's own order. */
function follow(order: readonly Track[]): void {
  const ids = new Set(order.map(({ fileId }) => fileId))
  for (const { fileId, chatId } of order) nodeFiles()?.rememberChat(fileId, chatId)
  const next = playlistNextResolver({
    // The resolver sorts by the time of the announcement, so the place in the list takes its place.
    describe: async () =>
      (await describe(order)).map((file, index) => ({ ...file, announcedAtMs: index })),
    ensure: async (fileId, _, inBackground) => {
      const file = await fileDescription(fileId)
      await useChatStore().ensureFileHere(fileId, file?.chatId, { background: inBackground })
    },
    offline: () => !navigator.onLine,
    acquire: (fileId) => getMediaBlobCache().acquireForPlayback(fileId),
  })
  const modeInList = (mode: PlaybackMode) => (mode === 'up' || mode === 'one' ? mode : 'down')
  setPlaylistNeighbourProvider(
    (fileId, mode) => (ids.has(fileId) ? next('', fileId, modeInList(mode)) : undefined),
    (fileId) => (ids.has(fileId) ? order.length > 1 : undefined),
  )
}

/** Reads the files of these tracks. Deleted and unknown ones are left out. */
async function describe(tracks: readonly Track[]): Promise<FileRecord[]> {
  const files = await fileDescriptions(tracks)
  return files.flatMap((file) =>
    file && !file.isDeleted ? [{ ...file, mime: mimeOf(file.mime, file.name) }] : [],
  )
}

/** Fisher–Yates. */
function shuffled(tracks: readonly Track[], random: () => number): Track[] {
  const order = [...tracks]
  for (let last = order.length - 1; last > 0; last--) {
    const other = Math.floor(random() * (last + 1))
    ;[order[last], order[other]] = [order[other]!, order[last]!]
  }
  return order
}
