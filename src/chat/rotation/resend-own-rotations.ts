import { Dexie } from 'dexie'
import { perOwner } from '@/base/per-owner'
import { parseTransport } from '@/protocol/events/envelope'
import type { TransportEnvelope } from '@/protocol/types'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'

// A page can close or lose its relay between storing a chat key rotation and sending it. Sync would
// not deliver the rotation then: members cannot open our announces, which are encrypted under the new
// key. So we send it again once the relay is back. The relay keeps nothing, and others may connect
// after us, so we also repeat it once for each member whose sync frames then show that she is there,
// until a member turns out to use the new key already. `helpOutdatedMember` does not help a member who
// has meanwhile made a newer key herself.

/** A new chat key, and what members need before they accept it: its sender's key and the reason. */
const ROTATION_EVENTS: ReadonlySet<string> = new Set(['K', 'R', 'CK'])

/** Members who have moved on to a newer key never use ours, so the repeats must end without that. */
const MAX_REPEATS = 5

interface UnconfirmedRotation {
  /** The time of the first event to repeat, in µs. */
  since: number
  metaKeyId: string | undefined
  /** The members for whom it has been repeated, once each. */
  repeatedFor: Set<string>
}

/** The rotations that were sent again and may have reached nobody, by chat. */
const unconfirmedOf = perOwner<ChatContext['db'], Map<string, UnconfirmedRotation>>(() => new Map())

/**
 * Sends our chat key rotations and removals again if we have received nothing in their chat since,
 * together with the hot key changes around them. A removal may still be without its new key, if the
 * page closed in between.
 */
export async function resendOwnRotations(
  { db, keys, wsAdapter }: Pick<ChatContext, 'db' | 'keys' | 'wsAdapter'>,
  chatIds: readonly string[],
): Promise<void> {
  for (const chatId of chatIds) {
    const unanswered = await ownEventsSinceReceived(db, chatId)
    if (!unanswered.some(({ envelopeType }) => envelopeType !== 'K')) continue
    const since = Math.min(...unanswered.map(({ timestamp }) => timestamp))
    const metaKeyId = (await keys.chatKeys.getCurrentMetaKey(chatId))?.id
    unconfirmedOf(db).set(chatId, { since, metaKeyId, repeatedFor: new Set() })
    sendInOrder(wsAdapter, unanswered)
  }
}

/** Repeats a rotation that was sent again, if this sync frame's sender may have missed it. */
export async function repeatOwnRotations(
  context: Pick<ChatContext, 'db' | 'identities' | 'keys' | 'permissions' | 'wsAdapter'>,
  { c: chatId, e }: TransportEnvelope,
  sender: string,
): Promise<void> {
  const { db, identities, keys, permissions, wsAdapter } = context
  const unconfirmed = unconfirmedOf(db).get(chatId)
  if (!unconfirmed || unconfirmed.repeatedFor.has(sender)) return
  // Our other devices can have the new key although no other member has it.
  const own = await identities.participantOf(await db.chats.get(chatId))
  if (sender === own?.did || !(await permissions.getActiveIntroduction(chatId, sender))) return

  const { since, metaKeyId, repeatedFor } = unconfirmed
  const usedKey = await keys.envelopes.epochThatOpens(chatId, e)
  // Another frame of the same sender may have been handled meanwhile.
  if (repeatedFor.has(sender)) return
  repeatedFor.add(sender)
  const isConfirmed = usedKey?.id === metaKeyId
  if (isConfirmed || repeatedFor.size === MAX_REPEATS) unconfirmedOf(db).delete(chatId)
  if (isConfirmed) return
  const events = await db.rawEvents
    .where('[chatId+timestamp]')
    .between([chatId, since], [chatId, Dexie.maxKey])
    .filter(({ envelopeType, syncedAt }) => ROTATION_EVENTS.has(envelopeType) && !syncedAt)
    .toArray()
  sendInOrder(wsAdapter, events)
}

/** Sends events in the order in which they were made, because members need the earlier ones first. */
function sendInOrder(
  wsAdapter: Pick<ChatContext['wsAdapter'], 'sendTransportEnvelopeNoAck'>,
  rows: readonly RawEventRow[],
): void {
  for (const { envelope } of rows.toSorted((a, b) => a.timestamp - b.timestamp)) {
    const event = parseTransport(envelope)
    if (event) wsAdapter.sendTransportEnvelopeNoAck(event)
  }
}

/** Returns our rotation events that are newer than everything received in the chat, oldest first. */
async function ownEventsSinceReceived(
  db: ChatContext['db'],
  chatId: string,
): Promise<RawEventRow[]> {
  const newestFirst = await db.rawEvents
    .where('[chatId+streamType+wallClockTime]')
    .between([chatId, 'membership', Dexie.minKey], [chatId, 'membership', Dexie.maxKey])
    .reverse()
    .until(({ syncedAt }) => syncedAt !== undefined)
    .toArray()
  const own = newestFirst.filter((row) => ROTATION_EVENTS.has(row.envelopeType)).reverse()
  const since = own[0]
  if (!since) return []
  const received = await db.rawEvents
    .where('[chatId+timestamp]')
    .between([chatId, since.timestamp], [chatId, Dexie.maxKey])
    .reverse()
    .filter(({ syncedAt }) => syncedAt !== undefined)
    .first()
  return received ? own.filter(({ timestamp }) => timestamp > received.timestamp) : own
}
