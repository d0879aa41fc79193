import type { ChatRow, RetentionRule } from '@/storage/schema'

/** Builds the row of an empty chat, for tests of what is kept and evicted. */
export const chatRow = (id: string, retention?: RetentionRule): ChatRow => ({
  id,
  name: id,
  createdAt: new Date(0),
  lastActivity: new Date(0),
  unreadCount: 0,
  isArchived: false,
  isPinned: false,
  ...(retention && { retention }),
})
