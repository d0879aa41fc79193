import { Dexie } from 'dexie'
import { EnvelopeEncryptionService } from '@/keys/envelopes/envelope-encryption'
import { TrustLevel } from '@/protocol/codes'
import { readTransport, type SplitEvent } from '@/protocol/events/envelope'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import { membershipSources } from '../membership/membership-sources'
import { decodePlainEnvelope, isEncryptedEnvelope, openSealed } from '../receive/decrypt'
import { sealOwnTransport } from './sealing'

/** A key change cannot vouch for itself, and the members ask for a chat key that they lack. */
const KEY_CHANGES: ReadonlySet<string> = new Set(['K', 'CK'])

/**
 * Signs and sends again what this device wrote in a chat with its previous hot key after another of
 * the user's devices had replaced that key there. The members who knew of the new key have refused it.
 */
export async function signAgain(context: ChatContext, chatId: string, did: string): Promise<void> {
  const { db, verifier, wsAdapter } = context
  const seat = await membershipSources(db).storage.findIntroductionByDid(chatId, did)
  if (!seat?.hotKeyAt) return
  // Anybody who has got hold of the old key could have signed what this device only received.
  const written = await db.rawEvents
    .where('[chatId+timestamp]')
    .between([chatId, seat.hotKeyAt.getTime() * 1000], [chatId, Dexie.maxKey])
    .filter((row) => (row.isOwn || !row.syncedAt) && !KEY_CHANGES.has(row.envelopeType))
    .toArray()
  for (const { id, envelope } of written) {
    const transport = readTransport(JSON.parse(envelope))
    const event = transport && (await open(context, transport))
    if (event?.metadata.S !== did) continue
    const { level } = await verifier.verify(event.metadata, transport!)
    if (level !== TrustLevel.REJECTED) continue
    const again = await sealOwnTransport(context, unsealed(event), chatId, id, transport!.ts)
    await db.rawEvents.update(id, { envelope: JSON.stringify(again) })
    // The first copy may still wait for its acknowledgement, and would stand in for a second one.
    wsAdapter.sendTransportEnvelopeNoAck(again)
  }
}

async function open(
  context: ChatContext,
  transport: TransportEnvelope,
): Promise<SplitEvent | undefined> {
  if (!(await isEncryptedEnvelope(context, transport)))
    return decodePlainEnvelope(context, transport)
  const { avatarDidCache, blockedPeople, currentAvatarId, db, ownDidForBlocks } = context
  const { chatKeys, hotKeys } = context.keys
  // Without a key to compare with, the content's old signature is accepted.
  const envelopes = new EnvelopeEncryptionService(chatKeys, hotKeys, { keysAt: async () => [] })
  const reader = { avatarDidCache, blockedPeople, currentAvatarId, db, ownDidForBlocks }
  const [opened] = await openSealed(
    { ...reader, keys: { ...context.keys, envelopes } },
    transport.c,
    [transport],
    () => false,
  )
  return opened!.error === undefined && !opened!.contentWaits ? opened : undefined
}

const SEALING_FIELDS = ['sig', 'csg', 'ph', 'cb', 'tb', 'ib', 'k'] as const

/** Returns the whole event without what sealing has added to it. */
function unsealed({ metadata, content }: SplitEvent): ProtocolEvent {
  const event: ProtocolEvent = { ...metadata, ...content }
  for (const field of SEALING_FIELDS) delete event[field]
  return event
}
