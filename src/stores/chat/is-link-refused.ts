import { chatState } from '@/chat/chat-state'
import type { ChatRow } from '@/client/contract/types'
import { ownExitFrom } from './own-exit'

/**
 * Whether the members let nobody in by the link that the user opened last: the chat was closed after the link
 * was made, or its author has left. Reactive. Means nothing to those who have a seat.
 */
export function isLinkRefused(row: ChatRow | undefined): boolean {
  if (!row || row.assemblyMissing) return false
  // A direct chat is always closed, but keeps its free seat for the other person.
  const isRefused = row.type !== 'direct' && isKnownClosed(row)
  return isLinkVoid(row) || (isRefused && chatState().membershipCache.isLoaded(row.id))
}

/**
 * Whether the chat is closed to open links. A former member does not learn when it is opened or closed again, and has
 * to be told by a member.
 */
const isKnownClosed = ({ id, inviteMode, encryptionMode }: ChatRow): boolean =>
  chatState().closedChats.has(id) ||
  (inviteMode === 'closed' && (encryptionMode === 'enhanced' || Number.isNaN(ownExitFrom(id))))

/**
 * Whether the user needs a personal invite, because the chat no longer takes the open link that they have. A request
 * for a direct chat has such a link too, but nobody else there could invite them.
 */
export function needsPersonalInvite(row: ChatRow | undefined): boolean {
  if (!row || row.type === 'direct') return false
  // The user's other devices do not have the link, but know whether the chat was open when it was made.
  if (!(row.isLinkOpen ?? row.classHint?.invite === 'open')) return false
  return (row.inviteMode === 'closed' && isLinkRefused(row)) || chatState().closedChats.has(row.id)
}

/**
 * Whether the members would let nobody in by that link even if the chat were opened again: the link's author has
 * left, or the user has given up the seat that it had reserved. Reactive.
 */
export function isLinkVoid(row: ChatRow): boolean {
  const { id, inviterDid, createdBy, encryptionMode, linkMadeAt } = row
  const { membershipCache } = chatState()
  membershipCache.versionOf(id)
  if (membershipCache.isFormerMember(id, inviterDid ?? createdBy ?? '')) return true
  // Only a basic chat can be opened. A new personal link reserves a new seat, which may arrive later.
  return encryptionMode === 'enhanced' && Number(linkMadeAt) <= ownExitFrom(id)
}

/**
 * Whether the user cannot come back into a group by what they have tried on this device: the group is closed, and
 * no link was opened here that is newer than their exit. Reactive.
 */
export const isReturnRefused = (row: ChatRow | undefined): boolean =>
  row !== undefined &&
  row.type !== 'direct' &&
  isKnownClosed(row) &&
  Number(row.linkMadeAt ?? 0) <= ownExitFrom(row.id)
