/*
 * Founds a chat in a fixed order: settle its modes, sign a genesis, derive the chat id from it,
 * seal the genesis and the creator's join, store everything, then publish and apply both events.
 * The chat id and one key pair run through all these steps, so none can move ahead of the step
 * that produces its input. Checks, proofs and sealing come before the storing transaction, so a
 * failure there leaves no chat row. Later failures do not undo that transaction. Offline, an
 * unknown chat can instead get a bare placeholder row.
 */
import { omitNullish } from '@/base/values'
import type { EpochPair } from '@/keys/epochs/chat-epochs'
import type { AvatarRow } from '@/keys/rows'
import { buildJoinEnvelope } from '@/protocol/events/builders'
import { opaqueId } from '@/protocol/encoding'
import { encodePayload, type PackedEvent, splitEnvelope } from '@/protocol/events/envelope'
import { featureFlagsFrom, genesisBuilder } from '@/protocol/events/genesis'
import { ProtocolV3Adapter } from '@/protocol/events/protocol-adapter'
import { fixedInviteMode } from '@/protocol/trust/rules'
import { microsToDate, nowMicroseconds } from '@/protocol/time'
import type {
  ChatType,
  EncryptionMode,
  InviteMode,
  MessageView,
  ProtocolEvent,
  TransportEnvelope,
} from '@/protocol/types'
import { newChatRow } from '@/storage/new-chat-row'
import type { ChatRow, RawEventRow } from '@/storage/schema'
import { clockOffsets, orderKeyNow } from '@/storage/messages/relay-clock'
import type { ChatContext, LoggedOwnEvent } from '../chat-context'
import { ACCEPTED } from '../membership/membership-context'
import { announceChatMembership } from '../devices/chat-list-sync'
import { applyOwnMembershipEvent } from '../membership/join-validation'
import { toRawEventRow } from '../receive/event-log'
import { applyOwnLogged } from './publish'
import { sealEvent } from './sealing'

export interface ChatCreation {
  chatName: string
  chatType: ChatType
  chatAvatar?: string
  poolSlug?: string
  /**
   * Ignored for a direct chat, which is made "enhanced" whatever is asked.
   */
  encryptionMode: EncryptionMode
  creatorAvatarId: string
  chatSlug?: string
  /** The DID of the other member of a direct chat. */
  targetDid?: string
  /**
   * Needed only where the encryption mode does not fix the invite mode; a fixed one overrides this
   * value.
   */
  inviteMode?: InviteMode
  isSystem?: boolean
  features?: { readReceipts?: boolean; reactions?: boolean }
}

export interface CreatedChat {
  chatId: string
  chat: ChatRow
  genesis: ProtocolEvent
}

/** Creates a chat: stores and publishes its genesis and the creator's join event. */
export async function createChatWithGenesis(
  context: ChatContext,
  creation: ChatCreation,
): Promise<CreatedChat> {
  const { db, state, wsAdapter } = context
  const encryptionMode = creation.chatType === 'direct' ? 'enhanced' : creation.encryptionMode
  // Uses the corrected encryption mode, not the requested one. A direct chat asked for as "basic"
  // and "open" first becomes "enhanced", which fixes the invite mode to "closed".
  const inviteMode = fixedInviteMode(encryptionMode) ?? creation.inviteMode
  if (!inviteMode)
    throw new Error('inviteMode is required for basic chats: the class does not imply it')
  const creator = await loadCreator(context, creation.creatorAvatarId)

  // The settled modes follow the spread so that they replace the requested ones. The callback
  // signs with the hot key of the same avatar whose public key is in creator.signs.
  const { genesis, chatId, cryptoSuffix } = await genesisBuilder.create(
    { ...creation, ...creator.signs, encryptionMode, inviteMode },
    (unsigned) => context.keys.hotKeys.signMetadata(creator.avatar.id, unsigned),
  )
  console.log(`[ChatService] Created genesis for chat: ${chatId} (suffix: ${cryptoSuffix})`)
  // The offset field is left out if no offset is known. It has to be added before sealing, because
  // the join is also logged and applied in this form.
  const offset = omitNullish({ o: clockOffsets.offsetFor(nowMicroseconds(), chatId) })
  const join = { ...(await buildCreatorJoin(context, creator, chatId)), ...offset }
  // One pair encrypts both events and is later stored with the chat, so it must exist before
  // sealing.
  const chatKeys =
    encryptionMode === 'none' ? undefined : await context.keys.chatKeys.prepareFirstEpoch(chatId)
  const founding = await sealGenesis(context, genesis, chatId, chatKeys)
  const joining = await sealCreatorJoin(context, creator.avatar, join, chatId, chatKeys)
  const events = [founding.rawEvent, joining.rawEvent]
  // Storing comes before subscribing and publishing, so the row, keys and log are in place when
  // the chat goes live.
  await storeChat(context, creator.avatar, { chatId, genesis, chatKeys, events }, creation)

  wsAdapter.subscribe(chatId)
  // The genesis needs only a timeline line, so it is accepted without a membership check. It goes
  // before the join.
  await applyOwnLogged(context, founding, async ({ transport }) => {
    await context.db.saveMessage(toTimelineMessage(genesis, transport))
    return ACCEPTED
  })
  await seatCreator(context, creator.avatar, join, joining)

  const chat = await db.chats.get(chatId)
  if (!chat) throw new Error(`Chat not found after creation: ${chatId}`)
  announceNewChat(context, chatId)
  await state.readCursors.markJoinRead(chatId)
  return { chatId, chat, genesis }
}

