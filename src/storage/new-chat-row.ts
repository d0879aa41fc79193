import type { ChatRow } from './schema'

/** A new chat is stored, and so has its first activity, within this time after its genesis was made. */
export const FOUNDING_MS = 5000

/** Builds the row of a chat in which nothing has happened yet. */
export function newChatRow(id: string, facts: Partial<ChatRow> = {}): ChatRow {
  const { createdAt = new Date() } = facts
  return {
    id,
    name: '',
    createdAt,
    lastActivity: createdAt,
    unreadCount: 0,
    isArchived: false,
    isPinned: false,
    ...facts,
  }
}
