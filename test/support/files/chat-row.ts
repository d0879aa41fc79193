import { newChatRow } from '@/storage/new-chat-row'
import type { ChatRow, RetentionRule } from '@/storage/schema'

/** Builds the row of an empty chat, for tests of what is kept and evicted. */
export const chatRow = (id: string, retention?: RetentionRule): ChatRow =>
  newChatRow(id, { name: id, createdAt: new Date(0), ...(retention && { retention }) })
