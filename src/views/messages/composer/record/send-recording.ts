import { translate } from '@/locales'
import { RefusedError } from '@/locales/refusal-words'
import { showOutcome } from '@/shell/dialogs/toast'
import { useChatStore } from '@/stores/chat'
import type { RecordingChat, RecordingResult } from './current-recording'
import { checkChatOpenable, openRefusalReason, type RecordingRefusal } from './recording-chat'

/**
 * Sends a recording to the chat in which it began. Calls `onTaken` once it has been accepted. Returns
 * false if that failed but may be tried again. The user has been told about any failure.
 */
export async function sendRecording(
  recording: RecordingResult,
  chat: RecordingChat,
  onTaken: () => void,
): Promise<boolean> {
  const store = useChatStore()
  const target = checkChatOpenable(chat.id, store.allChats)
  if (!target.ok) return refuse(target.code, chat)
  try {
    await store.sendRecording(chat.id, recording, onTaken)
    return true
  } catch (error) {
    console.warn('[ChatView] The recording was not sent:', error)
    const reason = openRefusalReason(error instanceof RefusedError ? error.refusal.code : undefined)
    if (reason) return refuse(reason, chat)
    showFailure('recording_failed_in', chat)
    // Somebody who was removed from the chat cannot send it later either.
    return Boolean(store.rowOf(chat.id)?.isRemoved)
  }
}

function refuse(code: RecordingRefusal, chat: RecordingChat): true {
  console.warn('[ChatView] The recording was not sent:', code)
  showFailure(`recording_refused.${code}`, chat)
  return true
}

function showFailure(key: string, { id, title }: RecordingChat): void {
  const chat = id && (title || translate('chat_view.recording_chat_unnamed'))
  const message = translate(`chat_view.${key}`, { chat })
  showOutcome('danger', message)
}
