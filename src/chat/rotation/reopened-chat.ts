import { perOwner } from '@/base/per-owner'
import { RecentMap } from '@/base/recent-map'
import { sleep } from '@/base/sleep'
import { isNonEmptyString } from '@/base/values'
import { type ChatKeyRecord, keyUsedInEpoch } from '@/keys/epochs/chat-key-records'
import { opaqueId } from '@/protocol/encoding'
import { syncFrameKind } from '@/protocol/events/envelope'
import { nowMicroseconds } from '@/protocol/time'
import type { ProtocolEvent } from '@/protocol/types'
import { chatIsLeft } from '@/storage/log/events'
import { ServeGuard } from '@/sync/exchange/guards'
import { CLOSED, REOPENED } from '@/sync/wire/frames'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from '../membership/any-seat-of'
import { sealEvent } from '../send/sealing'
import { ensureIntroduced } from '../send/seat/introduction'
import { lastJoinOf } from '../send/seat/repeat-refused-join'

// Members judge a join by its own time. A guest who joined while the chat was closed has to join again once it
// is open. If his link is older than the chat's key, he cannot read that it was opened, so a member tells him,
// under the key that he has.

/** Limits what we tell each guest, and how often others can make us join again. */
const guardOf = perOwner<ChatContext, ServeGuard>(() => new ServeGuard())

const MAX_GUESTS = 20

/** By chat and session, the requests of guests whom we have told that the chat is closed. */
const refusedOf = perOwner<
  ChatContext,
  RecentMap<string, { used: ChatKeyRecord; request: ProtocolEvent }>
>(() => new RecentMap(MAX_GUESTS))

/** Tells a guest that the chat is closed, and remembers him for `callRefusedGuests`. */
export async function tellClosed(
  context: ChatContext,
  used: ChatKeyRecord,
  request: ProtocolEvent,
): Promise<void> {
  refusedOf(context).set(`${used.chatId} ${String(request.mt)}`, { used, request })
  // With the request's id, older clients would take this for an answer, and stop asking.
  await tellGuest(context, used, { mt: request.mt }, CLOSED)
}

/** Tells the guests who know from us that the chat was closed to join again, if it is open now. */
export async function callRefusedGuests(context: ChatContext, chatId: string): Promise<void> {
  const refused = refusedOf(context)
  const told = [...refused].filter(([, { used }]) => used.chatId === chatId)
  if (!told.length || (await context.db.chats.get(chatId))?.inviteMode !== 'open') return
  for (const [key, { used, request }] of told) {
    refused.delete(key)
    await callRefusedGuest(context, used, request, 0)
  }
}

/**
 * Tells a guest who requests history to join again, if that would let him in. The members wait for random
 * times, and do nothing if he has been told by another before that.
 *
 * @param used the key under which the request came
 */
export async function callRefusedGuest(
  context: ChatContext,
  used: ChatKeyRecord,
  { S: did, rid, mt }: ProtocolEvent,
  waitMs: number,
): Promise<void> {
  const { chatId } = used
  if (!isNonEmptyString(mt) || !(await isRefused(context, chatId, did))) return
  await sleep(waitMs)
  if (!(await isRefused(context, chatId, did))) return
  if (guardOf(context).holdFor(`${chatId} ${did}`, mt) > 0) return
  await tellGuest(context, used, { rid, mt }, REOPENED)
}

/** Sends a guest who has requested history a response with a reason alone, under the key that he has. */
async function tellGuest(
  context: ChatContext,
  used: ChatKeyRecord,
  { rid, mt }: { rid?: unknown; mt: unknown },
  why: typeof CLOSED | typeof REOPENED,
): Promise<void> {
  // Without a session tag, the guest would drop the response.
  if (!isNonEmptyString(mt)) return
  const { chatId } = used
  const sender = await context.identities.seatIdentityOf(chatId)
  const chain = await context.keys.chatKeys.getChatKeyChain(chatId)
  const content = keyUsedInEpoch(chain, 'content', used.version)
  if (!sender || !content) return
  const answer = { T: 'CRS', S: sender.did, ...(rid ? { rid } : {}), rt: mt, chunks: [], why }
  const binding = { chatId, id: opaqueId(), ts: nowMicroseconds() }
  const options = { cl: syncFrameKind('CRS'), chatKeys: { meta: used, content } }
  const transport = await sealEvent(context, sender, answer, binding, options)
  context.wsAdapter.sendTransportEnvelopeNoAck({ ...transport, rt: mt })
}

/** Whether somebody has joined while the chat was closed, and it is open now. */
async function isRefused(context: ChatContext, chatId: string, did: string): Promise<boolean> {
  if ((await context.db.chats.get(chatId))?.inviteMode !== 'open') return false
  return awaitsSeat(context, chatId, did)
}

/** Whether somebody without a seat has joined, and has not left or been removed since. */
export async function awaitsSeat(
  context: ChatContext,
  chatId: string,
  did: string,
): Promise<boolean> {
  const seat = await anySeatOf(context, chatId, did)
  return !seat?.isActive && Boolean(await lastJoinOf(context, chatId, did, seat))
}

/**
 * Joins again because a member says that our join was refused, and that the chat has been opened since. We
 * lack the key under which the members have announced that.
 */
export async function joinReopenedChat(context: ChatContext, chatId: string): Promise<void> {
  const chat = await context.db.chats.get(chatId)
  const avatar = await context.identities.findSender(chat?.participantAvatarId)
  if (!avatar || !chat?.inviteToken || chatIsLeft(chat)) return
  if (!(await awaitsSeat(context, chatId, avatar.did))) return
  context.state.closedChats.delete(chatId)
  if (guardOf(context).holdFor(chatId, '') === 0)
    await ensureIntroduced(context, avatar, chatId, { force: true })
}
