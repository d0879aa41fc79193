/*
 * Joins the composer and the timeline to the drafts, which hold the reply or edit under way for
 * each chat. Timeline events and the edit-last event put a reply or an edit into the drafts, and
 * the computed inputs show it in the composer. Sending or submitting clears that draft first and
 * then calls the store; if the action is refused, the draft is put back unless another one was
 * begun meanwhile. Outcomes that the person must know about appear as toasts.
 */
import { computed, type ComputedRef } from 'vue'
import { chatState } from '@/chat/state'
import { useInterfaceLanguage } from '@/locales/choices'
import { caughtWords } from '@/locales/refusal-words'
import type { MessageFormat } from '@/protocol/types'
import { useConfirmDialog } from '@/shell/dialogs/queue'
import { showToast } from '@/shell/dialogs/toast'
import { ComposerDrafts as drafts } from '@/stores/drafts'
import { cutText } from '@/text/cut'
import { sendFailedText } from '../../messages/composer/answers'
import type {
  MessageInputEvents,
  MessageInputInputs,
  MessageListEvents,
  SendAnswer,
} from '../../messages/contracts'
import { replyText } from '../../messages/parts/reply-text'
import type { ScreenContext } from './context'
import { disabledReasonOf } from './disabled-reason'

/**
 * Turns each event's tuple of arguments into the parameters of a handler, so that a changed event
 * contract fails to compile here.
 */
type Handlers<Events extends Record<string, unknown[]>> = {
  [Name in keyof Events]: (...payload: Events[Name]) => unknown
}

export interface Composer {
  /** For `v-bind` and `v-on` of the composer. */
  inputs: ComputedRef<MessageInputInputs>
  events: Handlers<MessageInputEvents>
  /** For `v-on` of the timeline that shows this chat. */
  listEvents: (
    chatId: string,
  ) => Handlers<Pick<MessageListEvents, 'request-edit' | 'delete-message' | 'reply'>>
}

/** A reply keeps of its message what the preview shows. */
const REPLY_MAX_CHARS = 300

