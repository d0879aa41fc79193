import { computed } from 'vue'
import { chatState } from '@/chat/chat-state'

/** Returns a message's reactions, one entry per emoji, as reactive values. */
export function useMessageReactions(messageId: () => string) {
  const { reactionCache } = chatState()
  const reactions = computed(() => {
    reactionCache.getVersion(messageId())
    return reactionCache.getReactions(messageId())
  })
  return { reactions, hasReactions: computed(() => reactions.value.length > 0) }
}
