/*
 * Sends a finished voice or video recording to the chat it was begun in, even if another chat is
 * on screen by then. Both senders go through `send`, which checks the chat, runs the store's call
 * and turns a failure into a toast. The result tells the caller whether the recording is done
 * with.
 */
import { watch } from 'vue'
import { translate } from '@/locales'
import { RefusedError } from '@/locales/refusal-words'
import { showToast } from '@/shell/dialogs/toast'
import type { useChatStore } from '@/stores/chat'
import type { MessageInputProps } from '../../messages/component-types'
import { checkChatOpenable, openRefusalReason } from './recording-chat'

type Senders = Required<Pick<MessageInputProps, 'onVoiceSend' | 'onVideoNoteSend'>>

/**
 * Sends recordings to the chats in which they began. `onSending` is called before one is added to
 * the chat on screen.
 */
export function useRecordingSender(
  store: ReturnType<typeof useChatStore>,
  onSending: () => void,
): Senders {
  /** Also of chats that are gone by the time their recording ends. */
  const titles = new Map<string, string>()
  // Titles are only added or overwritten, so a chat that drops out of the list keeps its last one.
  watch(
    () => store.allChats,
    (chats) => chats.forEach(({ id, title }) => titles.set(id, title)),
    { immediate: true },
  )

  const showRefusal = (key: string, chatId: string): void => {
    // A chat with an empty title, or one that was never listed, gets the wording for unnamed
    // chats.
    const chat = chatId && (titles.get(chatId) || translate('chat_view.recording_chat_unnamed'))
    const message = translate(`chat_view.${key}`, { chat })
    void showToast({ message, duration: 3000, color: 'danger' })
  }

  /** Returns false if the recording may be sent again. */
  async function send(chatId: string, work: (chat: string) => Promise<void>): Promise<boolean> {
    const target = checkChatOpenable(chatId, store.allChats)
    if (!target.ok) {
      console.warn('[ChatView] The recording was not sent:', target.code)
      showRefusal(`recording_refused.${target.code}`, chatId)
      // Trying again would not help, so a refusal counts as done, just like a success.
      return true
    }
    // The user may have switched chats while recording, and then the timeline on screen gets
    // nothing new.
    if (chatId === store.currentChat?.id) onSending()
    try {
      await work(chatId)
      return true
    } catch (error) {
      console.warn('[ChatView] The recording was not sent:', error)
      const code = error instanceof RefusedError ? error.refusal.code : undefined
      const reason = openRefusalReason(code)
      showRefusal(reason ? `recording_refused.${reason}` : 'recording_failed_in', chatId)
      // A refusal that concerns the chat itself is final. Any other error, such as a dropped
      // connection, yields no reason here and so returns false.
      return reason !== undefined
    }
  }

  return {
    onVoiceSend: ({ blob, duration, waveform, mimeType }, chatId) =>
      send(chatId, (chat) => store.sendVoiceMessage(blob, duration, waveform, mimeType, chat)),
    onVideoNoteSend: (note, chatId) => send(chatId, (chat) => store.sendVideoNote(note, chat)),
  }
}
