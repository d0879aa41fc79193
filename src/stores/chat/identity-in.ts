import { currentIdentity, ownIdentities } from '@/account/current-user'
import { chatState } from '@/chat/chat-state'
import { findSeatedIdentity } from '@/chat/membership/seated-identity'
import type { AvatarRow } from '@/storage/schema'

/**
 * Returns the own identity that speaks in a chat. The chat of a second pane can belong to another
 * identity than the current one. Reactive.
 */
export function identityIn(chatId: string): AvatarRow | null {
  const [current, own] = [currentIdentity(), ownIdentities()]
  if (!current || own.length < 2) return current
  const { membershipCache } = chatState()
  membershipCache.versionOf(chatId) // Recompute when the members change.
  return findSeatedIdentity(membershipCache.get(chatId), [current, ...own]) ?? current
}
