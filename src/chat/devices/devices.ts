import { isChatForm } from '@/protocol/trust/rules'
import { nowMicroseconds, microsToDate } from '@/protocol/time'
import type { ChatRow } from '@/storage/schema'
import type { ChatContext } from '../context'
import type { AccountPlace, AccountPort, AccountValue, OwnIdentity } from '../ports'
import { ensureChatAssembled } from '../membership/assembly'
import { BLOCKED, type BlockAccess, isChatBlockedIn } from './blocks'
import {
  type ChatMembershipRecord,
  chatMembershipRecordBody,
  chatRecordKey,
  CHATS_COLLECTION,
  parseChatMembershipRecord,
  poolSlugOf,
  type RecordedEpoch,
} from './chat-record'

// The devices of an account follow the same chats. Each writes down where it takes part, with the
// keys, and reads what the others wrote. All of it lies in the account's own storage chat.

export type Identity = Pick<OwnIdentity, 'id' | 'did'>

const shortName = (id: string): string => id.slice(-12)

const failure =
  (words: string) =>
  (error: unknown): void =>
    console.error(words, error)

// ── Telling the other devices ──

/** Tells the account's other devices of a chat and its keys. */
export async function announceChatMembership(context: ChatContext, chatId: string): Promise<void> {
  if (context.ports.node()) return
  const chat = await context.db.chats.get(chatId)
  const place = chat && (await placeOf(context, chat))
  if (!place) return
  const body = chatMembershipRecordBody(await recordOf(context, chat))
  await context.ports.account.write(place, chatRecordKey(chatId), body)
}

/** Takes the chat off the account's list. */
export async function dropChatMembership(context: ChatContext, chatId: string): Promise<void> {
  if (context.ports.node()) return
  const chat = await context.db.chats.get(chatId)
  const place = await placeOf(context, chat ?? { id: chatId })
  if (place) await context.ports.account.write(place, chatRecordKey(chatId), {})
}

/** Where the identity that takes part in a chat lists its chats. The storage chat is on no list. */
async function placeOf(
  context: ChatContext,
  { id: chatId, participantAvatarId }: Pick<ChatRow, 'id' | 'participantAvatarId'>,
): Promise<AccountPlace | undefined> {
  const owner = await membershipOwner(context, participantAvatarId)
  const chat = owner && (await context.ports.account.storageChat(owner))
  if (!chat || chat === chatId) return undefined
  return { chat, owner: owner.did, name: CHATS_COLLECTION }
}

/** An own identity with a DID: the one on screen unless another is named. */
async function membershipOwner(
  { db, ports }: ChatContext,
  avatarId?: string,
): Promise<Identity | undefined> {
  const owner = avatarId ? await db.avatars.get(avatarId) : ports.identity.current()
  return owner?.did ? { id: owner.id, did: owner.did } : undefined
}

async function recordOf(context: ChatContext, chat: ChatRow): Promise<ChatMembershipRecord> {
  const { id: chatId, type: form, encryptionMode: encryption, inviteMode, createdAt } = chat
  const [epochs, genesis] = await Promise.all([
    chatKeyEpochs(context, chatId),
    context.db.firstEventOfType(chatId, 'G'),
  ])
  return {
    chatId,
    pool: poolSlugOf(chatId),
    joinedAtMicros: createdAt ? createdAt.getTime() * 1000 : nowMicroseconds(),
    epochs,
    ...(isChatForm(form) && { form }),
    ...(encryption && { encryption }),
    ...(inviteMode && { inviteMode }),
    ...(genesis && { genesisId: genesis.id }),
  }
}

/** All keys of a chat, the newest epoch first. Two keys of one epoch and kind make two entries. */
async function chatKeyEpochs(
  { keys: { chatKeys } }: ChatContext,
  chatId: string,
): Promise<RecordedEpoch[]> {
  const epochs: RecordedEpoch[] = []
  for (const key of await chatKeys.getChatKeyChain(chatId)) {
    const field = key.keyType === 'content' ? 'c' : 'm'
    let epoch = epochs.find(({ v, [field]: taken }) => v === key.version && !taken)
    if (!epoch) epochs.push((epoch = { v: key.version }))
    epoch[field] = await chatKeys.exportChatKey(key, { purpose: 'participation' })
  }
  return epochs.sort((a, b) => b.v - a.v)
}

