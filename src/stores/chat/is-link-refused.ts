import { chatState } from '@/chat/chat-state'
import type { ChatRow } from '@/client/contract/types'

/**
 * Whether the members let nobody in by the link that the user opened last: the chat was closed after the link
 * was made, or its author has left. Reactive. Means nothing to those who have a seat.
 */
export function isLinkRefused(row: ChatRow | undefined): boolean {
  if (!row || row.assemblyMissing) return false
  const isClosed = row.inviteMode === 'closed' && chatState().membershipCache.isLoaded(row.id)
  return isLinkVoid(row) || isClosed
}

/**
 * Whether the members would let nobody in by that link even if the chat were opened again, because the link's
 * author has left. Reactive.
 */
export function isLinkVoid({ id, inviterDid, createdBy }: ChatRow): boolean {
  const { membershipCache } = chatState()
  membershipCache.versionOf(id)
  return membershipCache.isFormerMember(id, inviterDid ?? createdBy ?? '')
}
