import {
  buildChatMetadataEnvelope,
  buildClassDeclarationEnvelope,
} from '@/protocol/events/builders'
import { parseTransport } from '@/protocol/events/envelope'
import { ProtocolV3Adapter } from '@/protocol/events/protocol-adapter'
import { isSignedWithAny } from '@/protocol/crypto/signatures'
import type {
  ClassFields,
  EncryptionMode,
  ProtocolEvent,
  TransportEnvelope,
} from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import { materializeBacklog } from '../receive/backlog'
import { storedEventOf } from '../membership/membership-storage'
import { didOrAvatarId } from '../own-identities'
import { queueEnvelope } from './queue-envelope'
import { buildOwnEnvelope } from './sealing'

export interface ChatDescription {
  name?: string
  avatar?: string
  pictureFile?: string
}

/** Changes a chat's name or picture. Throws unless we are the chat's creator. */
export async function updateChatMetadata(
  context: ChatContext,
  chatId: string,
  { name, avatar, pictureFile }: ChatDescription,
): Promise<void> {
  const sender = await context.identities.findSpeaker(chatId)
  if (!sender) throw new Error('No identity to describe the chat with')
  const did = didOrAvatarId(sender)
  const creatorDid = await context.membership.getGenesisCreatorDid(chatId)
  if (creatorDid && creatorDid !== did)
    throw new Error(`Имя и картинку чата ${chatId.slice(-12)} меняет только его создатель`)

  const change = {
    ...(name && { name }),
    ...(avatar !== undefined && { avatar }),
    ...(pictureFile !== undefined && { pictureFile }),
  }
  const event = buildChatMetadataEnvelope(did, change)
  // The later change wins, and the last one may come from a device whose clock is ahead of ours.
  const { nameClock, avatarClock, pictureFileClock } = (await context.db.chats.get(chatId)) ?? {}
  const earlier = [nameClock, avatarClock, pictureFileClock].map((clock) => (clock?.ts ?? 0) + 1)
  event.cat = Math.max(Number(event.cat), ...earlier)
  const { transport } = await buildOwnEnvelope(context, event, chatId)
  // Once the event is logged, the change reaches the members through sync at the latest.
  try {
    if (Object.keys(change).length) await context.db.chats.update(chatId, change)
    await applyInOrder(context, transport)
  } catch (error) {
    console.error('[ChatService] Failed to send CM envelope (kept locally):', error)
  }
}

/**
 * Applies our logged event together with the chat's pending backlog, then queues it for sending.
 */
async function applyInOrder(context: ChatContext, transport: TransportEnvelope): Promise<void> {
  await materializeBacklog(context, transport.c, { whenBusy: 'rerun' })
  queueEnvelope(context, transport)
}

/**
 * Declares the class fields that a legacy chat's genesis lacks, with proofs of the creator's
 * earlier hot keys.
 */
export async function sendClassDeclaration(
  context: ChatContext,
  chatId: string,
  fields: ClassFields,
  olderHotKeys: readonly string[],
): Promise<void> {
  const { hotKeys, coldKeys } = context.keys
  const { id, did } = (await context.identities.findSpeaker(chatId)) ?? {}
  if (!id || !did) throw new Error('Объявление класса: у аватара нет DID')
  const hotPublicKey = await hotKeys.publicKey(id)
  if (!hotPublicKey) throw new Error('Объявление класса: нет hot-ключа, с которым связать DID')

  const declaration = buildClassDeclarationEnvelope(did, {
    chatId,
    hotPublicKey,
    fields,
    didProof: await coldKeys.proveOwnership(id, did, hotPublicKey),
    keyProofs: olderHotKeys.length
      ? await coldKeys.proveHotKeys(id, did, [...olderHotKeys])
      : undefined,
  })
  const { transport } = await buildOwnEnvelope(context, declaration, chatId)
  await applyInOrder(context, transport)
}

/**
 * Returns the encryption mode of the messages that `did` has signed in a chat: "mixed" if they
 * differ, undefined if there are none.
 */
export async function observedEncryption(
  context: ChatContext,
  chatId: string,
  did: string,
  hotPublicKeys: readonly string[],
): Promise<EncryptionMode | 'mixed' | undefined> {
  let seen: EncryptionMode | undefined
  for await (const page of context.db.eventPages(chatId, 'messages'))
    for (const { envelopeType, envelope } of page) {
      if (envelopeType !== 'M') continue
      const event = await storedEventOf(chatId, envelope, context.keys.chatKeys)
      if (event?.S !== did) continue
      const mode = modeOf(event, envelope)
      if (!mode || mode === seen || !(await isSignedWithAny(event, hotPublicKeys))) continue
      if (seen) return 'mixed'
      seen = mode
    }
  return seen
}

function modeOf(event: ProtocolEvent, envelope: string): EncryptionMode | undefined {
  const transport = parseTransport(envelope)
  return (
    (transport && ProtocolV3Adapter.envelopeToMessage(event, null, transport)?.encryptionLevel) ??
    undefined
  )
}
