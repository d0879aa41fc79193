import { onScopeDispose, watch } from 'vue'
import { setNeighbourProvider } from '@/media/player/neighbours'
import { setQueueChat } from '@/media/player/node-queue'

/** Loaded once a track has ended or been skipped. */
const tracks = () => import('./chat-tracks')

/** Lets the player go on to the other tracks of the open chat. */
export function useChatPlayback(chatId: () => string | undefined): void {
  watch(chatId, (chat) => setQueueChat(chat ?? null), { immediate: true })
  setNeighbourProvider(
    async (fileId, mode) => {
      const chat = chatId()
      return chat ? (await tracks()).nextTrackIn(chat, fileId, mode) : null
    },
    async (fileId) => {
      const chat = chatId()
      return chat !== undefined && (await tracks()).hasOtherTracks(chat, fileId)
    },
  )
  onScopeDispose(() => {
    setQueueChat(null)
    setNeighbourProvider(null)
  })
}
