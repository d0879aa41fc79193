import { perOwner } from '@/base/per-owner'
import { relayTimeOf } from '@/protocol/events/envelope'
import { relayTimeNow } from '@/storage/messages/relay-clock'
import type { ChatContext } from '../chat-context'
import { recordKeyRotationDebt } from './debt'
import { loggedChanges } from './logged-changes'
import { isRecipient } from './withheld-epochs'

// A guest whose link is older than a group's key needs that from a member. But somebody who has just come back to the
// group gets the key before the history, and may not know yet that the group was closed to such links. Until then, a
// guest whom the others refuse looks like a member to them.

/** How long the history may take to arrive after a new key. Guests repeat their requests after as long. */
const HISTORY_WAIT_MS = 30_000
/** How long a new key needs at most to reach a member who is connected. */
const LIVE_MS = 5000

/**
 * Whether the other members may refuse this person because the chat was closed, while we do not know it yet: we have
 * only just received the key, though it is older, or are still applying history. Nobody whom the key's rotation names
 * is in doubt.
 */
export async function mayBeRefused(
  context: Pick<ChatContext, 'db' | 'identities' | 'keys' | 'state'>,
  chatId: string,
  did: string,
): Promise<boolean> {
  const { db, identities, keys, state } = context
  const key = await keys.chatKeys.getCurrentMetaKey(chatId)
  if (!key) return false
  const keyAge = Date.now() - Number(key.createdAt)
  const isReading = state.historyBatches.isRunning(chatId)
  if (keyAge >= HISTORY_WAIT_MS && !isReading) return false
  const own = await identities.participantOf(await db.chats.get(chatId))
  const seat = own && (await db.getJoinedIntroduction(chatId, own.id, own.did))
  const receivedAt = relayTimeNow() - keyAge
  const rotations = await loggedChanges(context, chatId, ['CK'])
  return !rotations.some(({ event, row }) => {
    if (event.nv !== key.version) return false
    const madeAt = relayTimeOf(event, row.timestamp) / 1000
    const wasThere = Number(seat?.introducedAt) < madeAt && receivedAt - madeAt < LIVE_MS
    return event.S === own?.did || isRecipient(did, event, row.id) || (wasThere && !isReading)
  })
}

/** The people, by chat and DID, to whom we have given a chat key on request. */
const receiversOf = perOwner<ChatContext, Set<string>>(() => new Set())

export const noteReceiver = (context: ChatContext, chatId: string, did: string): void =>
  void receiversOf(context).add(`${chatId} ${did}`)

/**
 * Replaces the chat's key if we have given it to one of these people, and they turned out to be no members. Nobody
 * else knows that they can read the chat.
 */
export async function replaceKeyOfRefused(
  context: ChatContext,
  chatId: string,
  dids: readonly string[],
): Promise<void> {
  const { db, identities } = context
  const receivers = receiversOf(context)
  const members = new Set((await db.getActiveIntroductions(chatId)).map((seat) => seat.avatarDid))
  const refused = dids.filter((did) => !members.has(did) && receivers.delete(`${chatId} ${did}`))
  if (!refused.length) return
  const own = await identities.participantOf(await db.chats.get(chatId))
  const debt = { reason: 'held by a refused guest' }
  await recordKeyRotationDebt(db, chatId, debt, relayTimeNow(), own?.did)
  await context.settleKeyRotation(chatId)
}
