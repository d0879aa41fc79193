import { computed, type ComputedRef } from 'vue'
import { useChatStore } from '@/stores/chat'
import { useOwnStanding } from '@/stores/chat/use-own-standing'
import { useParticipantsStore } from '@/stores/participants'

/**
 * Returns how many members the open chat has. Undefined while they are unknown, also because the chat is not
 * assembled yet. A public channel does not know its readers, and only a member knows who has come and gone.
 */
export function useParticipantsCount(
  chatId: () => string | undefined,
): ComputedRef<number | undefined> {
  const chats = useChatStore()
  const participants = useParticipantsStore()
  const standing = useOwnStanding(chatId)

  return computed(() => {
    const id = chatId()
    const isKnown = standing.value.kind === 'member' && chats.rowOf(id)?.encryptionMode !== 'none'
    if (!isKnown || participants.currentChatId !== id) return undefined
    return participants.participantsCount || undefined
  })
}
