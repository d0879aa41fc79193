import type { CollectionItem } from '@/client/collections-client'
import type { CollectionRef } from '@/client/contract/types'
import { mimeOf } from '@/files/describe/media-types'
import { translate } from '@/locales'
import { listQueue } from '@/media/player/queues'
import { showPlayRefusal } from '@/media/player/report-failure'
import { songTrack } from '@/media/player/tracks'
import { useAudioPlayer } from '@/media/player/use-audio-player'
import { showToast } from '@/shell/dialogs/toast'
import { useChatStore } from '@/stores/chat'
import { fileDescriptions } from '@/stores/files/file-descriptions'
import { downloadPercent, type FileRecord } from '@/stores/files/file-record'
import { isOffline } from '@/stores/files/is-offline'
import { reportFailure } from '../chat/files/actions/file-toasts'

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
export type PlayListResult =
  | 'empty'
  | 'deleted'
  | 'downloading'
  | 'unavailable'
  | 'refused'
  | 'played'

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
  const { result: outcome, first, arrival } = await start(tracks, options)
  // Nothing comes while this device or the chat's server is offline.
  const result = outcome === 'downloading' && isOffline(first?.chatId) ? 'unavailable' : outcome
  if (result !== 'downloading' && result !== 'unavailable' && result !== 'deleted') return
  const percent = (first && downloadPercent(first)) ?? 0
  const color = result === 'downloading' ? {} : { color: 'danger' }
  const key = result === 'deleted' ? 'file_message.deleted' : `playlists.${result}`
  const message = translate(key, { percent })
  await showToast({ message, duration: 3000, ...color })
  if (result === 'downloading')
    arrival?.catch((error: unknown) => reportFailure(error, 'chat_view.download_failed', 4000))
}

async function start(
  tracks: readonly Track[],
  { from, shuffle = false, random = Math.random, node }: PlayListOptions,
): Promise<{ result: PlayListResult; first?: FileRecord; arrival?: Promise<void> }> {
  const order = shuffle ? shuffled(tracks, random) : tracks
  const candidates = from === undefined ? order : order.filter(({ fileId }) => fileId === from)
  if (!candidates.length) return { result: 'empty' }

  const files = await fileDescriptions(candidates)
  const [first] = playable(files)
  if (!first) return { result: files.some((file) => file?.isDeleted) ? 'deleted' : 'unavailable' }
  if (first.downloadStatus !== 'complete') {
    const arrival = useChatStore().ensureFileHere(first.id, first.chatId)
    arrival.catch((error: unknown) => console.warn('[Playlists] A track did not arrive:', error))
    return { result: 'downloading', first, arrival }
  }
  const source = node && { kind: 'playlist' as const, ...node, ...(shuffle && { shuffle }) }
  const queue = listQueue(async () => playable(await fileDescriptions(order)), source)
  const answer = await useAudioPlayer().startFile(songTrack(first), queue)
  if (answer?.road !== 'refuse') return { result: 'played', first }
  showPlayRefusal(answer.why)
  return { result: 'refused', first }
}

/** Leaves out deleted and unknown files. */
const playable = (files: readonly (FileRecord | undefined)[]): FileRecord[] =>
  files.flatMap((file) =>
    file && !file.isDeleted ? [{ ...file, mime: mimeOf(file.mime, file.name) }] : [],
  )

/** Fisher–Yates. */
function shuffled(tracks: readonly Track[], random: () => number): Track[] {
  const order = [...tracks]
  for (let last = order.length - 1; last > 0; last--) {
    const other = Math.floor(random() * (last + 1))
    ;[order[last], order[other]] = [order[other]!, order[last]!]
  }
  return order
}
