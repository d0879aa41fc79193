import { logError } from '@/base/errors'
import { keySharingConfirmed } from '@/keys/epochs/sharing-consent'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { refusalWords } from '@/locales/refusal-words'
import { useConfirmDialog } from '@/shell/dialogs/dialog-queue'
import { showOutcome } from '@/shell/dialogs/toast'
import { useChatStore } from '@/stores/chat'
import {
  isClosedToBoth,
  sendDirectRequest,
  sendNoteAfterReturn,
} from '@/stores/knocks/direct-chat-invite'
import { screenState } from '@/stores/screen-state'
import type { LeftChatAction } from '../../../messages/composer/left-chat'
import { useChatActions } from '../use-chat-actions'

/**
 * Returns the actions of the banner in a chat that the user has left or was removed from. `startAnew` opens another
 * direct chat with a person.
 */
export function useLeftChatActions(
  startAnew: (person: { avatarDid: string; name: string }) => void,
) {
  const store = useChatStore()
  const { t } = useInterfaceLanguage()
  const { confirmDestructive } = useConfirmDialog()
  const { report } = useChatActions()

  async function erase(chatId: string, how: 'purge' | 'block'): Promise<void> {
    const key = `chat.left_banner.${how}`
    if (!(await confirmDestructive(t(`${key}_confirm_title`), t(`${key}_confirm_message`), t(key))))
      return
    const answer = await (how === 'purge' ? store.purgeChat(chatId) : store.blockChat(chatId))
    const done = t(how === 'purge' ? 'chat.left_banner.purged' : 'chat.left_banner.blocked')
    report(answer, done, `${key}_failed`)
  }

  /** Asks the other person of a left direct chat to let us in again. */
  async function askPeerBack(chat: string): Promise<void> {
    const row = store.rowOf(chat)
    const { peer: to } = row ?? {}
    if (!row || !to) return showOutcome('warning', t('chat.left_banner.no_peer'))
    // The chat's title may be the user's nickname for the person, which is private.
    const name = screenState().membershipCache.resolveName(chat, to) || to
    if (await isClosedToBoth(row, to)) return startAnew({ avatarDid: to, name })
    // Asked here, because the command would give up while the user is still thinking.
    if (!(await keySharingConfirmed('direct-knock', chat))) return
    const { refusal } = await sendDirectRequest({ to, chat, name })
    if (refusal) showOutcome('danger', refusalWords(refusal, t, 'chat.left_banner.knock_failed'))
    else showOutcome('success', t('chat.left_banner.knock_sent'))
  }

  async function actOnLeftChat(chatId: string, action: LeftChatAction): Promise<void> {
    if (action === 'purge' || action === 'block') return erase(chatId, action)
    if (action === 'return') {
      const leftAt = Number(store.rowOf(chatId)?.leftAt)
      const answer = await store.returnToChat(chatId)
      if (answer.ok)
        sendNoteAfterReturn(chatId, leftAt).catch(
          logError('[ChatView] The note of the request was not sent:'),
        )
      return report(answer, t('chat.left_banner.returned'), 'chat.left_banner.return_failed')
    }
    if (action === 'return-knock') return askPeerBack(chatId)
    showOutcome('warning', t('chat.left_banner.need_invite'))
  }

  return { actOnLeftChat }
}
