import { computed, type ComputedRef, watch } from 'vue'
import { useSetting } from '@/account/use-setting'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { caughtWords } from '@/locales/refusal-words'
import type { MessageFormat } from '@/protocol/types'
import { askBeforeLeaving } from '@/shell/ask-before-leaving'
import { useConfirmDialog } from '@/shell/dialogs/dialog-queue'
import { showOutcome, showToast } from '@/shell/dialogs/toast'
import { whileSendingFiles } from '@/shell/files-in-flight'
import { isPersonBlocked } from '@/stores/blocked-list'
import { useOwnStanding } from '@/stores/chat/use-own-standing'
import { ComposerDrafts as drafts, type EditTarget } from '@/stores/drafts'
import { awaitsOtherDevice } from '@/stores/screen-state'
import { cutText } from '@/text/cut-text'
import { hasVisibleText } from '@/base/has-visible-text'
import { loadedMessage, loadedMessages } from '@/stores/chat/loaded-messages'
import { sendFailedText } from '../../messages/composer/send-failure'
import { createDraftRestorer } from '../../messages/composer/use-composer-text'
import { isOwnMessage } from '../../messages/rules/is-own-message'
import type {
  MessageInputEvents,
  MessageInputProps,
  MessageListEvents,
  SendResult,
} from '../../messages/component-types'
import { messageById, replyText, shownText } from '../../messages/parts/reply-text'
import { saveSettings } from '../../settings-kit/save-settings'
import { aboutChat } from '../about-chat'
import type { MainScreenContext } from './main-screen-context'
import { composerDisabledReason } from './disabled-reason'

type Handlers<Events extends Record<string, unknown[]>> = {
  [Name in keyof Events]: (...payload: Events[Name]) => unknown
}

export interface Composer {
  /** Props for `v-bind` on the composer. `events` holds its listeners, for `v-on`. */
  inputs: ComputedRef<MessageInputProps>
  events: Handlers<Omit<MessageInputEvents, 'avatar-click'>>
  /** Returns the listeners for `v-on` on the given chat's timeline. */
  listEvents: (
    chatId: string,
  ) => Handlers<Pick<MessageListEvents, 'request-edit' | 'delete-message' | 'reply'>>
}

/** A draft stores only this much of the message it replies to, which is enough for the preview. */
const REPLY_MAX_CHARS = 300

/**
 * Connects the composer and the timeline to the store: sending, replying, editing and deleting.
 * `onSending` is called just before a message is added to the timeline.
 */
