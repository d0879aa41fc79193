import { newChatRow } from '@/storage/new-chat-row'
import type { ChatRow } from '@/storage/schema'

/** What an account file, a snapshot or another device tells about a chat. */
export type RestoredChat = Pick<ChatRow, 'id' | 'createdAt' | 'lastActivity'> & Partial<ChatRow>

/**
 * Builds the row of a chat that was restored from a copy of the account. It names no creator until
 * the genesis does, because a creator generates new keys for a chat that has none.
 */
export const restoredChatRow = (chat: RestoredChat, participantAvatarId: string): ChatRow =>
  newChatRow(chat.id, {
    assemblyMissing: 'genesis',
    lacksHistory: true,
    restoredAt: Date.now(),
    ...chat,
    participantAvatarId,
    createdBy: '',
  })
