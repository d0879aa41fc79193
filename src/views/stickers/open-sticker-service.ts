import { KeySharingNotConfirmedError } from '@/keys/epochs/key-sharing'
import { translate as t } from '@/locales'
import { failureWords } from '@/locales/refusal-words'
import { showToast } from '@/shell/dialogs/toast'
import { useChatStore } from '@/stores/chat'

/**
 * Opens the chat with the sticker service, where the user sends links to packs. `openChat` shows a
 * chat on the main screen.
 */
export async function openStickerService(openChat: (chatId: string) => unknown): Promise<void> {
  const store = useChatStore()
  const tell = (message: string, color?: 'danger') =>
    void showToast({ message, duration: 3000, ...(color && { color }) })
  const { href } = location
  const identity = store.currentUser
  const [pool] = store.userPools
  if (!identity) return tell(t('chat.dm.no_avatar'), 'danger')
  if (!pool) return tell(t('chat.dm.no_pools'), 'danger')
  try {
    const { openStickerServiceChat } = await import('@/stores/sticker-service-chat')
    const order = { avatarId: identity.id, poolSlug: pool.slug, avatarName: identity.name }
    const { chatId, existed, isWaiting } = await openStickerServiceChat(order)
    // The user may have gone on to another screen meanwhile.
    if (location.href !== href) return
    await openChat(chatId)
    if (!existed) tell(t(isWaiting ? 'refusal.request_waits' : 'stickers.service_knocked'))
  } catch (error) {
    if (error instanceof KeySharingNotConfirmedError) return
    console.error('[StickerService] The service chat was not opened:', error)
    tell(failureWords(error, t, 'stickers.service_failed'), 'danger')
  }
}
