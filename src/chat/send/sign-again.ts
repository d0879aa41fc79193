import { Dexie } from 'dexie'
import { type EpochPair, keysOfEpoch } from '@/keys/epochs/chat-epochs'
import { EnvelopeEncryptionService } from '@/keys/envelopes/envelope-encryption'
import { TrustLevel } from '@/protocol/codes'
import { parseTransport, type SplitEvent } from '@/protocol/events/envelope'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import { announcedHotKey } from '@/protocol/trust/sender-keys'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from '../membership/any-seat-of'
import { decodePlainEnvelope, isEncryptedEnvelope, openSealed } from '../receive/decrypt'
import { isWrittenHere } from '../receive/event-log'
import { sealEvent, sealOwnTransport } from './sealing'

/** Hot key changes have rules of their own, and the members ask for a chat key that they lack. */
const KEY_CHANGES: ReadonlySet<string> = new Set(['K', 'CK'])

/**
 * Signs and sends again what this device wrote in a chat with its previous hot key after another of
 * the user's devices had replaced that key there. The members who knew of the new key have refused it.
 * Returns false if another of the user's keys must arrive first. Call it again then.
 */
export async function signAgain(
  context: ChatContext,
  chatId: string,
  did: string,
): Promise<boolean> {
  const { db, verifier } = context
  const { isComplete, changedAt } = await signKeyChangesAgain(context, chatId, did)
  const seat = await anySeatOf(context, chatId, did)
  if (!seat?.hotKeyAt) return isComplete
  const since = seat.hotKeyAt.getTime() * 1000
  // Anybody who has got hold of the old key could have signed what this device only received.
  const events = await db.rawEvents
    .where('[chatId+timestamp]')
    .between([chatId, since], [chatId, Dexie.maxKey])
    .filter((row) => isWrittenHere(row) && !KEY_CHANGES.has(row.envelopeType))
    .toArray()
  const records = await db.collectionRecords
    .where({ chatId })
    .filter(({ isOwn }) => isOwn === true)
    .toArray()
  for (const { id, envelope } of [...events, ...records]) {
    const transport = parseTransport(envelope)
    if (!transport || transport.ts < since) continue
    const event = await openOwn(context, transport)
    if (event?.metadata.S !== did) continue
    // Before they accepted a change that was signed again, the members refused what followed it.
    const { level } = await verifier.verify(event.metadata, transport)
    if (level !== TrustLevel.REJECTED && transport.ts < changedAt) continue
    const whole = unsealed({ ...event.metadata, ...event.content })
    // A removed member does not get the chat key that has followed the removal.
    const chatKeys = whole.T === 'R' ? await chatKeysOf(context, transport) : undefined
    const sealed = await sealOwnTransport(context, whole, chatId, id, transport.ts, { chatKeys })
    await replace(context, sealed)
  }
  return isComplete
}

/** Returns the chat keys under which an envelope is encrypted. */
async function chatKeysOf(
  { keys: { chatKeys, envelopes } }: ChatContext,
  { c: chatId, e }: TransportEnvelope,
): Promise<EpochPair | undefined> {
  const meta = await envelopes.epochThatOpens(chatId, e)
  return meta ? keysOfEpoch(await chatKeys.getChatKeyChain(chatId), meta.version) : undefined
}

/**
 * Two devices may change the hot key while apart. The members take the later change only if it is
 * signed with the key of the earlier one. This is incomplete if that key has not reached this device
 * yet. `changedAt` is the time of the first change that was signed again, in µs,
 * or `Infinity`.
 */
async function signKeyChangesAgain(
  context: ChatContext,
  chatId: string,
  did: string,
): Promise<{ isComplete: boolean; changedAt: number }> {
  const { keys, membership } = context
  const changes = (await membership.eventsOf(chatId, did, ['K'])).filter(
    ({ row }) => row.materialized,
  )
  let changedAt = Infinity
  for (const [at, { row, event }] of changes.entries()) {
    const before = changes[at + 1]
    const key = before && announcedHotKey(before.event)
    if (!key || !isWrittenHere(row) || (await envelopeSigner.verify(event, key)).valid) continue
    const sender = await context.identities.findSigner(did)
    const signer = keys.hotKeys.forPublicKey?.(key)
    if (!sender || (await signer?.status(sender.id)) !== 'present')
      return { isComplete: false, changedAt }
    const change = { ...unsealed(event), opk: key }
    const binding = { chatId, id: row.id, ts: row.timestamp }
    await replace(context, await sealEvent(context, sender, change, binding, { signer }))
    changedAt = row.timestamp
  }
  return { isComplete: true, changedAt }
}

async function replace(context: ChatContext, transport: TransportEnvelope): Promise<void> {
  await replaceInLog(context, transport)
  // The first copy may still wait for its acknowledgement, and would stand in for a second one.
  context.wsAdapter.sendTransportEnvelopeNoAck(transport)
}

/** Keeps another envelope of one of our events or records instead of the first. */
export async function replaceInLog(
  { db }: Pick<ChatContext, 'db'>,
  transport: TransportEnvelope,
): Promise<void> {
  // It is in one of the two tables.
  const change = { envelope: JSON.stringify(transport) }
  await db.rawEvents.update(transport.id, change)
  await db.collectionRecords.update(transport.id, change)
}

export async function openOwn(
  context: ChatContext,
  transport: TransportEnvelope,
): Promise<SplitEvent | undefined> {
  if (!(await isEncryptedEnvelope(context, transport)))
    return decodePlainEnvelope(context, transport)
  const { db, identities } = context
  const { chatKeys, hotKeys } = context.keys
  // Without a key to compare with, the content's old signature is accepted.
  const envelopes = new EnvelopeEncryptionService(chatKeys, hotKeys, { keysAt: async () => [] })
  const [opened] = await openSealed(
    { db, identities, keys: { ...context.keys, envelopes } },
    transport.c,
    [transport],
    () => false,
  )
  return opened!.error === undefined && !opened!.contentWaits ? opened : undefined
}

const SEALING_FIELDS = ['sig', 'csg', 'ph', 'cb', 'tb', 'ib', 'k'] as const

/** Returns the event without what sealing has added to it. */
export function unsealed(event: ProtocolEvent): ProtocolEvent {
  const plain = { ...event }
  for (const field of SEALING_FIELDS) delete plain[field]
  return plain
}
