import { computed } from 'vue'
import { identityIn } from '@/stores/chat/identity-in'
import { screenState } from '@/stores/screen-state'

/** Returns a message's reactions, one entry per emoji, as reactive values. */
export function useMessageReactions(chatId: () => string, messageId: () => string) {
  const { reactionCache } = screenState()
  const reactions = computed(() => {
    reactionCache.getVersion(messageId())
    return reactionCache.getReactions(messageId(), identityIn(chatId())?.did)
  })
  return { reactions, hasReactions: computed(() => reactions.value.length > 0) }
}
