import type { ChatService } from '@/chat/chat-service'
import { inGroups } from '@/base/in-groups'
import { toReceivedEventRow } from '@/chat/receive/event-log'
import type { EpochPair } from '@/keys/epochs/chat-epochs'
import type { HotKeyAccess } from '@/keys/identity/key-access'
import type { AvatarRow } from '@/keys/rows'
import { opaqueId } from '@/protocol/encoding'
import {
  buildGenesisEnvelope,
  buildJoinEnvelope,
  buildMessageEnvelope,
} from '@/protocol/events/builders'
import { splitEnvelope } from '@/protocol/events/envelope'
import { eventToMessage } from '@/protocol/events/event-to-message'
import { genesisBuilder } from '@/protocol/events/genesis'
import { ProtocolV3Adapter } from '@/protocol/events/protocol-adapter'
import type { DidOwnershipProof, ProtocolEvent } from '@/protocol/types'
import { MessageSearchIndex } from '@/search/message-index'
import type { ChatDatabase } from '@/storage/database'
import type { RawEventRow } from '@/storage/schema'
import { Author } from '@test/support/chat/chat'

export interface AccountSize {
  chats: number
  /** The number of text messages in all chats together. */
  messages: number
}

const MEMBERS = 5
const YEARS = 2
const DAY_MS = 24 * 3600 * 1000
/** How many messages follow each other on a day on which somebody writes in a chat. */
const MESSAGES_A_DAY = 3
/** The number of messages that are stored together. */
const BATCH = 5000
const WORDS = 'morning rain train ticket letter garden tea river window evening поезд сад'.split(
  ' ',
)

/** A member whose events the generator signs. */
interface Member {
  /** The account's avatar id, or another member's DID, as in the timeline. */
  senderId: string
  did: string
  name: string
  hotPublicKey: string
  proof: DidOwnershipProof
  signer: Pick<HotKeyAccess, 'signMetadata'>
}

interface Chat {
  id: string
  name: string
  keys: EpochPair
  /** The genesis, then a join for each member. */
  membership: RawEventRow[]
}

/**
 * Gives an account the chats and messages of two years. The relay learns nothing of them.
 *
 * Each event is signed and encrypted by its author, so other members accept it. The engine applies
 * the membership events of the first chat. The rows that it stores for them are copied for the other
 * chats, which have the same members, and messages are stored in bulk as already applied.
 */
export async function growAccount(
  service: ChatService,
  owner: AvatarRow,
  { chats, messages }: AccountSize,
): Promise<void> {
  const { db } = service
  const startMs = Date.now() - YEARS * 365 * DAY_MS
  const others = Array.from({ length: MEMBERS - 1 }, async (_, at) =>
    otherMember(await Author.named(`Member ${at + 1}`)),
  )
  const members = [await ownerOf(service, owner), ...(await Promise.all(others))]
  const [first, ...rest] = await Promise.all(
    Array.from({ length: chats }, (_, at) => foundChat(service, members, `Chat ${at}`, startMs)),
  )
  await service.handleSyncedEvents(first!.id, await db.logRawEventsIfAbsent(first!.membership))
  await markIndexed(db, [first!, ...rest])
  await copyChatRows(service, first!, rest)

  const each = Math.ceil(messages / chats)
  const days = Math.ceil(each / MESSAGES_A_DAY)
  const dayMs = Math.floor(((YEARS * 365 - 1) * DAY_MS) / days)
  const timeOf = (nth: number) =>
    startMs + Math.floor(nth / MESSAGES_A_DAY) * dayMs + ((nth % MESSAGES_A_DAY) + 1) * 60_000
  const times = Array.from({ length: each }, (_, nth) => timeOf(nth))
  for (const group of inGroups([first!, ...rest], Math.ceil(BATCH / each)))
    await writeMessages(service, group, members, times)
}

async function ownerOf({ keys }: ChatService, { id, did, name }: AvatarRow): Promise<Member> {
  const hotPublicKey = (await keys.hotKeys.publicKey(id))!
  const proof = await keys.coldKeys.proveOwnership(id, did, hotPublicKey)
  return { senderId: id, did, name, hotPublicKey, proof, signer: keys.hotKeys }
}

async function otherMember(author: Author): Promise<Member> {
  const { did, name, hot } = author
  return {
    senderId: did,
    did,
    name,
    hotPublicKey: hot.publicKey,
    proof: await author.vouchFor(hot),
    signer: { signMetadata: async (_, event) => (await author.sign(event)).sig },
  }
}