interface Creator {
  avatar: AvatarRow
  signs: { creatorDid: string; hotPublicKey: string }
}

/**
 * Throws unless the avatar exists, its hot key has the status "present" and its public key is
 * available. The signs part is spread into the genesis.
 */
async function loadCreator({ db, keys }: ChatContext, avatarId: string): Promise<Creator> {
  const avatar = await db.avatars.get(avatarId)
  if (!avatar) throw new Error(`Avatar not found: ${avatarId}`)
  if ((await keys.hotKeys.status(avatarId)) !== 'present')
    throw new Error(`Hot key not found for avatar: ${avatarId}`)
  const hotPublicKey = await keys.hotKeys.publicKey(avatarId)
  if (!hotPublicKey)
    throw new Error(
      `Невозможно создать чат: у аватара ${avatarId} нет публичного hot-ключа для доказательства владения DID`,
    )
  return { avatar, signs: { creatorDid: avatar.did, hotPublicKey } }
}

/**
 * The creator joins with the same kind of evidence as an invited member: a proof that ties the DID
 * to the hot key, and an invite token signed by the creator for the creator's own DID. The token
 * names the chat, so the genesis must come first.
 */
async function buildCreatorJoin(
  { keys, ports }: ChatContext,
  { avatar, signs: { creatorDid, hotPublicKey } }: Creator,
  chatId: string,
): Promise<ProtocolEvent> {
  // The three are independent and run together; if one rejects, creation stops before anything is
  // stored. Without a mailbox port the key is undefined and its field is omitted.
  const [didProof, inviteToken, mailboxPublicKey] = await Promise.all([
    keys.coldKeys.proveOwnership(avatar.id, creatorDid, hotPublicKey),
    keys.hotKeys.signInviteToken(avatar.id, chatId, creatorDid),
    ports.mailbox?.mailboxKey(avatar),
  ])
  // The mailbox key lets someone who has no chat key ask the creator for one.
  const details = { didProof, inviteToken, ...(mailboxPublicKey && { mailboxPublicKey }) }
  return {
    ...buildJoinEnvelope(creatorDid, hotPublicKey, avatar.name, details),
    ...(avatar.image && { img: avatar.image }),
    ...(avatar.language && { lg: avatar.language }),
  }
}

interface NewChat {
  chatId: string
  genesis: ProtocolEvent
  /** Undefined for an unencrypted chat. */
  chatKeys: EpochPair | undefined
  events: readonly RawEventRow[]
}

/**
 * Stores the chat's row, keys and first events in one transaction. If the page closes afterwards,
 * the next start applies the events from the log.
 */
async function storeChat(
  { db, keys }: Pick<ChatContext, 'db' | 'keys'>,
  founder: AvatarRow,
  { chatId, genesis: { em, im, ft, td }, chatKeys, events }: NewChat,
  { chatName: name, chatType: type, chatAvatar: avatar, isSystem }: ChatCreation,
): Promise<void> {
  // Class facts are read back from the genesis, not from the request, so the row agrees with what
  // was signed. For example, a genesis with only readReceipts off yields promises with
  // readReceipts false and reactions true.
  const facts = {
    type,
    // The casts are safe: we built the genesis from these values.
    encryptionMode: em as EncryptionMode,
    inviteMode: im as InviteMode,
    promises: featureFlagsFrom(ft),
    lastActivity: microsToDate(orderKeyNow(chatId)),
    ...omitNullish({ avatar, targetDid: td as string | undefined }),
    ...(isSystem && { isSystem }),
  }
  const tables = [db.chats, db.rawEvents, db.chunkCache]
  // The update changes nothing if the row is missing, so the row must be added earlier in the same
  // transaction. The tables above must include all that this function touches.
  const write = () => Promise.all([db.chats.update(chatId, facts), db.saveRawEventsTracked(events)])
  if (!chatKeys)
    return db.transaction('rw', tables, async () => {
      await db.chats.add(emptyChat(chatId, name, founder.id))
      await write()
    })
  // These must be the keys that sealed the events; with another pair the logged genesis and join
  // could not be decrypted.
  const options = { keys: chatKeys, extraWrite: { tables, write } }
  if (em === 'enhanced') await keys.chatKeys.createEnhancedChat(name, founder, chatId, options)
  else await keys.chatKeys.createBasicChat(name, founder, chatId, options)
}

const emptyChat = (id: string, name: string, avatarId: string): ChatRow =>
  newChatRow(id, { name, createdBy: avatarId, participantAvatarId: avatarId })

