import { chatState } from '@/chat/chat-state'
import type { ChatRow } from '@/client/contract/types'

/**
 * Whether the members let nobody in by the link that the user opened last: the chat was closed after the link
 * was made, or its author has left. Reactive. Means nothing to those who have a seat.
 */
export function isLinkRefused(row: ChatRow | undefined): boolean {
  if (!row || row.assemblyMissing) return false
  const { id, inviteMode, inviterDid, createdBy } = row
  const { membershipCache } = chatState()
  membershipCache.versionOf(id)
  const isClosed = inviteMode === 'closed' && membershipCache.isLoaded(id)
  return isClosed || membershipCache.isFormerMember(id, inviterDid ?? createdBy ?? '')
}