// ── Taking in what they tell ──

/** Takes the keys of a chat that another device entered, and sets the chat up here. */
export async function adoptChatMembership(
  context: ChatContext,
  identity: Identity,
  { key, state }: AccountValue,
): Promise<void> {
  const record = parseChatMembershipRecord(key, state)
  if (!record) return
  const { chatId } = record
  try {
    if (await chatIsBlocked(context, identity, chatId))
      return console.log(
        `[ChatService] Запись участия заблокированного чата не применяется: ${shortName(chatId)}`,
      )
    for (const { m, c } of [...record.epochs].sort((a, b) => a.v - b.v))
      await context.keys.chatKeys.importMissingDualKeys(chatId, m, c)
    if (!(await enterChat(context, identity, record))) return
    console.log(`[ChatService] Чат с другого устройства заведён по записи участия: ${chatId}`)
    context.wsAdapter.subscribe(chatId)
    ensureChatAssembled(context, chatId).catch(
      failure(`[ChatService] Чат ${shortName(chatId)} не досбирается:`),
    )
  } catch (error) {
    console.error(`[ChatService] Чат ${chatId} по записи участия не заведён:`, error)
  }
}

/** Answers whether the chat is new here. */
const enterChat = (
  { db }: ChatContext,
  { id: participantAvatarId }: Identity,
  { chatId, joinedAtMicros, form, encryption, inviteMode: invite }: ChatMembershipRecord,
): Promise<boolean> =>
  db.transaction('rw', db.chats, async () => {
    if (await db.chats.get(chatId)) return false
    const joinedAt = microsToDate(joinedAtMicros)
    await db.chats.add({
      id: chatId,
      name: '',
      createdAt: joinedAt,
      lastActivity: joinedAt,
      participantAvatarId,
      createdBy: '',
      unreadCount: 0,
      isArchived: false,
      isPinned: false,
      assemblyMissing: 'genesis',
      ...(form && encryption && invite && { classHint: { form, encryption, invite } }),
    })
    return true
  })

/** The block list of an identity. */
export const blockListOf = (account: AccountPort, identity: Identity): BlockAccess => ({
  async where() {
    const chat = await account.storageChat(identity)
    if (!chat) throw new Error('хранилище учётки не готово')
    return { chat, owner: identity.did }
  },
  value: (chat, owner, key) => account.value({ chat, owner, name: BLOCKED }, key),
  write: (chat, { owner, name, key, body }) => account.write({ chat, owner, name }, key, body),
  nowMicros: nowMicroseconds,
})

async function chatIsBlocked(
  { ports: { account } }: ChatContext,
  identity: Identity,
  chatId: string,
): Promise<boolean> {
  try {
    return await isChatBlockedIn(blockListOf(account, identity), chatId)
  } catch (error) {
    console.error(
      `[ChatService] Список заблокированных не прочитан для ${shortName(chatId)}:`,
      error,
    )
    return false
  }
}

// ── The account's own files and storage ──

const VAULT_FILE = 'kiv-vault-v1.enc'

/** Hears of every file that arrives in any chat. The account judges whether the chat is its own. */
export async function handleServiceFile(
  { ports }: ChatContext,
  chatId: string,
  fileId: string,
  name: string,
): Promise<void> {
  if (name !== VAULT_FILE && !name.toLowerCase().endsWith('.kivtheme')) return
  await ports.account
    .takeServiceFile(chatId, fileId, name)
    .catch(failure(`[ChatService] Служебный файл ${name} не принят:`))
}

/** Finds or makes the account's storage, unless its devices are to stay apart. */
export async function ensureAccountStorage({ ports }: ChatContext): Promise<void> {
  const settings = ports.identity.settings()
  if (settings && settings.crossDeviceSync !== false) await ports.account.startStorage()
}
