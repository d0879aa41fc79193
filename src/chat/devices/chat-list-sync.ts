import { shortId } from '@/base/values'
import { restoredChatRow } from '@/account/restored-chat'
import { VAULT_FILE } from '@/account/snapshot/vault-snapshot'
import { logError } from '@/base/errors'
import { KeyedQueue } from '@/base/keyed-queue'
import { encryptionKeys } from '@/keys/epochs/chat-key-records'
import type { PersonalRecordStore } from '@/collections/personal/record-store'
import { HotKeyLockedError } from '@/keys/identity/key-access'
import { isChatForm } from '@/protocol/trust/rules'
import { nowMicroseconds, microsToDate } from '@/protocol/time'
import { chatIsLeft } from '@/storage/log/events'
import { accountTimeNow } from '@/storage/messages/relay-clock'
import type { ChatRow } from '@/storage/schema'
import { participationOf } from '@/sync/participation'
import type { ChatContext } from '../chat-context'
import type { AccountPlace, AccountPort, AccountValue, OwnIdentity } from '../ports'
import { ensureChatAssembled } from '../membership/assembly'
import { untilMembership } from '../membership/membership-changed'
import { isPublicChannel } from '@/storage/is-public-channel'
import { isMarkedAsPack } from '../membership/pack-chat'
import { catchUpAfterReturn } from '../participation/evaluate-participation'
import { importKeysOfOwnDevice } from '../rotation/epochs'
import { whenKeysOpen } from '../send/when-keys-open'
import { BLOCKED, isChatBlockedIn, setBlocked } from './blocks'
import {
  type ChatMembershipRecord,
  chatMembershipRecordBody,
  chatRecordKey,
  CHATS_COLLECTION,
  declinedChatRecordBody,
  declinedReturnKey,
  isDeclinedChatRecord,
  parseChatMembershipRecord,
  poolSlugOf,
  type RecordedEpoch,
} from './chat-record'

// Keeps an account's devices in the same chats. Each device writes a record, including the keys,
// for every chat it has joined, and reads the records of the others. The records live in the
// account's storage chat.

export type Identity = Pick<OwnIdentity, 'id' | 'did'>

// ── Publishing to other devices ──

/**
 * Writes and removes a chat's record in the order of the calls. Collecting the keys takes time, and a
 * chat that the user leaves meanwhile would otherwise be listed again afterwards.
 */
const recordChanges = new KeyedQueue()

/** Publishes a chat and its keys to the account's other devices. */
export const announceChatMembership = (
  context: Pick<ChatContext, 'db' | 'keys' | 'ports'>,
  chatId: string,
): Promise<void> => recordChanges.run(chatId, () => writeRecord(context, chatId), context.db)

async function writeRecord(
  context: Pick<ChatContext, 'db' | 'keys' | 'ports'>,
  chatId: string,
): Promise<void> {
  const { account, node } = context.ports
  if (!account || node?.()) return
  const chat = await context.db.chats.get(chatId)
  // The storage chat is announced while it is being made, and must not wait for itself.
  const isListed = chat && !chat.isSystem && !chatIsLeft(chat)
  const place = isListed && (await findChatList(context, chat))
  if (!chat || !place) return
  const body = chatMembershipRecordBody(await buildMembershipRecord(context, chat))
  await account.write(place, chatRecordKey(chatId), body)
}

/** How long a chat that the user comes back to may count as left. */
const RETURN_WAIT_MS = 15_000

/** Lists a chat again once the user has come back to it, unless another device has done so. */
export async function relistChat(
  context: Pick<ChatContext, 'db' | 'keys' | 'ports'>,
  chatId: string,
): Promise<void> {
  const { db, ports } = context
  const isBack = async () => !chatIsLeft(await db.chats.get(chatId)) || null
  if (!(await untilMembership(isBack, RETURN_WAIT_MS, chatId))) return
  const relist = async () => {
    const place = await findChatList(context, (await db.chats.get(chatId)) ?? { id: chatId })
    const recordAt = async (key: string) => place && (await ports.account?.value(place, key))
    const record = await recordAt(chatRecordKey(chatId))
    if (!record || isDeclinedChatRecord(record.state)) await writeRecord(context, chatId)
    // If the user leaves again, it must not hide the next request to come back.
    const declinedKey = declinedReturnKey(chatId)
    if (place && (await recordAt(declinedKey))) await ports.account?.write(place, declinedKey, {})
  }
  await recordChanges.run(chatId, relist, db)
}

