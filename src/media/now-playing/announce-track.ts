/*
 * Hands the current track's names and picture to the system's media controls. The two travel
 * separately, so a failure in one is logged and leaves the other alone. Full names and artwork are
 * published only if the track is still current once they have loaded.
 */
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import { chaptersOf } from '@/files/describe/info-blocks'
import { fullFileInfoRef } from '@/protocol/events/file-info'
import { infoTagsOf } from '@/protocol/events/info-tags'
import type { InfoBlock } from '@/protocol/types'
import { useChatStore } from '@/stores/chat'
import { fileDescription, fullFileInfo } from '@/stores/files/file-descriptions'
import type { FileRecord } from '@/stores/files/file-record'
import { chatPictureBase64 } from '../pictures/chat-picture'
import { playerState } from '../player/player-state'
import type { TrackKind } from '../player/types'
import { artworkSource, fetchCoverArt, resolveArtwork } from './artwork'
import { trackNumberOf } from './now-playing-info'
import {
  type NowPlayingNames,
  setNowPlayingArtwork,
  setNowPlayingNames,
} from './publish-now-playing'

/** Gives the system's media controls the names of the player's current track. */
export async function announceTrack(fileId: string, chatId: string): Promise<void> {
  try {
    const file = await fileDescription(fileId, chatId)
    if (!file) return
    // The names at hand go out first, so the controls need not wait for the full info, which may
    // replace them below.
    setNowPlayingNames(fileId, namesOf(file.info))
    // Stops when there is no fuller info to fetch, or when another track began during the wait.
    if (!fullFileInfoRef(file.info) || playerState.currentFileId !== fileId) return
    const info = await fullFileInfo(fileId, file.chatId)
    if (playerState.currentFileId === fileId) setNowPlayingNames(fileId, namesOf(info))
  } catch (error) {
    console.warn('[Запись] звучит без описания:', error)
  }
}

/** Gives them its picture. */
export async function announceWidgetArt(
  fileId: string,
  kind: TrackKind,
  { thumb, coverFileId, chatId }: Pick<FileRecord, 'thumb' | 'coverFileId' | 'chatId'>,
): Promise<void> {
  try {
    // The cover's description is needed only to learn whether its download is complete; without a
    // cover, `coverIsLocal` is false.
    const cover = coverFileId ? await fileDescription(coverFileId, chatId) : undefined
    const source = artworkSource({
      kind,
      thumb,
      coverFileId,
      coverIsLocal: cover?.downloadStatus === 'complete',
      chatPicture: chatPictureBase64(useChatStore().rowOf(chatId)),
    })
    const artwork = await resolveArtwork(source, (id) => loadCover(id, chatId))
    // Resolving can outlast the track, and a late picture must not replace that of the next one.
    if (playerState.currentFileId === fileId) setNowPlayingArtwork(fileId, artwork)
  } catch (error) {
    console.warn('[Запись] звучит без картинки:', error)
  }
}

async function loadCover(fileId: string, chatId: string): Promise<string | undefined> {
  const lease = await getMediaBlobCache().acquire(fileId, chatId)
  if (!lease) return undefined
  try {
    // The `await` matters: returning the bare promise would run `finally`, and release the lease,
    // before the cover had been read from its URL.
    return await fetchCoverArt(lease.url)
  } finally {
    lease.release()
  }
}

/**
 * Chapters are reduced to their start times in milliseconds, and the artist is passed on as
 * `author`.
 */
function namesOf(info: readonly InfoBlock[] | undefined): NowPlayingNames {
  const { title, artist, album, track } = infoTagsOf(info)
  const chapters = chaptersOf(info).map(({ atMs }) => atMs)
  return { title, author: artist, album, track: trackNumberOf(track), chapters }
}
