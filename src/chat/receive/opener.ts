import type { AvatarRow } from '@/keys/ports'
import type {
  ContentRecipient,
  DecryptedEnvelope,
  SenderBlockPredicate,
} from '@/keys/envelopes/envelope-encryption'
import { computeBlindKid } from '@/protocol/crypto/boxes'
import { isBlockedContentType, isJoinEnvelope } from '@/protocol/codes'
import { isRecord } from '@/protocol/encoding'
import {
  contentHashHolds,
  decodePayload,
  isEncodedPayload,
  readEvent,
  type SplitEvent,
  wrappedKeysOf,
} from '@/protocol/events/envelope'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import type { ChatRow } from '@/storage/schema'
import type { ChatContext } from '../context'
import { acceptOpenChannelEnvelope } from '../membership/channels'
import { getChatEncryptionMode } from '../send/mode'

type Identity = Pick<AvatarRow, 'id' | 'did'>

/** The own identity that takes part in a chat, else the one on screen. */
export async function identityIn(
  { db, avatarDidCache, currentAvatarId }: ChatContext,
  chat: ChatRow | undefined,
): Promise<Identity | undefined> {
  const id = chat?.participantAvatarId || currentAvatarId
  if (!id) return undefined
  const did = avatarDidCache.get(id) || (await db.avatars.get(id))?.did
  if (!did) return undefined
  avatarDidCache.set(id, did)
  return { id, did }
}

const readers = new WeakMap<ChatContext, Map<string, Identity>>()

/** The identity that reads a chat. It is looked up anew once something is not for it. */
async function readerIn(context: ChatContext, chatId: string): Promise<Identity | undefined> {
  const known = readers.get(context) ?? new Map<string, Identity>()
  readers.set(context, known)
  const chat = known.has(chatId) ? undefined : await context.db.chats.get(chatId)
  const reader = known.get(chatId) ?? (await identityIn(context, chat))
  if (reader && chat?.participantAvatarId) known.set(chatId, reader)
  return reader
}

/** Whether an envelope must be decrypted. Where the chat does not tell, the envelope does. */
export async function isSealed(
  context: ChatContext,
  { c, e }: Pick<TransportEnvelope, 'c' | 'e'>,
): Promise<boolean> {
  const mode = await getChatEncryptionMode(context, c)
  return mode ? mode !== 'none' : !isEncodedPayload(e)
}

// ── Encrypted chats ──

export type SealedEnvelope = DecryptedEnvelope & {
  /** The content is for an own key that is missing or locked now: it can be opened later. */
  contentWaits?: true
}

/**
 * Opens envelopes of one chat, in their order. The identity that takes part in the chat opens their
 * content; what is not meant for it, another own identity does.
 */
export async function openSealed(
  context: ChatContext,
  chatId: string,
  transports: readonly TransportEnvelope[],
  isBlocked: SenderBlockPredicate = (event) => isFromBlocked(context, event),
): Promise<SealedEnvelope[]> {
  const unread = new Set<string>()
  const open = (batch: readonly TransportEnvelope[], reader?: Identity) =>
    context.keys.envelopes.decryptBatch(
      batch,
      chatId,
      reader && recipientOf(context, reader, unread),
      isBlocked,
    )

  const reader = await readerIn(context, chatId)
  const opened = await open(transports, reader)
  const hasClosed = opened.some(isClosed)
  if (hasClosed) readers.get(context)?.delete(chatId)
  const others = hasClosed ? await otherIdentities(context, reader) : []
  for (const other of others) {
    const places = [...opened.keys()].filter((at) => isFor(other, transports[at]!, opened[at]!))
    if (!places.length) continue
    const again = await open(
      places.map((at) => transports[at]!),
      other,
    )
    for (const [index, at] of places.entries()) opened[at] = again[index]!
  }

  const hasReader = Boolean(reader ?? others.length)
  return opened.map((each, at) => {
    const transport = transports[at]!
    if (each.error === undefined && isStripped(each.metadata, transport)) return stripped(each)
    const waits = isClosed(each) && (!hasReader || unread.has(transport.id))
    return waits ? { ...each, contentWaits: true } : each
  })
}

/** Notes in `unread` what the identity could read if its key were here and open. */
const recipientOf = (
  { keys }: ChatContext,
  { id, did }: Identity,
  unread: Set<string>,
): ContentRecipient => ({
  did,
  async open(requests) {
    const { hotKeys } = keys
    const texts = await hotKeys.openContent(id, did, requests).catch(() => undefined)
    const isFinal = texts && (!texts.includes(null) || (await hotKeys.status(id)) === 'present')
    if (isFinal) return texts
    for (const { messageId } of requests) unread.add(messageId)
    return requests.map(() => null)
  },
})

async function otherIdentities(context: ChatContext, reader?: Identity): Promise<Identity[]> {
  const own = await context.db.avatars.toArray()
  return own.filter(({ id, did }) => did && id !== reader?.id)
}

/** Whether the content was wrapped for readers, and none of them was found here. */
const isClosed = (opened: DecryptedEnvelope): boolean =>
  opened.error === undefined && opened.contentBlind && wrappedKeysOf(opened.metadata).length > 0

function isFor({ did }: Identity, { id }: TransportEnvelope, opened: DecryptedEnvelope): boolean {
  if (!isClosed(opened)) return false
  const blindId = computeBlindKid(did, id)
  return wrappedKeysOf(opened.metadata).some(({ d }) => d === blindId)
}

/** The own identity cannot be blocked, whatever another device wrote. */
function isFromBlocked(
  { blockedPeople, ownDidForBlocks }: ChatContext,
  { T: type, S: sender }: ProtocolEvent,
): boolean {
  return isBlockedContentType(type) && sender !== ownDidForBlocks && blockedPeople.has(sender)
}

const stripped = ({ metadata }: Pick<SplitEvent, 'metadata'>): SealedEnvelope => ({
  metadata,
  content: null,
  contentBlind: false,
  error: 'Content was taken off on the way',
})

// ── Chats without encryption ──

/** Reads an envelope that is packed open. Nothing when the chat does not take its event. */
export async function openPacked(
  context: ChatContext,
  transport: TransportEnvelope,
): Promise<SplitEvent | undefined> {
  const { c, e, p } = transport
  const metadata = readEvent(decodePayload(e))
  if (!metadata) throw new Error('Metadata parse failed')
  if (isStripped(metadata, transport)) throw new Error('Content was taken off on the way')

  const payload = p ? decodePayload(p) : null
  const content = isRecord(payload) ? payload : null
  if (p && !content) throw new Error('Content parse failed')
  if (!(await acceptOpenChannelEnvelope(context, c, metadata, content, p))) return undefined
  // A relay could write another picture or language into somebody's join.
  return { metadata, content: contentHashHolds(metadata, content, p) ? content : null }
}

/** Whether an event that was signed with content comes without any. A join also counts alone. */
const isStripped = (event: ProtocolEvent, { p }: TransportEnvelope): boolean =>
  !p && !isJoinEnvelope(event) && (event.ph !== undefined || event.csg !== undefined)
