import type { ChatDatabase } from '@/storage/database'
import { orderKeyNow } from '@/storage/messages/relay-clock'
import type { KnockRecord } from '@/storage/schema'
import { goneSince } from '@/storage/user/identities'
import { offeredChat } from './knock-subjects'
import { knockedIdentity } from './knocked-identity'

/** Notes whom an identity has asked to let it back into a direct chat, if it is outside. */
export async function noteReturnRequest(
  db: ChatDatabase,
  chatId: string,
  ownDid: string,
  to: string,
): Promise<void> {
  const leftAt = await exitOf(db, chatId, ownDid)
  if (leftAt) await db.chats.update(chatId, { returnRequest: { to, leftAt } })
}

/**
 * Notes to whom an identity has promised to come back. Its exit may not be known yet, so any exit until now
 * counts.
 */
export const noteAcceptedReturn = (db: ChatDatabase, chatId: string, to: string) =>
  db.chats.update(chatId, { returnRequest: { to, leftAt: orderKeyNow(chatId) / 1000 } })

/** Whether a knock lets the user back into a direct chat, as they have asked its sender to do. */
export async function isRequestedReturn(
  db: ChatDatabase,
  knock: Omit<KnockRecord, 'status'>,
): Promise<boolean> {
  const chatId = offeredChat(knock)
  const request = chatId && (await db.chats.get(chatId))?.returnRequest
  if (!request || request.to !== knock.senderDid) return false
  // Another identity that came instead would reveal that it belongs to the same user.
  const identity = await knockedIdentity(db, knock)
  const leftAt = identity && (await exitOf(db, chatId, identity.did))
  return leftAt !== undefined && leftAt <= request.leftAt
}

/** Returns when the identity left the chat or was removed from it (ms), or undefined if it is in it. */
async function exitOf(db: ChatDatabase, chatId: string, did: string): Promise<number | undefined> {
  const seat = await db.getIntroductionByDid(chatId, did)
  return seat && goneSince(seat)?.getTime()
}
