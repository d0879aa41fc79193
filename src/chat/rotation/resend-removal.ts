import { perOwner } from '@/base/per-owner'
import { sleep } from '@/base/sleep'
import type { ChatKeyRecord } from '@/keys/epochs/chat-key-records'
import { isSignedWithAny } from '@/protocol/crypto/signatures'
import { parseTransport } from '@/protocol/events/envelope'
import type { ProtocolEvent } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from '../membership/any-seat-of'
import { storedEventOf } from '../membership/membership-storage'
import type { LoggedChange } from './logged-changes'
import { MARGIN_MS, resendRotations } from './resend-rotations'
import { shouldResend } from './should-resend'

const PAUSE_MS = 30_000
/** How long a device usually needs at most to apply a hot key. */
const HOT_KEY_LEAD_MS = 1000

/** When a removal was last sent again, or is about to be, by chat, removed member and time of the removal. */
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
  // She may have come back and been removed again within the pause.
  const key = `${chatId} ${did} ${Number(seat.leftAt)} ${isHers}`
  const [now, last = 0] = [Date.now(), times.get(key)]
  if (last > now) return
  // She asks again if the removal has overtaken the new hot key that signs it, or on another device.
  const next = Math.max(now, last + PAUSE_MS)
  times.set(key, next)
  if (next > now) await sleep(next - now)
  if ((await anySeatOf(context, chatId, did))?.isActive !== false) return

  const isHerRemoval = ({ event }: LoggedChange) => event.T === 'R' && event.p === did
  const { missed, later } = await changesAround(
    context,
    chatId,
    (each) => isHerRemoval(each) && each.event.S === seat.removedBy,
    (Number(since) - MARGIN_MS) * 1000,
  )
  const removal = missed.at(-1)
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

  const send = (resent: readonly LoggedChange[]) => {
    for (const { row } of resent) {
      const transport = parseTransport(row.envelope)
      if (transport) wsAdapter.sendTransportEnvelopeNoAck(transport)
    }
  }
  // If she was invited and removed again meanwhile, she can open only the first of her removals.
  const removals = missed.filter(isHerRemoval)
  const removers = new Set(removals.map(({ event }) => event.S))
  // She may not have heard of the hot keys that sign them, and her device does not wait until it has applied these.
  const signerKeys = missed.filter(({ event }) => event.T === 'K' && removers.has(event.S))
  send(signerKeys)
  if (signerKeys.length) await sleep(HOT_KEY_LEAD_MS)
  // The key change that followed makes her device wait for the members' decision if she joins again.
  const rotation = later.find(({ event }) => event.T === 'CK' && event.S === seat.removedBy)
  send([...removals, ...(rotation ? [rotation] : [])])
}

/**
 * Returns the newest removal that matches as the last of the changes since a time (µs), and apart from those the
 * changes after it. Both are sorted from the oldest to the newest.
 */
async function changesAround(
  { db, keys }: Pick<ChatContext, 'db' | 'keys'>,
  chatId: string,
  isRemoval: (change: LoggedChange) => boolean,
  since: number,
): Promise<Record<'missed' | 'later', LoggedChange[]>> {
  const missed: LoggedChange[] = []
  const later: LoggedChange[] = []
  const rows = await db.eventsOfTypes(chatId, ['R', 'K', 'CK'])
  for (const row of rows.sort((a, b) => b.timestamp - a.timestamp)) {
    // The older an event, the more of the chat's keys are tried on it, so do not decrypt more than is needed.
    if (missed.length && !(row.timestamp >= since)) break
    const event = await storedEventOf(chatId, row.envelope, keys.chatKeys)
    if (!event) continue
    const change = { row, event }
    const isMissed = missed.length > 0 || isRemoval(change)
    ;(isMissed ? missed : later).unshift(change)
  }
  return { missed, later }
}