/** Removes the chat from the account's chat list. */
export const dropChatMembership = (
  context: Pick<ChatContext, 'db' | 'identities' | 'keys' | 'ports'>,
  chatId: string,
): Promise<void> => recordChanges.run(chatId, () => removeRecord(context, chatId), context.db)

async function removeRecord(
  context: Pick<ChatContext, 'db' | 'identities' | 'keys' | 'ports'>,
  chatId: string,
): Promise<void> {
  const { account, node } = context.ports
  if (!account || node?.()) return
  const chat = await context.db.chats.get(chatId)
  const place = await findChatList(context, chat ?? { id: chatId })
  if (!place) return
  const remove = () => account.write(place, chatRecordKey(chatId), {})
  try {
    await remove()
  } catch (error) {
    if (!(error instanceof HotKeyLockedError)) throw error
    // A public channel can be left with locked keys, and nothing else must wait for the user's password.
    const removeIfLeft = async () => {
      const current = await context.db.chats.get(chatId)
      if (!current || chatIsLeft(current)) await remove()
    }
    whenKeysOpen(context, place.chat)
      .then(() => recordChanges.run(chatId, removeIfLeft, context.db))
      .catch(logError(`[ChatService] Chat ${shortId(chatId)} is still listed:`))
  }
}

/**
 * Tells the account's other devices that an identity was asked into a chat and has declined, or was asked to let
 * somebody back into one that it has.
 */
export async function announceDeclinedChat(
  context: Pick<ChatContext, 'db' | 'identities' | 'keys' | 'ports'>,
  chatId: string,
  avatarId: string,
): Promise<void> {
  const { account } = context.ports
  const place = await findChatList(context, { id: chatId, participantAvatarId: avatarId })
  if (!place) return
  // With locked keys, no record can be signed.
  await whenKeysOpen(context, place.chat)
  const key = (await context.db.chats.get(chatId)) ? declinedReturnKey : chatRecordKey
  await account?.write(place, key(chatId), declinedChatRecordBody(chatId))
}

/**
 * Returns the account collection in which the chat should be listed. The storage chat itself is
 * never listed.
 */
async function findChatList(
  context: Pick<ChatContext, 'db' | 'ports'>,
  { id: chatId, participantAvatarId }: Pick<ChatRow, 'id' | 'participantAvatarId'>,
): Promise<AccountPlace | undefined> {
  const owner = await membershipOwner(context, participantAvatarId)
  const chat = owner && (await context.ports.account?.storageChat(owner))
  if (!chat || chat === chatId) return undefined
  return { chat, owner: owner.did, name: CHATS_COLLECTION }
}

/** Returns the given identity (by default the current one), or undefined if it has no DID. */
async function membershipOwner(
  { db, ports }: Pick<ChatContext, 'db' | 'ports'>,
  avatarId?: string,
): Promise<Identity | undefined> {
  const owner = avatarId ? await db.avatars.get(avatarId) : ports.identity.current()
  return owner?.did ? { id: owner.id, did: owner.did } : undefined
}