/** What is written, answered, corrected and deleted on the main screen. */
export function useComposer(screen: ScreenContext): Composer {
  const { store, composerChat } = screen
  const { messageListRegistry: lists } = chatState()
  const { t } = useInterfaceLanguage()
  const { confirmDestructive } = useConfirmDialog()
  const writingIn = (): string => composerChat.value ?? ''

  // Built from the copy in the draft, not from the loaded list, so the preview does not need the
  // answered message to be loaded.
  const replyPreview = computed(() => {
    const reply = drafts.replyTo(writingIn())
    if (!reply) return null
    const { id, senderAvatarId, content = '', type = 'text', quote } = reply
    const { text } = replyText({ content, type, isDeleted: false }, quote, t)
    return { messageId: id, senderName: screen.nameOf(composerChat.value, senderAvatarId), text }
  })

  // No reason is given while the chat is opening or has failed to open.
  const disabledReason = computed(() => {
    const { currentChat: chat, currentUserDid } = store
    if (!chat || ['opening', 'failed'].includes(screen.openState.value)) return undefined
    const row = screen.rowOf(chat.id)
    const facts = {
      chat,
      row,
      routeState: screen.routeState.value,
      myDid: currentUserDid ?? undefined,
    }
    return disabledReasonOf(facts, t)
  })

  /** Takes up again what was refused, unless the person has begun something else there. */
  function unlessBusy(chat: string, takeUp: () => void): void {
    // Waiting for the store takes time. If the person has started a reply or an edit in this chat
    // by then, that one stays and the refused one is dropped.
    const { replyTo, editing } = drafts.entry(chat)
    if (!replyTo && !editing) takeUp()
  }

  async function send(text: string, format?: MessageFormat): Promise<SendAnswer> {
    if (!text.trim()) return { ok: true }
    // Kept in a constant because the person may switch chats during the await; a refused reply
    // must return to the chat it was written in.
    const chat = writingIn()
    const reply = drafts.replyTo(chat)
    // Cleared before the await, so that a message written while this one is under way does not
    // answer the same message again.
    drafts.setReplyTo(chat, null)
    const answer = await store.sendMessage(text, reply?.id, format, reply?.quote, chat)
    if (answer.ok) return { ok: true }
    unlessBusy(chat, () => drafts.setReplyTo(chat, reply))
    void showToast({ message: sendFailedText(answer, t), duration: 4000, color: 'danger' })
    // Passes on these three fields, whatever else the store's answer carries.
    const { ok, code, message } = answer
    return { ok, code, message }
  }

  function editLast(): void {
    const chat = writingIn()
    const { currentUser, currentUserDid } = store
    // A message of one's own may bear either the user's id or the DID as its sender.
    const own = [currentUser?.id, currentUserDid]
    // Searches the loaded messages from the end, and passes over those that are deleted, still
    // pending or not text. If the chat has no loaded list, nothing happens.
    const last = lists
      .get(chat)
      ?.items.findLast(
        ({ senderAvatarId, type, isDeleted, status }) =>
          own.includes(senderAvatarId) && type === 'text' && !isDeleted && status !== 'pending',
      )
    if (last) edit(chat, last.id, last.content)
  }

  const edit = (chat: string, messageId: string, text: string): void =>
    drafts.setEditing(chat, { messageId, text, original: text })

  async function submitEdit(messageId: string, text: string, format?: MessageFormat) {
    const chat = writingIn()
    // Must be read before the draft is cleared below, since reopening needs the original text.
    const { original } = drafts.editing(chat) ?? {}
    const reopen = (): void =>
      unlessBusy(chat, () => drafts.setEditing(chat, { messageId, text, original: original ?? '' }))
    drafts.setEditing(chat, null)

    // Emptying a message means deleting it, unless it has files, which can stand without text. A
    // message that is not found is treated as having none, so the question is asked.
    if (!text.trim() && !lists.findMessage(messageId)?.fileRefs?.length) {
      const isAgreed = await confirmDestructive(
        t('chat_view.edit_empty_delete_title'),
        t('chat_view.edit_empty_delete_message'),
        undefined,
        { enterConfirms: true },
      )
      // Declining brings the edit back with the emptied text, and the original is kept beside it.
      return isAgreed ? remove(messageId) : reopen()
    }
    try {
      // A failed edit is noticed by its exception, unlike a failed send, which comes back as an
      // answer.
      await store.editMessage(messageId, text, format)
    } catch (error) {
      reopen()
      const message = caughtWords(error, t, 'chat_view.edit_failed')
      void showToast({ message, duration: 2000, color: 'danger' })
    }
  }

  async function remove(messageId: string): Promise<void> {
    try {
      await store.deleteMessage(messageId)
      const message = t('chat_view.message_deleted')
      void showToast({ message, duration: 1500, color: 'success' })
    } catch (error) {
      const message = caughtWords(error, t, 'chat_view.delete_message_failed')
      void showToast({ message, duration: 2000, color: 'danger' })
    }
  }

  return {
    inputs: computed(() => ({
      chatId: composerChat.value,
      currentUser: store.currentUser,
      onSend: send,
      replyTo: replyPreview.value,
      editing: drafts.editing(writingIn()),
      disabledReason: disabledReason.value,
      sendHold: screen.sendHold.value,
    })),
    events: {
      'cancel-reply': () => drafts.setReplyTo(writingIn(), null),
      'edit-last': editLast,
      'edit-submit': submitEdit,
      'cancel-edit': () => drafts.setEditing(writingIn(), null),
      'file-error': (message) => showToast({ message, duration: 3000, color: 'warning' }),
    },
    // The timeline names its own chat, so a reply or edit begun there is stored under that chat
    // and not under whichever the composer has open.
    listEvents: (chat) => ({
      'request-edit': (messageId, text) => edit(chat, messageId, text),
      'delete-message': remove,
      // The copy is cut to 300 characters here, before it is stored, so a very long message does
      // not fill the draft.
      reply({ id, senderAvatarId, content, type, quote }) {
        const shown = cutText(content, REPLY_MAX_CHARS)
        drafts.setReplyTo(chat, {
          id,
          senderAvatarId,
          content: shown,
          type,
          ...(quote && { quote }),
        })
      },
    }),
  }
}
