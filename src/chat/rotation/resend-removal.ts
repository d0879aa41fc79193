import { perOwner } from '@/base/per-owner'
import type { ChatKeyRecord } from '@/keys/epochs/chat-key-records'
import { isSignedWithAny } from '@/protocol/crypto/signatures'
import { parseTransport } from '@/protocol/events/envelope'
import type { ProtocolEvent } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from '../membership/any-seat-of'
import { MARGIN_MS, resendRotations } from './resend-rotations'
import { shouldResend } from './should-resend'

const PAUSE_MS = 30_000

/** When a removal was last sent again, by chat and removed member. */
const lastSentAtOf = perOwner<ChatContext, Map<string, number>>(() => new Map())

/**
 * Sends a removed member's removal again when she asks for history. She was away when it was made, and
 * would never learn of it otherwise: members of a closed chat answer her no more, and in an open one
 * their answers are encrypted under a key that she lacks.
 *
 * @param usedKey the key under which the request came
 */
export async function resendRemoval(
  context: ChatContext,
  chatId: string,
  request: ProtocolEvent,
  usedKey: ChatKeyRecord | null,
): Promise<void> {
  const { keys, membership, wsAdapter } = context
  const { S: did, since } = request
  const seat = await anySeatOf(context, chatId, did)
  if (!seat || seat.isActive || seat.leftReason !== 'removed' || !seat.removedBy) return
  if (!(await shouldResend(context, chatId, seat.removedBy))) return

  const { hotPublicKey, wrapPublicKey } = seat
  // If she was removed before she opened her invite, the key is that of the invite, or of the join that had to wait.
  const hotKeys = hotPublicKey
    ? [hotPublicKey]
    : [wrapPublicKey, ...(await membership.provenKeys(chatId, did))]
  // If she has changed her hot key since the removal, the members do not know the new one, and cannot check that the
  // request is hers. They then send the removal, but no seats or earlier chat keys.
  const isHers = await isSignedWithAny(request, hotKeys)
  const times = lastSentAtOf(context)
  const key = `${chatId} ${did} ${isHers}`
  if (Date.now() - (times.get(key) ?? 0) < PAUSE_MS) return
  times.set(key, Date.now())
  const events = await membership.eventsOf(chatId, seat.removedBy, ['R', 'K', 'CK'])
  const at = events.findIndex(({ event }) => event.T === 'R' && event.p === did)
  const removal = events[at]
  const sealed = removal && parseTransport(removal.row.envelope)
  if (!sealed) return
  const neededKey = await keys.envelopes.epochThatOpens(chatId, sealed.e)
  // If the chat's key was replaced in her absence before the removal, she cannot open that without the new one,
  // which she was given as a member. Without the seats, a newcomer cannot judge the removal.
  const isOutdated = usedKey && neededKey && usedKey.version < neededKey.version
  if (isHers && (isOutdated || !hotPublicKey) && typeof since === 'number')
    await resendRotations(context, chatId, since, {
      until: removal.row.timestamp,
      members: [did, seat.removedBy],
    })
  // She may not have heard of the hot key that signs the removal.
  const missedSince = (Number(since) - MARGIN_MS) * 1000
  const signerKeys = events
    .slice(at)
    .filter(({ event, row }) => event.T === 'K' && row.timestamp >= missedSince)
  // The key change that followed makes her device wait for the members' decision if she joins again.
  const rotation = events.slice(0, at).findLast(({ event }) => event.T === 'CK')
  for (const { row } of [...signerKeys.reverse(), removal, ...(rotation ? [rotation] : [])]) {
    const transport = parseTransport(row.envelope)
    if (transport) wsAdapter.sendTransportEnvelopeNoAck(transport)
  }
}