async function buildMembershipRecord(
  context: Pick<ChatContext, 'db' | 'keys'>,
  chat: ChatRow,
): Promise<ChatMembershipRecord> {
  const { id: chatId, name, classHint } = chat
  // Until the genesis arrives, only the link tells the chat's class.
  const form = chat.type ?? classHint?.form
  const encryption = chat.encryptionMode ?? classHint?.encryption
  const inviteMode = chat.inviteMode ?? classHint?.invite
  // A direct chat's own name can be the user's.
  const isDirect = form === 'direct'
  // Until the genesis arrives, the name comes from a link, whose maker may call any chat a pack.
  const isPack = isMarkedAsPack(chat.assemblyMissing === 'genesis' ? { ...chat, name: '' } : chat)
  // A chat from an account file has no date of its own, and a record with the time 0 means that the user has declined.
  const joinedAt = Number(chat.createdAt) || Number(chat.foundedAt)
  const [epochs, genesis] = await Promise.all([
    chatKeyEpochs(context, chatId),
    context.db.firstEventOfType(chatId, 'G'),
  ])
  return {
    chatId,
    pool: poolSlugOf(chatId),
    joinedAtMicros: joinedAt ? joinedAt * 1000 : nowMicroseconds(),
    epochs,
    ...(name && !isDirect && { name }),
    ...(isChatForm(form) && { form }),
    ...(encryption && { encryption }),
    ...(inviteMode && { inviteMode }),
    ...(genesis && { genesisId: genesis.id }),
    ...(isPack && { isPack: true }),
  }
}

/**
 * Exports a chat's keys, newest epoch first, except those that a member may have made up. Two keys of
 * the same epoch and kind produce two entries.
 */
async function chatKeyEpochs(
  { keys: { chatKeys } }: Pick<ChatContext, 'keys'>,
  chatId: string,
): Promise<RecordedEpoch[]> {
  const epochs: RecordedEpoch[] = []
  const chain = await chatKeys.getChatKeyChain(chatId)
  for (const key of [...encryptionKeys(chain, 'meta'), ...encryptionKeys(chain, 'content')]) {
    const field = key.keyType === 'content' ? 'c' : 'm'
    let epoch = epochs.find(({ v, [field]: taken }) => v === key.version && !taken)
    if (!epoch) epochs.push((epoch = { v: key.version }))
    epoch[field] = await chatKeys.exportChatKey(key, { purpose: 'participation' })
  }
  return epochs.sort((a, b) => b.v - a.v)
}

// ── Adopting chats from other devices ──

/** Imports the keys of a chat that another device joined, and creates the chat locally. */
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
        `[ChatService] Запись участия заблокированного чата не применяется: ${shortId(chatId)}`,
      )
    for (const { m, c } of [...record.epochs].sort((a, b) => a.v - b.v))
      await importKeysOfOwnDevice(context, chatId, m, c)
    const before = participationOf((await context.db.chats.get(chatId))?.participation)
    if (!(await addChatRow(context, identity, record))) return
    console.log(`[ChatService] Чат с другого устройства заведён по записи участия: ${chatId}`)
    await recallPoolOf(context, identity, chatId)
    connectRestoredChat(context, chatId)
    if (before !== 'member') await catchUpAfterReturn(context, chatId, before)
  } catch (error) {
    console.error(`[ChatService] Чат ${chatId} по записи участия не заведён:`, error)
  }
}

/** The user may have deleted the chat's pool on this device before they joined the chat on another one. */
async function recallPoolOf(
  { db, wsAdapter, ports: { account } }: ChatContext,
  identity: Identity,
  chatId: string,
): Promise<void> {
  const chat = await account?.storageChat(identity)
  if (!account || !chat) return
  const { POOLS, recallPool } = await import('@/collections/personal/shared-pools')
  const place = { chat, owner: identity.did, name: POOLS }
  await recallPool(poolSlugOf(chatId), { db, router: wsAdapter.getPoolRouter() }, (key) =>
    account.value(place, key),
  )
}

/**
 * Subscribes to a chat whose row has just been restored, and requests the events that it lacks. Does
 * not wait for them.
 */
export function connectRestoredChat(context: ChatContext, chatId: string): void {
  context.wsAdapter.subscribe(chatId)
  ensureChatAssembled(context, chatId).catch(
    logError(`[ChatService] Чат ${shortId(chatId)} не досбирается:`),
  )
}

/**
 * Adds the chat's row unless it exists. Resolves to true if it was added, or if the user may be back in a chat and this
 * device would not learn of it: readers of a public channel send no join event, and a chat whose content was erased
 * after the user had left takes none.
 */