/**
 * Wraps the genesis in an envelope. It is already signed and is not bound to the chat id, which is
 * derived from it.
 */
async function sealGenesis(
  { keys }: ChatContext,
  genesis: ProtocolEvent,
  chatId: string,
  chatKeys: EpochPair | undefined,
): Promise<LoggedOwnEvent> {
  // An enhanced chat's genesis is also encrypted as "basic", under the chat keys. Without keys the
  // payload is only encoded, and contentPayload stays undefined.
  const { encryptedPayload, contentPayload }: PackedEvent = chatKeys
    ? await keys.envelopes.encryptEnvelope(genesis, chatId, 'basic', { chatKeys })
    : { encryptedPayload: encodePayload(genesis) }
  // Converts the signed creation time from milliseconds to microseconds: 1700000000000 becomes
  // 1700000000000000.
  const ts = Number(genesis.cat) * 1000
  const transport = ProtocolV3Adapter.createTransport(opaqueId(), chatId, encryptedPayload, {
    ts,
    contentPayload,
  })
  return { transport, rawEvent: toRawEventRow(transport, genesis) }
}

async function sealCreatorJoin(
  context: ChatContext,
  creator: AvatarRow,
  join: ProtocolEvent,
  chatId: string,
  chatKeys: EpochPair | undefined,
): Promise<LoggedOwnEvent> {
  // Unlike the genesis, the join is bound to the chat, envelope id and time, so these are chosen
  // before sealing.
  const binding = { chatId, id: opaqueId(), ts: nowMicroseconds() }
  // Never per-recipient encryption: members who join later must be able to read this event.
  const mode = chatKeys ? 'basic' : 'none'
  // The keys are passed in because storeChat has not stored them yet.
  const transport = await sealEvent(context, creator, join, binding, { mode, chatKeys })
  return { transport, rawEvent: toRawEventRow(transport, join) }
}

/** Converts the genesis or the creator's join event to a timeline message. */
function toTimelineMessage(event: ProtocolEvent, transport: TransportEnvelope): MessageView {
  const { metadata, content } = splitEnvelope(event)
  return ProtocolV3Adapter.envelopeToMessage(metadata, content, transport)!
}

/**
 * Has three outcomes. An accepted join is saved to the timeline; a retryable one is saved too and
 * only logs a warning, so creation goes on; a final rejection is not saved and throws, which fails
 * createChatWithGenesis.
 */
async function seatCreator(
  context: ChatContext,
  creator: AvatarRow,
  join: ProtocolEvent,
  own: LoggedOwnEvent,
): Promise<void> {
  const { chatId } = own.rawEvent
  try {
    // The line gets the local avatar id as its sender, since the join itself names the creator by
    // DID.
    const line = { ...toTimelineMessage(join, own.transport), senderAvatarId: creator.id }
    const { accepted, retryable, reason } = await applyOwnLogged(context, own, async () => {
      const verdict = await applyOwnMembershipEvent(context, line)
      if (verdict.accepted || verdict.retryable) await context.db.saveMessage(line)
      return verdict
    })
    if (!accepted && !retryable)
      throw new Error(`Собственный J создателя отвергнут движком членства: ${reason}`)
    if (!accepted)
      console.warn(`[ChatService] J создателя отложен (${reason}) — место откроет добивка`)
    console.log(`[ChatService] Creator J-event sent for ${creator.name} in chat ${chatId}`)
  } catch (error) {
    console.error('[ChatService] Creator J-event failed — чат остался бы без создателя:', error)
    throw error
  }
}

/**
 * Announces a new chat to the account's other devices and invites its keepers, in the background.
 */
function announceNewChat(context: ChatContext, chatId: string): void {
  const { account, keepers } = context.ports
  account?.scheduleVaultUpdate()
  void attempt(`[ChatService] Чат ${chatId} не объявлен своим устройствам:`, () =>
    announceChatMembership(context, chatId),
  )
  // Keepers are an optional port. The call is wrapped in a function so that attempt also catches
  // an error thrown before a promise exists.
  if (keepers)
    void attempt('[ChatService] auto-invite buddy failed:', () => keepers.inviteIntoNewChat(chatId))
}

/** Runs optional work and only logs a failure, so that it cannot fail the chat's creation. */
async function attempt(warning: string, work: () => Promise<void>): Promise<void> {
  try {
    // The await is needed: returning the promise instead would let a rejection escape the catch.
    await work()
  } catch (error) {
    console.warn(warning, error)
  }
}

/**
 * Creates a placeholder row for an unknown chat while offline. Online it throws, because joining
 * requires an invite.
 */
export async function ensureChatExists(context: ChatContext, chatId: string): Promise<void> {
  const { db, wsAdapter, identities } = context
  if (await db.chats.get(chatId)) return
  if (wsAdapter.isConnected())
    throw new Error(`Cannot join chat ${chatId}: You need an invite link to join this chat.`)
  // Without a current identity the avatar id is an empty string.
  await db.chats.add(emptyChat(chatId, 'Offline Chat', identities.current()?.id ?? ''))
}