async function foundChat(
  { keys }: ChatService,
  members: readonly Member[],
  name: string,
  startMs: number,
): Promise<Chat> {
  const { senderId, did, hotPublicKey, signer } = members[0]!
  const unsigned = {
    ...buildGenesisEnvelope(did, name, 'group', {
      encryptionMode: 'basic',
      inviteMode: 'open',
      hotPublicKey,
    }),
    cat: startMs,
  }
  const sig = await signer.signMetadata(senderId, unsigned)
  const suffix = await genesisBuilder.computeCryptoSuffix(sig)
  const id = `dev:${name.toLowerCase().replace(' ', '-')}:${suffix}`
  const chatKeys = await keys.chatKeys.prepareFirstEpoch(id)
  await keys.chatKeys.createBasicChat(name, { id: senderId, name: '' }, id, { keys: chatKeys })
  const chat: Chat = { id, name, keys: chatKeys, membership: [] }

  const inviteToken = await keys.hotKeys.signInviteToken(senderId, id, did)
  const joins = members.map((member, at) => {
    const details = { didProof: member.proof, inviteToken }
    const join = buildJoinEnvelope(member.did, member.hotPublicKey, member.name, details)
    return seal(keys, chat, join, startMs + at + 1, member)
  })
  const genesis = { ...unsigned, sig }
  chat.membership = await Promise.all([seal(keys, chat, genesis, startMs), ...joins])
  return chat
}

/** Encrypts an event, and returns its log row. A genesis is signed already and has no `author`. */
async function seal(
  { envelopes }: ChatService['keys'],
  { id: chatId, keys: chatKeys }: Chat,
  event: ProtocolEvent,
  atMs: number,
  author?: Member,
): Promise<RawEventRow> {
  const [id, ts] = [opaqueId(), atMs * 1000]
  const signing = author && {
    avatarId: author.senderId,
    // Sealing in basic mode only signs the metadata.
    hotKeys: author.signer as HotKeyAccess,
    binding: { id, ts },
  }
  const options = { chatKeys, ...signing }
  const packed = await envelopes.encryptEnvelope(event, chatId, 'basic', options)
  const { encryptedPayload, contentPayload } = packed
  const placed = { ts, contentPayload }
  const transport = ProtocolV3Adapter.createTransport(id, chatId, encryptedPayload, placed)
  return toReceivedEventRow(transport, event)
}

/** Stores for each of `chats` what the engine has stored for `model`, under its own ids. */
async function copyChatRows({ db }: ChatService, model: Chat, chats: readonly Chat[]) {
  const { id: chatId } = model
  await db.chats.update(chatId, { createdAt: model.membership[0]!.wallClockTime })
  const row = await db.chats.get(chatId)
  const seats = await db.chatIntroductions.where({ chatId }).toArray()
  const lines = await db.messagesView.where({ chatId }).toArray()
  const copies = chats.map((chat) => {
    const ids = model.membership.map((event, at) => [event.id, chat.membership[at]!.id] as const)
    const names = new Map([[model.id, chat.id], [model.name, chat.name], ...ids])
    return renamed({ row: row!, seats, lines }, names)
  })
  await db.chats.bulkPut(copies.map((copy) => copy.row))
  await db.chatIntroductions.bulkPut(copies.flatMap((copy) => copy.seats))
  const copiedLines = copies.flatMap((copy) => copy.lines)
  await db.messagesView.bulkPut(copiedLines)
  await new MessageSearchIndex(db).indexViews([...lines, ...copiedLines])
  await db.saveRawEventsTracked(chats.flatMap(({ membership }) => membership).map(applied))
}

const applied = (row: RawEventRow): RawEventRow => ({ ...row, materialized: true })

/** Copies a value, with some names replaced wherever they occur in its strings. */
function renamed<Value>(value: Value, names: ReadonlyMap<string, string>): Value
function renamed(value: unknown, names: ReadonlyMap<string, string>): unknown {
  if (typeof value === 'string')
    return [...names].reduce((text, [from, to]) => text.replace(from, to), value)
  if (Array.isArray(value)) return value.map((item) => renamed(item, names))
  if (!value || Object.getPrototypeOf(value) !== Object.prototype) return value
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, renamed(item, names)]))
}

async function writeMessages(
  { db, keys }: ChatService,
  chats: readonly Chat[],
  members: readonly Member[],
  times: readonly number[],
): Promise<void> {
  const writing = chats.flatMap((chat) =>
    times.map(async (ms, at) => {
      const author = members[at % members.length]!
      const text = Array.from({ length: 12 }, (_, word) => WORDS[(at + word * word) % WORDS.length])
      const event = buildMessageEnvelope(author.did, text.join(' '))
      const logged = await seal(keys, chat, event, ms, author)
      const { metadata, content } = splitEnvelope(event)
      const message = eventToMessage(metadata, content, JSON.parse(logged.envelope))!
      const { senderId: senderAvatarId, name: senderName } = author
      return { logged, row: db.messageToView({ ...message, senderAvatarId, senderName }) }
    }),
  )
  const written = await Promise.all(writing)
  const rows = written.map(({ row }) => row)
  await Promise.all([
    db.saveRawEventsTracked(written.map(({ logged }) => applied(logged))),
    db.messagesView.bulkPut(rows),
    new MessageSearchIndex(db).indexViews(rows),
  ])
  await Promise.all(chats.map(({ id }) => db.refreshChatPreview(id)))
}

/** Tells the search index that these chats are complete. Their messages are indexed when written. */
async function markIndexed(db: ChatDatabase, chats: readonly Chat[]): Promise<void> {
  await new MessageSearchIndex(db).ensureVersion()
  const { version } = (await db.searchMeta.get('indexer'))!
  await db.searchMeta.bulkPut(chats.map(({ id }) => ({ key: `chat:${id}`, version })))
}