export function useComposer(
  screen: MainScreenContext,
  onSending: (isReply: boolean) => void,
): Composer {
  const { store, composerChat } = screen
  const { t } = useInterfaceLanguage()
  const { alert, confirmDestructive } = useConfirmDialog()
  const enterToSend = useSetting('enterToSend')
  const composerFormat = useSetting('composerFormat')
  const attachSide = useSetting('attachButtonSide')
  const recordMode = useSetting('recordMode')
  const targetChat = (): string => composerChat.value ?? ''

  const replyPreview = computed(() => {
    const reply = drafts.replyTo(targetChat())
    if (!reply) return null
    const { id, senderAvatarId, content = '', type = 'text', quote } = reply
    // The message may be edited or deleted before the reply is sent.
    const target = loadedMessage(targetChat(), id) ?? { content, type, isDeleted: false }
    const { text } = isPersonBlocked(senderAvatarId)
      ? { text: t('blocked.message_hidden') }
      : replyText(target, quote, t)
    const senderName = screen.nameOf(composerChat.value, senderAvatarId)
    // A message without text has files.
    const line = cutText(text, REPLY_MAX_CHARS) || t('message.reply.file')
    return { messageId: id, senderId: senderAvatarId, senderName, text: line }
  })

  const standing = useOwnStanding(() => composerChat.value)
  const disabledReason = computed(() => {
    const { currentChat: chat } = store
    if (!chat || ['opening', 'failed'].includes(screen.openState.value)) return undefined
    const row = screen.rowOf(chat.id)
    const facts = {
      chat,
      row,
      routeState: screen.routeState.value,
      mayPost: standing.value.mayPost,
      awaitsOtherDevice: awaitsOtherDevice(chat.id),
    }
    return composerDisabledReason(facts, t)
  })

  /** Whether a failed reply or edit can be restored: the user may have started another one since. */
  function isIdle(chat: string): boolean {
    const { replyTo, editing } = drafts.entry(chat)
    return !replyTo && !editing
  }

  /** The ids of the messages that texts sent here have become. Each counts for one text only. */
  const sentIds = new Set<string>()

  async function send(text: string, format?: MessageFormat): Promise<SendResult> {
    if (!hasVisibleText(text)) return { ok: true }
    const chat = targetChat()
    const reply = drafts.replyTo(chat)
    drafts.setReplyTo(chat, null)
    onSending(Boolean(reply))
    const since = Date.now() * 1000
    const answer = await drafts.whileSending(chat, text, () =>
      store.sendMessage(text, reply?.id, format, reply?.quote, chat),
    )
    // A busy device can take longer than the command may, with the message already in the timeline. The next message
    // may be there too, and say the same.
    const findShown = () =>
      loadedMessages(chat).items.find(
        (row) => row.ts >= since && row.content === text && isOwn(row) && !sentIds.has(row.id),
      )?.id
    const sentId = answer.ok ? answer.value.messageId : answer.code === 'timeout' && findShown()
    if (sentId) sentIds.add(sentId)
    if (answer.ok || sentId) return { ok: true }
    if (isIdle(chat)) drafts.setReplyTo(chat, reply)
    // Another device may have left the chat. Its input is gone then, until the user comes back.
    const hasLeft = Boolean(screen.rowOf(chat)?.leftAt)
    const failure = aboutChat(chat, hasLeft ? t('refusal.chat_left') : sendFailedText(answer, t))
    void showToast({ message: failure, duration: 4000, color: 'danger' })
    const { ok, code, message } = answer
    return { ok, code, message }
  }

  async function sendSticker(packChatId: string, stickerId: string): Promise<void> {
    const chat = targetChat()
    onSending(false)
    // If the page is left before the sticker is stored, the next one says that it was not sent.
    const outcome = await whileSendingFiles(chat, [t('message.preview.sticker')], () =>
      store.sendSticker(packChatId, stickerId, chat),
    )
    if (outcome.ok) return
    const reason = t(`stickers.refused.${outcome.code ?? 'unknown'}`)
    const message = t('stickers.send_failed', { reason })
    showOutcome('danger', aboutChat(chat, message))
  }

  const isOwn = (row: MessageRow): boolean =>
    isOwnMessage(row, {
      currentUserId: store.currentUser?.id,
      currentUserDid: store.currentUserDid ?? undefined,
    })

  // Texts that were being sent when the page was left are restored as a draft, but may arrive after all.
  watch(
    [() => store.messages, () => drafts.hasRestored(store.currentChat?.id ?? '')],
    ([messages, hasRestored]) => {
      if (hasRestored) drafts.dropSent(store.currentChat?.id ?? '', messages.filter(isOwn))
    },
  )

  function editLast(): void {
    const chat = targetChat()
    const { items, bounds } = loadedMessages(chat)
    // Far up in a long chat, the last loaded message is an old one, which must not be edited by mistake.
    if (bounds?.newerBeyond) return
    const last = items.findLast(
      (row) => isOwn(row) && row.type === 'text' && !row.isDeleted && row.status !== 'pending',
    )
    if (last) edit(chat, last.id, last.content)
  }

  /** Returns the open edit if something was typed there that would be lost with it. */
  function unsavedEdit(chat: string): EditTarget | null {
    const edited = drafts.editing(chat)
    const typed = edited?.text.trim()
    return typed && typed !== edited?.original?.trim() ? edited : null
  }

  /** Keeps what was typed into the open edit as a draft, because a reply or another edit takes its place. */
  function keepUnsavedEdit(chat: string): void {
    const unsaved = unsavedEdit(chat)
    if (unsaved) putBack(chat, unsaved.text)
  }

  function edit(chat: string, messageId: string, text: string): void {
    if (unsavedEdit(chat)?.messageId === messageId) return
    keepUnsavedEdit(chat)
    drafts.setEditing(chat, { messageId, text, original: text })
  }

  const tellDeleted = (): Promise<void> =>
    alert(t('chat_view.message_deleted'), t('chat_view.edited_message_deleted'))

  // Another tab or device may delete the message that is being edited. What was typed stays as a draft. The edit
  // is open until the user knows, because Enter would send a draft as a new message.
  const putBack = createDraftRestorer()
  const editedMessage = () =>
    loadedMessage(targetChat(), drafts.editing(targetChat())?.messageId ?? '')
  watch(
    () => editedMessage()?.isDeleted,
    async (isDeleted) => {
      const [chat, edited] = [targetChat(), drafts.editing(targetChat())]
      if (!isDeleted || !edited) return
      const isUnsaved = unsavedEdit(chat) !== null
      if (isUnsaved) await tellDeleted()
      const { messageId, text = '' } = drafts.editing(chat) ?? {}
      if (messageId !== edited.messageId) return
      drafts.setEditing(chat, null)
      if (isUnsaved) putBack(chat, text)
    },
    { immediate: true },
  )
  // They may also edit the message. Unless the user has typed something here, the edit goes on from the new text.
  watch(
    () => editedMessage()?.content,
    (content) => {
      const [chat, edited] = [targetChat(), drafts.editing(targetChat())]
      if (edited && content !== undefined && edited.text === edited.original)
        edit(chat, edited.messageId, content)
    },
    { immediate: true },
  )

  /**
   * Whether the message is known to have no files. Asks for the message, because its row may have left
   * the loaded list since the edit began.
   */
  async function isTextAlone(chat: string, messageId: string): Promise<boolean> {
    const message = await messageById(store.facade, chat, messageId)
    return message !== undefined && !message.fileRefs?.length
  }

  async function submitEdit(messageId: string, text: string, format?: MessageFormat) {
    const chat = targetChat()
    const { original } = drafts.editing(chat) ?? {}
    const reopen = (): void => {
      if (isIdle(chat)) drafts.setEditing(chat, { messageId, text, original: original ?? '' })
      else if (text) putBack(chat, text)
    }
    drafts.setEditing(chat, null)
    if (text === original?.trim()) return

    if (!hasVisibleText(text) && (await isTextAlone(chat, messageId))) {
      const isAgreed = await confirmDestructive(
        t('chat_view.edit_empty_delete_title'),
        t('chat_view.edit_empty_delete_message'),
        undefined,
        { enterConfirms: true },
      )
      return isAgreed ? remove(chat, messageId) : reopen()
    }
    try {
      // A local node that is away gets the edit only later, and the page may be left before.
      await drafts.whileSending(chat, text, () => store.editMessage(messageId, text, format, chat))
    } catch (error) {
      // If the message was deleted after it had left the loaded list, the edit was still open.
      if ((await messageById(store.facade, chat, messageId))?.isDeleted) {
        putBack(chat, text)
        return tellDeleted()
      }
      reopen()
      const message = aboutChat(chat, caughtWords(error, t, 'chat_view.edit_failed'))
      void showToast({ message, duration: 2000, color: 'danger' })
    }
  }

  async function remove(chat: string, messageId: string): Promise<void> {
    // A local node that is away hears of it only later, and only from this page.
    const stopAsking = askBeforeLeaving()
    try {
      await store.deleteMessage(messageId, chat)
      const message = t('chat_view.message_deleted')
      void showToast({ message, duration: 1500, color: 'success' })
    } catch (error) {
      const message = aboutChat(chat, caughtWords(error, t, 'chat_view.delete_message_failed'))
      void showToast({ message, duration: 2000, color: 'danger' })
    } finally {
      stopAsking()
    }
  }

  return {
    inputs: computed(() => ({
      chatId: composerChat.value,
      currentUser: store.currentUser,
      onSend: send,
      replyTo: replyPreview.value,
      editing: drafts.editing(targetChat()),
      enterToSend: enterToSend.value,
      composerFormat: composerFormat.value,
      attachSide: attachSide.value,
      disabledReason: disabledReason.value,
      sendHold: screen.sendHold.value,
      recordMode: recordMode.value,
    })),
    events: {
      async 'import-pack'() {
        const { openStickerService } = await import('../../stickers/open-sticker-service')
        await openStickerService(screen.chooseChat)
      },
      'cancel-reply': () => drafts.setReplyTo(targetChat(), null),
      'edit-last': editLast,
      'edit-submit': submitEdit,
      'cancel-edit': () => drafts.setEditing(targetChat(), null),
      'file-error': (message) => showOutcome('warning', message),
      'recording-send': (chatId) => {
        if (chatId === composerChat.value) onSending(false)
      },
      'record-mode-change': (mode) => saveSettings({ recordMode: mode }),
      'sticker-select': sendSticker,
      'create-pack': () => screen.chatDialogs.createPack.open(),
    },
    listEvents: (chat) => ({
      'request-edit': (messageId, text) => edit(chat, messageId, text),
      'delete-message': (messageId) => remove(chat, messageId),
      reply(message) {
        const { id, senderAvatarId, type, quote } = message
        const shown = cutText(shownText(message), REPLY_MAX_CHARS)
        keepUnsavedEdit(chat)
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
