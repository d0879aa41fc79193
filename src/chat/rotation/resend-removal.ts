import { perOwner } from '@/base/per-owner'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import { parseTransport } from '@/protocol/events/envelope'
import type { ProtocolEvent } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from '../membership/any-seat-of'

const PAUSE_MS = 30_000
/** How many members send the removal on average, beside the one who made it. */
const HELPERS = 2

/** When a removal was last sent again, by chat and removed member. */
const lastSentAtOf = perOwner<ChatContext, Map<string, number>>(() => new Map())

/**
 * Sends a removed member's removal again when she asks for history. She was away when it was made, and
 * would never learn of it otherwise: members of a closed chat answer her no more, and in an open one
 * their answers are encrypted under a key that she lacks.
 */
export async function resendRemoval(
  context: ChatContext,
  chatId: string,
  request: ProtocolEvent,
): Promise<void> {
  const { db, identities, membership, wsAdapter } = context
  const { S: did } = request
  const seat = await anySeatOf(context, chatId, did)
  if (!seat || seat.isActive || seat.leftReason !== 'removed' || !seat.removedBy) return
  const own = await identities.participantOf(await db.chats.get(chatId))
  const members = await db.getActiveIntroductions(chatId)
  if (seat.removedBy !== own?.did && Math.random() * members.length >= HELPERS) return

  const times = lastSentAtOf(context)
  const key = `${chatId} ${did}`
  if (Date.now() - (times.get(key) ?? 0) < PAUSE_MS) return
  if (!(await envelopeSigner.verify(request, seat.hotPublicKey ?? '')).valid) return
  times.set(key, Date.now())
  const events = await membership.eventsOf(chatId, seat.removedBy, ['R', 'CK'])
  const at = events.findIndex(({ event }) => event.T === 'R' && event.p === did)
  if (at < 0) return
  // The key change that followed makes her device wait for the members' decision if she joins again.
  const rotation = events.slice(0, at).findLast(({ event }) => event.T === 'CK')
  for (const sent of [events[at], rotation]) {
    const transport = sent && parseTransport(sent.row.envelope)
    if (transport) wsAdapter.sendTransportEnvelopeNoAck(transport)
  }
}
