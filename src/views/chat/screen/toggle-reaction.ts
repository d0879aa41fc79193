import { translate } from '@/locales'
import { refusalWords } from '@/locales/refusal-words'
import { showOutcome } from '@/shell/dialogs/toast'
import { useChatStore } from '@/stores/chat'
import { identityIn } from '@/stores/chat/identity-in'
import { screenState } from '@/stores/screen-state'

/** Adds the user's reaction to a message, or removes it if it is there. Shows a toast if refused. */
export async function toggleReaction(
  chatId: string,
  messageId: string,
  emoji: string,
): Promise<void> {
  const store = useChatStore()
  const myDid = identityIn(chatId)?.did
  const isGiven =
    myDid !== undefined && screenState().reactionCache.hasMyReaction(messageId, emoji, myDid)
  const answer = await (isGiven ? store.removeReaction : store.addReaction)(messageId, emoji)
  if (!answer || answer.ok) return
  const message = refusalWords(answer, translate, 'chat.reaction.failed')
  showOutcome('danger', message)
}
