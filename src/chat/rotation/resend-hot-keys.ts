import { logError } from '@/base/errors'
import { perOwner } from '@/base/per-owner'
import { isSignedWithAny } from '@/protocol/crypto/signatures'
import { parseTransport } from '@/protocol/events/envelope'
import type { ProtocolEvent } from '@/protocol/types'
import { ServeGuard } from '@/sync/exchange/guards'
import type { ChatContext } from '../chat-context'
import { loggedChanges } from './logged-changes'
import { shouldResend } from './should-resend'

/**
 * Limits how often this device sends a member's key changes again. Otherwise, anybody who has one of their replaced
 * keys could cause that without end.
 */
const guardOf = perOwner<ChatContext, ServeGuard>(() => new ServeGuard())

/**
 * Sends a member's hot key changes again, in the background, if an event of theirs was refused because it is signed
 * with a replaced key. Their device has missed that another one has changed the key. It counts the event as sent,
 * since the relay has accepted it, and signs it again only when it learns of the change.
 */
export function resendHotKeys(context: ChatContext, chatId: string, refused: ProtocolEvent): void {
  resend(context, chatId, refused).catch(logError('[ChatService] Hot key changes not resent:'))
}

async function resend(context: ChatContext, chatId: string, refused: ProtocolEvent): Promise<void> {
  const { membership, permissions, wsAdapter } = context
  const { S: did } = refused
  const seat = await permissions.getActiveIntroduction(chatId, did)
  if (!seat?.hotKeyAt) return
  const keys = await membership.provenKeys(chatId, did)
  const replaced = keys.filter((key) => key !== seat.hotPublicKey)
  if (!(await isSignedWithAny(refused, replaced))) return
  // This also holds for the next key. Otherwise, a member could change hers on and on, and each time make the others
  // send all the changes so far.
  if (guardOf(context).holdFor(`${chatId} ${did}`, '') > 0) return
  // After the guard, or each event of a thief would make some more members of a large chat send the changes.
  if (!(await shouldResend(context, chatId, did))) return

  const changes = await loggedChanges(context, chatId, ['K'])
  const missed: string[] = []
  for (const { row, event } of changes.sort((a, b) => b.row.timestamp - a.row.timestamp)) {
    if (event.S !== did || !row.materialized) continue
    missed.unshift(row.envelope)
    if (await isSignedWithAny(refused, [String(event.opk)])) break
  }
  for (const envelope of missed) {
    const transport = parseTransport(envelope)
    if (transport) wsAdapter.sendTransportEnvelopeNoAck(transport)
  }
}
