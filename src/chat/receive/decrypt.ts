import { perOwner } from '@/base/per-owner'
import type { AvatarRow } from '@/keys/rows'
import type { OpenedEnvelope } from '@/keys/envelopes/envelope-batch'
import type {
  ContentRecipient,
  DecryptedEnvelope,
  SenderBlockPredicate,
} from '@/keys/envelopes/envelope-encryption'
import { seatHotKeyPending } from '@/keys/identity/hot-key-lifecycle'
import { computeBlindKid } from '@/protocol/crypto/boxes'
import { isBlockedContentType, isJoinEnvelope } from '@/protocol/codes'
import { isRecord } from '@/protocol/encoding'
import {
  contentHashMatches,
  decodePayload,
  isEncodedPayload,
  readEvent,
  relayTimeOf,
  type SplitEvent,
  readWrappedKeys,
} from '@/protocol/events/envelope'
import {
  isOverlongId,
  namesOverlongId,
  isReservedForOther,
  PUBLIC_ID_SECRET,
} from '@/protocol/events/event-id'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { orderKeyNow } from '@/storage/messages/relay-clock'
import type { ChatContext } from '../chat-context'
import { acceptOpenChannelEnvelope } from '../membership/channels'
import { getChatEncryptionMode } from '../send/encryption-mode'

type Identity = Pick<AvatarRow, 'id' | 'did'>

const readersOf = perOwner<object, Map<string, Identity>>(() => new Map())

/**
 * Returns the identity that decrypts a chat's content. Cached until it fails to decrypt something.
 */
async function getReader(
  context: Pick<ChatContext, 'db' | 'identities'>,
  chatId: string,
): Promise<Identity | undefined> {
  const known = readersOf(context)
  const chat = known.has(chatId) ? undefined : await context.db.chats.get(chatId)
  const reader = known.get(chatId) ?? (await context.identities.participantOf(chat))
  if (reader && chat?.participantAvatarId) known.set(chatId, reader)
  return reader
}

/**
 * Whether an envelope must be decrypted. If the chat's mode is unknown, the payload format decides.
 */
export async function isEncryptedEnvelope(
  context: ChatContext,
  { c, e }: Pick<TransportEnvelope, 'c' | 'e'>,
): Promise<boolean> {
  const mode = await getChatEncryptionMode(context, c)
  return mode ? mode !== 'none' : !isEncodedPayload(e)
}

// ── Encrypted chats ──

export type DecryptionResult = DecryptedEnvelope & {
  /**
   * Set if our key for the content is missing or locked, so that decryption can be retried later.
   */
  contentWaits?: true
}

/**
 * Decrypts envelopes of one chat, preserving their order. Content is decrypted as the chat's
 * participating identity, or as another local identity if it is addressed to that one.
 */
export async function openSealed(
  context: Pick<ChatContext, 'db' | 'identities' | 'keys'>,
  chatId: string,
  transports: readonly TransportEnvelope[],
  isBlocked: SenderBlockPredicate = (event) => isFromBlocked(context, event),
): Promise<DecryptionResult[]> {
  const unread = new Set<string>()
  const open = (batch: readonly TransportEnvelope[], reader?: Identity) =>
    context.keys.envelopes.decryptBatch(
      batch,
      chatId,
      reader && recipientOf(context, reader, chatId, unread),
      isBlocked,
    )

  const reader = await getReader(context, chatId)
  const opened = await open(transports, reader)
  const hasClosed = opened.some(isUndecrypted)
  if (hasClosed) readersOf(context).delete(chatId)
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

  const readers = reader ? [reader, ...others] : others
  const idSecrets = [...(await context.keys.chatKeys.getEventIdSecrets(chatId)).values()]
  return opened.map((each, at) => {
    const transport = transports[at]!
    const error = each.error === undefined && findTampering(each.metadata, transport, idSecrets)
    if (error) return { metadata: each.metadata, content: null, contentBlind: false, error }
    const waits =
      isUndecrypted(each) &&
      (!readers.length ||
        unread.has(transport.id) ||
        (isRecent(each.metadata, transport) && readers.some((own) => isFor(own, transport, each))))
    return waits ? { ...each, contentWaits: true } : each
  })
}

/**
 * How long news of a changed hot key may take. Until then, content for us that none of our keys
 * decrypts may be encrypted for a key that another of our devices has just made.
 */
