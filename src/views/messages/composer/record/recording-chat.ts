import type { ChatRow } from '@/client/contract/types'
import { hasTimestamp } from '../left-chat'

export type RecordingRefusal = 'chat_unknown' | 'chat_left' | 'chat_gone'

/** Whether a recording may go to the chat in which it began. A chat that is not listed passes. */
export function checkChatOpenable(
  chatId: string | undefined,
  chats: readonly Pick<ChatRow, 'id' | 'leftAt'>[],
): { ok: true; chat: string } | { ok: false; code: RecordingRefusal } {
  if (!chatId) return { ok: false, code: 'chat_unknown' }
  const hasLeft = hasTimestamp(chats.find(({ id }) => id === chatId)?.leftAt)
  return hasLeft ? { ok: false, code: 'chat_left' } : { ok: true, chat: chatId }
}

/** Translates the code of a refused command, if it means that the chat takes no recording. */
export function openRefusalReason(code: string | undefined): RecordingRefusal | undefined {
  if (code === 'not-found') return 'chat_gone'
  return code === 'chat-left' ? 'chat_left' : undefined
}
