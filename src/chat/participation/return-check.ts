/*
 * Decides whether an identity may rejoin a chat, and reports the first obstacle it meets. Stored
 * facts come first: participation, purge, seat and keys. Only then is the right to join worked
 * out, with a join token if there is one, so the order decides which reason is given when several
 * apply.
 */
import { omitNullish } from '@/base/values'
import { participationOf } from '@/sync/participation'
import { orderKeyNow } from '@/storage/messages/relay-clock'
import { goneSince } from '@/storage/user/identities'
import type { ChatContext } from '../chat-context'
import { holdsChatKeys } from '../send/encryption-mode'
import { anySeatOf } from '../membership/any-seat-of'
import { joinTokenFor } from '../membership/join-token-for'

export type RejoinRefusal = 'not-left' | 'key-rotated' | 'no-key' | 'no-right'

/** Returns why the identity cannot rejoin a chat that it left, or undefined if it can. */
export async function returnCheck(
  context: Pick<ChatContext, 'db' | 'keys' | 'membership'>,
  chatId: string,
  { did, hotPublicKey }: { did: string; hotPublicKey: string },
): Promise<RejoinRefusal | undefined> {
  const { db, membership } = context
  const chat = await db.chats.get(chatId)
  if (participationOf(chat?.participation) !== 'leaving') return 'not-left'
  // Its keys and history are being erased, and the rest of it will follow.
  if (chat?.isPurged) return 'no-key'
  const seat = await anySeatOf(context, chatId, did)
  const leftAt = seat && goneSince(seat)
  if (!leftAt || seat.leftReason === 'removed') return 'not-left'
  // A key epoch that began after the identity left rules out a return. If no epoch is recorded,
  // Number(undefined) is NaN, the comparison is false and the check passes.
  if (Number(chat?.keyEpochAt) > leftAt.getTime()) return 'key-rotated'
  if (chat?.encryptionMode !== 'none' && !(await holdsChatKeys(context, chatId))) return 'no-key'

  const inviteToken = await joinTokenFor(context, chatId, did)
  const { right } = await membership.joinRightFor(chatId, {
    did,
    hotPublicKey,
    atMs: orderKeyNow(chatId) / 1000,
    ...omitNullish({ inviteToken }),
  })
  return right === 'granted' ? undefined : 'no-right'
}