const KEY_NEWS_US = 600_000_000

const isRecent = (metadata: ProtocolEvent, { c, ts }: TransportEnvelope): boolean =>
  Math.abs(orderKeyNow(c) - relayTimeOf(metadata, ts)) < KEY_NEWS_US

/**
 * Wraps an identity as a content recipient. Messages that fail because its key is missing or locked
 * are added to `unread`.
 */
const recipientOf = (
  { db, keys }: Pick<ChatContext, 'db' | 'keys'>,
  { id, did }: Identity,
  chatId: string,
  unread: Set<string>,
): ContentRecipient => ({
  did,
  async open(requests) {
    const { hotKeys } = keys
    const texts = await hotKeys.openContent(id, did, requests).catch(() => undefined)
    // Another device may have changed the hot key in this chat, and the new one may still be to come.
    const holdsKeys = async () =>
      (await hotKeys.status(id)) === 'present' && !(await seatHotKeyPending(db, id, did, chatId))
    if (texts && (!texts.includes(null) || (await holdsKeys()))) return texts
    for (const { messageId } of requests) unread.add(messageId)
    return requests.map(() => null)
  },
})

async function otherIdentities(
  context: Pick<ChatContext, 'db'>,
  reader?: Identity,
): Promise<Identity[]> {
  const own = await context.db.avatars.toArray()
  return own.filter(({ id, did }) => did && id !== reader?.id)
}

/** Whether the content is encrypted for specific recipients and we could not decrypt it. */
const isUndecrypted = (opened: DecryptedEnvelope): opened is OpenedEnvelope =>
  opened.error === undefined && opened.contentBlind && readWrappedKeys(opened.metadata).length > 0

function isFor({ did }: Identity, { id }: TransportEnvelope, opened: DecryptedEnvelope): boolean {
  if (!isUndecrypted(opened)) return false
  const blindId = computeBlindKid(did, id)
  return readWrappedKeys(opened.metadata).some(({ d }) => d === blindId)
}

/**
 * Whether an event is content from a blocked sender. Our own DID never counts as blocked, even if
 * another device listed it.
 */
function isFromBlocked(
  { db, identities }: Pick<ChatContext, 'db' | 'identities'>,
  { T: type, S: sender }: ProtocolEvent,
): boolean {
  return (
    isBlockedContentType(type) &&
    db.blockedPeople.has(sender) &&
    sender !== identities.current()?.did
  )
}

// ── Unencrypted chats ──

/** Decodes an unencrypted envelope. Returns undefined if the channel's rules reject its event. */
export async function decodePlainEnvelope(
  context: Pick<ChatContext, 'membership' | 'permissions' | 'verifier'>,
  transport: TransportEnvelope,
): Promise<SplitEvent | undefined> {
  const { c, e, p } = transport
  const metadata = readEvent(decodePayload(e))
  if (!metadata) throw new Error('Metadata parse failed')
  const tampering = findTampering(metadata, transport, [PUBLIC_ID_SECRET])
  if (tampering) throw new Error(tampering)

  const payload = p ? decodePayload(p) : null
  const content = isRecord(payload) ? payload : null
  if (p && !content) throw new Error('Content parse failed')
  if (!(await acceptOpenChannelEnvelope(context, c, metadata, content, p))) return undefined
  // Discard content that does not match its hash: a relay could swap the picture or language in a
  // join event.
  return { metadata, content: contentHashMatches(metadata, content, p) ? content : null }
}

/** Returns why an envelope must be refused even if its signature holds, or undefined. */
function findTampering(
  event: ProtocolEvent,
  transport: TransportEnvelope,
  idSecrets: readonly string[],
): string | undefined {
  if (isStripped(event, transport)) return 'Content was taken off on the way'
  const { id, c: chatId, ts } = transport
  if (isOverlongId(id) || namesOverlongId(event)) return 'An id is too long'
  return isReservedForOther(id, { chatId, sender: event.S, ts }, idSecrets)
    ? 'The id belongs to another event'
    : undefined
}

/**
 * Whether an event that was signed with content arrived without it. Join events are valid either
 * way.
 */
const isStripped = (event: ProtocolEvent, { p }: TransportEnvelope): boolean =>
  !p && !isJoinEnvelope(event) && (event.ph !== undefined || event.csg !== undefined)
