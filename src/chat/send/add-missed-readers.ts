import { perOwner } from '@/base/per-owner'
import { RecentMap } from '@/base/recent-map'
import { SharedRuns } from '@/base/shared-runs'
import { steadyNow } from '@/base/steady-now'
import { computeBlindKid } from '@/protocol/crypto/boxes'
import { parseTransport, readWrappedKeys, relayTimeOf } from '@/protocol/events/envelope'
import type { TransportEnvelope } from '@/protocol/types'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'
import { isWrittenHere } from '../receive/event-log'
import { storedEventOf } from '../membership/membership-storage'
import { queueEnvelope } from './queue-envelope'
import { enhancedRecipients } from './recipients'
import { sealEvent } from './sealing'
import { openOwn, replaceInLog, unsealed } from './sign-again'

// In an end-to-end encrypted group, a message is encrypted for the members that the author's device knows. If the
// device learns only after sending that somebody had already joined, it encrypts the message again for all members
// and sends this copy under the same id. A member who could not decrypt the first copy replaces it with the second
// (`receive/take-readable-copy.ts`).

/**
 * How long after an event was sent we may learn that somebody had joined before. After a reconnect, such news
 * takes seconds, and on a device that was set up from an account file, it can take minutes. With a false date, a newcomer
 * could otherwise read what was written long before they joined.
 */
const LATE_NEWS_MS = 300_000
const MAX_EVENTS = 200

/** The events that were sent last, by id. */
const sentLately = perOwner<ChatContext, RecentMap<string, { chatId: string; at: number }>>(
  () => new RecentMap(MAX_EVENTS),
)

/** Call when one of our events goes out to the relay. */
export function noteSent(context: ChatContext, chatId: string, id: string): void {
  if (context.chatEncryptionMode.get(chatId) === 'enhanced')
    sentLately(context).set(id, { chatId, at: steadyNow() })
}

const checks = perOwner<ChatContext, SharedRuns<void>>(
  (context) => new SharedRuns((chatId) => addToSentEvents(context, chatId)),
)

/** Lets members read what was sent before this device knew of them. Call it whenever the members change. */
export const reachMissedMembers = (context: ChatContext, chatId: string): Promise<void> =>
  checks(context).run(chatId)

async function addToSentEvents(context: ChatContext, chatId: string): Promise<void> {
  const since = steadyNow() - LATE_NEWS_MS
  const sent = [...sentLately(context)].filter(([, each]) => each.chatId === chatId)
  const ids = sent.flatMap(([id, { at }]) => (at > since ? id : []))
  for (const row of ids.length ? await context.db.rawEvents.bulkGet(ids) : []) {
    const copy = row && (await addMissedReaders(context, row))
    if (copy) sendInPlaceOfFirst(context, copy)
  }
}

/** Sends another copy of an event of ours. The first one would stand in for it as long as it is queued or unconfirmed. */
function sendInPlaceOfFirst(context: ChatContext, copy: TransportEnvelope): void {
  const { wsAdapter } = context
  // If the line was lost before the relay confirmed the first copy, that waits to be sent once more.
  if (wsAdapter.withdrawEnvelope(copy.id)) queueEnvelope(context, copy)
  else wsAdapter.sendTransportEnvelopeNoAck(copy)
}

/** Event types that are sent again: messages, edits, announced files, and added and removed reactions. */
const FOR_ALL_MEMBERS: ReadonlySet<string> = new Set(['M', 'E', 'FA', 'RC', 'RX'])

/**
 * Encrypts one of our logged events again if members cannot read it who had joined before it was written. Who has
 * joined since gets no key for it. Returns the new envelope, which is still to be sent.
 */
export async function addMissedReaders(
  context: ChatContext,
  row: RawEventRow,
): Promise<TransportEnvelope | undefined> {
  const { db, identities, keys, state } = context
  const { id, chatId, envelopeType: type } = row
  if (!isWrittenHere(row) || !FOR_ALL_MEMBERS.has(type)) return undefined
  // In a direct chat, messages wait for the other person, and files are announced again.
  const chat = await db.chats.get(chatId)
  if (chat?.encryptionMode !== 'enhanced' || chat.type === 'direct') return undefined
  const message = await db.messagesView.get(row.targetMessageId ?? id)
  if (message?.isDeleted) return undefined

  const metadata = await storedEventOf(chatId, row.envelope, keys.chatKeys)
  const sender = metadata && (await identities.findSigner(metadata.S))
  if (!sender) return undefined
  const readers = new Set(readWrappedKeys(metadata).map(({ d }) => d))
  const members = await enhancedRecipients(context, chatId, sender, type)
  const isReader = (did: string) => readers.has(computeBlindKid(did, id))
  if (members.every(isReader)) return undefined
  const roster = await state.membershipCache.ensureLoaded(chatId, db)
  const writtenAt = relayTimeOf(metadata, row.timestamp) / 1000
  const wasSeated = (did: string) => Number(roster.get(did)?.joinedAt) <= writtenAt
  const recipients = members.filter((did) => isReader(did) || wasSeated(did))
  if (recipients.every(isReader)) return undefined

  const transport = parseTransport(row.envelope)
  const event = transport && (await openOwn(context, transport))
  if (!transport || !event?.content) return undefined
  const whole = unsealed({ ...event.metadata, ...event.content })
  const binding = { chatId, id, ts: transport.ts }
  const copy = await sealEvent(context, sender, whole, binding, { recipients })
  await replaceInLog(context, copy)
  return copy
}
