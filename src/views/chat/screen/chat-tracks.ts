/*
 * Connects the generic playlist logic to this app's chats: descriptions, fetching, connection
 * state and cached media.
 */
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import { hasOtherAudio, playlistNextResolver } from '@/media/player/playlist-next-resolver'
import { useChatStore } from '@/stores/chat'
import { chatFileDescriptions } from '@/stores/files/file-descriptions'

/** Finds the track after the current one in a chat. */
export const nextTrackIn = playlistNextResolver({
  describe: chatFileDescriptions,
  // The store is looked up at each call, not while this module loads.
  ensure: (fileId, chatId, background) =>
    useChatStore().ensureFileHere(fileId, chatId, { background }),
  // Passed as a function, so each check sees the connection as it is then.
  offline: () => !navigator.onLine,
  acquire: (fileId, chatId) => getMediaBlobCache().acquireForPlayback(fileId, chatId),
})

export const hasOtherTracks = async (chatId: string, fileId: string): Promise<boolean> =>
  hasOtherAudio(await chatFileDescriptions(chatId), fileId)
