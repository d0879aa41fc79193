import { perOwner } from '@/base/per-owner'
import { sleep } from '@/base/sleep'
import type { ChatKeyRecord } from '@/keys/epochs/chat-key-records'
import { isSignedWithAny } from '@/protocol/crypto/signatures'
import { parseTransport } from '@/protocol/events/envelope'
import type { ProtocolEvent } from '@/protocol/types'
import { ServeGuard } from '@/sync/exchange/guards'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from '../membership/any-seat-of'
import { awaitsSeat, tellClosed } from './reopened-chat'
import { shouldResend } from './should-resend'

/** A guest may request history before his join has arrived, and only once. */
const JOIN_WAIT_MS = 2000

const guardOf = perOwner<ChatContext, ServeGuard>(() => new ServeGuard())

/**
 * Sends the creator's changes of the invite mode again to a guest of a closed chat who requests history. A member
 * who had not heard of the closing may have let him in. The others refuse his join and give him no history, so he
 * would go on as if he were a member. Without the chat's description or its present key, he cannot read these changes,
 * and would wait for good, so he is also told the result.
 *
 * @param usedKey the key under which the request came
 */
export async function resendClosing(
  context: ChatContext,
  chatId: string,
  request: ProtocolEvent,
  usedKey: ChatKeyRecord | null,
): Promise<void> {
  const { db, membership, wsAdapter } = context
  const { S: did, mt } = request
  const isClosed = async () => (await db.chats.get(chatId))?.inviteMode === 'closed'
  if (!usedKey || !(await isClosed()) || (await anySeatOf(context, chatId, did))?.isActive) return
  await sleep(JOIN_WAIT_MS)
  if (!(await isClosed()) || !(await awaitsSeat(context, chatId, did))) return
  const creator = (await membership.getGenesisFacts(chatId))?.creatorDid
  if (!creator || !(await shouldResend(context, chatId, creator))) return
  if (!(await isSignedWithAny(request, await membership.provenKeys(chatId, did)))) return
  const guard = guardOf(context)
  // Each of the guest's devices has to be told, and again after its page was reloaded.
  if (guard.holdFor(`${chatId} ${did} told`, String(mt)) === 0)
    await tellClosed(context, usedKey, request)
  if (guard.holdFor(`${chatId} ${did}`, usedKey.id) > 0) return
  const changes = await membership.eventsOf(chatId, creator, ['AC'])
  for (const { row } of changes.reverse()) {
    const transport = parseTransport(row.envelope)
    if (transport) wsAdapter.sendTransportEnvelopeNoAck(transport)
  }
}
