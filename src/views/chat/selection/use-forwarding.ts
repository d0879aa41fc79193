import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { type RefusalInfo, refusalWords } from '@/locales/refusal-words'
import { askBeforeLeaving } from '@/shell/ask-before-leaving'
import { showOutcome } from '@/shell/dialogs/toast'
import { useDialog } from '@/shell/dialogs/use-dialog'
import { useChatStore } from '@/stores/chat'
import type { DraggedMessages } from '@/stores/message-drag'
import { MessageSelection } from '@/stores/message-selection'
import { useBusy } from '@/stores/use-busy'
import { loadMessages } from './load-messages'

/** What the chat picker is open for: one message from its menu, or the selected messages. */
export type ForwardRequest = { message: MessageRow } | DraggedMessages

export type Forwarding = ReturnType<typeof useForwarding>

/** Forwards messages to other chats, and reports the outcome in a toast. */
export function useForwarding() {
  const store = useChatStore()
  const { t } = useInterfaceLanguage()
  const picker = useDialog<ForwardRequest>('forward')
  const { busy, whileBusy } = useBusy()
  /** The messages on their way, each with its target. */
  const underWay = new Set<string>()

  function showRefusal(refusal: RefusalInfo, sentText?: string): void {
    const message = [sentText, refusalWords(refusal, t, 'refusal.internal')]
      .filter(Boolean)
      .join('. ')
    showOutcome('danger', message)
  }

  async function forwardOne(message: MessageRow, target: string): Promise<void> {
    const answer = await store.forwardMessage(message, target)
    if (answer.ok) return
    // Others can delete the message while the user chooses the chat for it.
    if (answer.code === 'not-found') showOutcome('danger', t('message_item.deleted'))
    else showRefusal(answer)
  }

  /** Forwards one message after another, oldest first. Refused messages stay selected. */
  async function forwardInOrder({ chatId, ids }: DraggedMessages, target: string): Promise<void> {
    const messages = await loadMessages(store.facade, chatId, ids)
    let refusal: RefusalInfo | undefined =
      messages.length < ids.length ? { code: 'not-found' } : undefined
    const sent: string[] = []
    for (const message of messages) {
      if (message.undecrypted) {
        refusal = { code: 'undecrypted' }
        continue
      }
      const answer = await store.forwardMessage(message, target)
      if (answer.ok) sent.push(message.id)
      else refusal = answer
    }
    MessageSelection.deselect(chatId, sent)

    const chat = store.rowOf(target)?.title || target
    const sentText = t('chat.selection.forwarded', { chat, count: sent.length })
    if (refusal) showRefusal(refusal, sent.length ? sentText : undefined)
    else showOutcome('success', sentText)
  }

  /** Leaves out what is on its way to that chat already, because messages stay selected until all are sent. */
  async function forwardMany({ chatId, ids }: DraggedMessages, target: string): Promise<void> {
    const keyOf = (id: string) => `${target} ${id}`
    const left = ids.filter((id) => !underWay.has(keyOf(id)))
    if (target === chatId || !left.length) return
    for (const id of left) underWay.add(keyOf(id))
    // If the page closed now, nothing would say which of them are missing.
    const stopAsking = askBeforeLeaving()
    await whileBusy(() => forwardInOrder({ chatId, ids: left }, target)).finally(() => {
      for (const id of left) underWay.delete(keyOf(id))
      stopAsking()
    })
  }

  return {
    picker,
    busy,
    forwardMany,
    /** Sends what the picker was opened for. A second click on the closing picker does nothing. */
    async choose(target: string): Promise<void> {
      const request = picker.isOpen && picker.subject
      if (!request) return
      picker.close()
      await ('message' in request
        ? forwardOne(request.message, target)
        : forwardMany(request, target))
    },
  }
}