const addChatRow = (
  { db }: ChatContext,
  { id: participantAvatarId }: Identity,
  {
    chatId,
    joinedAtMicros,
    name,
    form,
    encryption,
    inviteMode: invite,
    isPack,
  }: ChatMembershipRecord,
): Promise<boolean> =>
  db.transaction('rw', db.chats, db.chatFolders, async () => {
    const known = await db.chats.get(chatId)
    if (chatIsLeft(known) && isPublicChannel(known)) {
      await db.reviveChat(chatId, { participantAvatarId, isSeatless: true })
      return true
    }
    if (participationOf(known?.participation) === 'departed') {
      // The chat takes events again, and comes back only with a join: a device may have listed it again because it did
      // not know yet that the user had left.
      const now = Date.now()
      const { since = now, leftAt = since } = known?.participation ?? {}
      // Only a join after `leftAt` brings the chat back. Chats that an older version marked as left have only `since`.
      const participation = { state: 'leaving', since: now, leftAt } as const
      await db.chats.update(chatId, { participantAvatarId, participation, lacksHistory: true })
      return true
    }
    const classHint = form && encryption && invite && { form, encryption, invite }
    if (known) {
      // A snapshot that arrived first does not tell the class of a chat without its genesis.
      if (classHint && !known.classHint && known.assemblyMissing === 'genesis')
        await db.chats.update(chatId, { classHint })
      return false
    }
    const joinedAt = microsToDate(joinedAtMicros)
    const chat = {
      id: chatId,
      createdAt: joinedAt,
      lastActivity: joinedAt,
      ...(name && { name }),
      ...(classHint && { classHint }),
      // Until the genesis arrives, nothing else is sure to keep a pack out of the chat list.
      ...(isPack && { metadata: { isStickerPack: true } }),
    }
    await db.chats.add(restoredChatRow(chat, participantAvatarId))
    return true
  })

/** Returns access to an identity's block list. */
export const createBlockListAccess = (account: AccountPort, identity: Identity) =>
  createPersonalRecordStore(account, identity, BLOCKED)

/** Returns access to one of an identity's personal collections. */
export const createPersonalRecordStore = (
  account: AccountPort,
  identity: Identity,
  name: string,
): PersonalRecordStore => ({
  async where() {
    const chat = await account.storageChat(identity)
    if (!chat) throw new Error('хранилище учётки не готово')
    return { chat, owner: identity.did }
  },
  value: (chat, owner, key) => account.value({ chat, owner, name }, key),
  write: (chat, { owner, name, key, body }) => account.write({ chat, owner, name }, key, body),
  nowMicros: accountTimeNow,
})

async function chatIsBlocked(
  { ports: { account } }: ChatContext,
  identity: Identity,
  chatId: string,
): Promise<boolean> {
  if (!account) return false
  try {
    return await isChatBlockedIn(createBlockListAccess(account, identity), chatId)
  } catch (error) {
    console.error(`[ChatService] Список заблокированных не прочитан для ${shortId(chatId)}:`, error)
    return false
  }
}

/**
 * Lifts the block of a chat that the user joins again, whichever identity has blocked it. Otherwise
 * the next start would erase the chat.
 */
export async function unblockJoinedChat(
  { db, ports: { account } }: Pick<ChatContext, 'db' | 'ports'>,
  chatId: string,
): Promise<void> {
  if (!account) return
  for (const identity of (await db.localAvatars()).values())
    if (identity.did) await setBlocked(createBlockListAccess(account, identity), chatId, false)
}

// ── Account files and storage ──

/**
 * Called for every incoming file. Passes vault and theme files to the account, which checks that
 * they came from its own chat.
 */
export async function handleServiceFile(
  { ports }: ChatContext,
  chatId: string,
  fileId: string,
  name: string,
): Promise<void> {
  if (name !== VAULT_FILE && !name.toLowerCase().endsWith('.kivtheme')) return
  await ports.account
    ?.takeServiceFile(chatId, fileId, name)
    .catch(logError(`[ChatService] Служебный файл ${name} не принят:`))
}

/** Finds or creates the account's storage chat, unless cross-device sync is off. */
export async function ensureAccountStorage({ ports }: ChatContext): Promise<void> {
  const settings = ports.identity.settings()
  if (settings && settings.crossDeviceSync !== false) await ports.account?.startStorage()
}
