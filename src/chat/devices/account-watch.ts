import { logError } from '@/base/errors'
import { sleep } from '@/base/sleep'
import { readLocalStorage, writeLocalStorage } from '@/platform/local-storage'
import { fieldsOf, safeJsonParse } from '@/protocol/encoding'
import { chatIsLeft } from '@/storage/log/events'
import type { ChatRow } from '@/storage/schema'
import { seatsInAllChats } from '@/storage/user/identities'
import type { ChatContext } from '../chat-context'
import type { AccountPlace, AccountPort, AccountValue } from '../ports'
import { BLOCKED, blockedByChat, chatOfBlockKey, personOfBlockKey } from './blocks'
import {
  chatRecordKey,
  CHATS_COLLECTION,
  isDeclinedChatRecord,
  parseChatMembershipRecord,
} from './chat-record'
import {
  adoptChatMembership,
  announceChatMembership,
  type Identity,
  unblockJoinedChat,
} from './chat-list-sync'
import { anySeatOf } from '../membership/any-seat-of'
import { readPackChat } from '../membership/pack-chat'
import { isPublicChannel } from '@/storage/is-public-channel'
import { purgeChatData } from '../participation/erase-chat-data'
import { resyncDropped } from '../receive/resync-dropped'
import { hasReturnedSince, leaveAgain, leaveChat } from '../send/leaving'
import { whenKeysOpen } from '../send/when-keys-open'

const accounts = new WeakMap<ChatContext, AccountWatch>()

/**
 * Follows the account's chat list and block list. Chats are added and erased only while
 * cross-device sync is on.
 */
export async function followChatMembershipPull(
  context: ChatContext,
  ownDid: string,
): Promise<void> {
  const { account, node } = context.ports
  if (!account || node?.()) return
  let watch = accounts.get(context)
  if (watch?.did !== ownDid) {
    watch?.stop()
    watch = new AccountWatch(context, account, ownDid)
    accounts.set(context, watch)
  }
  await watch.follow()
}

/** Watches the account collections (chats and blocks) of one identity. */
class AccountWatch {
  /** The running watches, by collection name. */
  readonly #watches = new Map<string, AbortController>()
  readonly #stops: (() => void)[]

  constructor(
    private readonly context: ChatContext,
    private readonly account: AccountPort,
    readonly did: string,
  ) {
    const restart = () => {
      this.#endWatches()
      void this.follow()
    }
    this.#stops = [account.onSyncSwitch(restart), account.onChanged(restart)]
  }

  /** Starts any missing watches. People stay blocked even while cross-device sync is off. */
  async follow(): Promise<void> {
    await Promise.all([
      this.#watch(CHATS_COLLECTION, watchChatMemberships).catch(
        logError('[ChatService] Участие в чатах с других устройств не читается:'),
      ),
      this.#watch(BLOCKED, watchBlockList).catch(
        logError('[ChatService] Список заблокированных чатов не читается:'),
      ),
    ])
  }

  /**
   * Called when the identity changes. Also clears the blocked users, since each identity has its
   * own list.
   */
  stop(): void {
    for (const stop of this.#stops) stop()
    this.#endWatches()
    this.context.db.blockedPeople.clear()
  }

  #endWatches(): void {
    for (const watch of this.#watches.values()) watch.abort()
    this.#watches.clear()
  }

  /**
   * Starts watching a collection. A watch that fails is removed, so that a later call can retry it.
   */
  async #watch(name: string, take: CollectionWatcher): Promise<void> {
    if (this.#watches.has(name)) return
    const watch = new AbortController()
    const end = () => {
      watch.abort()
      if (this.#watches.get(name) === watch) this.#watches.delete(name)
    }
    this.#watches.set(name, watch)
    try {
      const { context, account, did } = this
      const identity = await context.db.avatars.where({ did }).first()
      const chat = identity && (await account.storageChat(identity))
      if (!chat) return end()
      if (watch.signal.aborted) return
      await take({
        context,
        account,
        identity,
        place: { chat, owner: did, name },
        signal: watch.signal,
      })
    } catch (error) {
      end()
      throw error
    }
  }
}

interface CollectionWatch {
  context: ChatContext
  account: AccountPort
  identity: Identity
  place: AccountPlace
  signal: AbortSignal
}

type CollectionWatcher = (watch: CollectionWatch) => Promise<void>

/** Calls the listener for each value that arrives in the collection, until the watch is aborted. */
function onValue(
  { account, place, signal }: CollectionWatch,
  take: (value: AccountValue) => void,
): void {
  const stop = account.onValue(({ chat, owner, name }, value) => {
    if (chat === place.chat && owner === place.owner && name === place.name) take(value)
  })
  signal.addEventListener('abort', stop)
}

const isPresent = ({ state }: AccountValue): boolean => state !== undefined && state !== null

// ── Chats joined on other devices ──

async function watchChatMemberships(watch: CollectionWatch): Promise<void> {
  const { context, account, identity, place, signal } = watch
  if (!account.syncEnabled()) return
  const adopt = async (value: AccountValue) => {
    const isStorage = value.key === chatRecordKey(place.chat)
    if (isPresent(value) && !isStorage) await adoptChatMembership(context, identity, value)
  }
  onValue(watch, (value) => {
    void adopt(value)
    if (!isPresent(value)) void leaveDroppedChat(watch, value.key)
  })
  const known = await account.values(place)
  for (const value of await withoutAdopted(context, known)) {
    if (signal.aborted) return
    await adopt(value)
  }
  if (!account.isCaughtUp()) return
  // With locked keys, no record can be signed.
  await whenKeysOpen(context, place.chat)
  if (!signal.aborted) await reconcileUnlistedChats(watch)
}

/** The departure itself, or the user's return, may arrive this long after the change of the list. */
const DEPARTURE_WAIT_MS = 10_000

/** Called when a chat is taken off the list, as a device does when the user leaves the chat there. */
const leaveDroppedChat = (watch: CollectionWatch, key: string): Promise<void> =>
  followDeparture(watch, key).catch(logError('[ChatService] A chat was not left again:'))

async function followDeparture(
  { context, account, identity, place, signal }: CollectionWatch,
  key: string,
): Promise<void> {
  const chatId = chatOfBlockKey(key)
  await sleep(DEPARTURE_WAIT_MS)
  if (!chatId || signal.aborted || (await account.value(place, key))) return
  await leaveAgain(context, chatId)
  // A removed member and those without a seat send no departure, so this device learns of it only here.
  const seat = await anySeatOf(context, chatId, identity.did)
  const isSilent = seat ? !seat.isActive : await isReadWithoutSeat(context, chatId)
  const speaker = await context.identities.seatIdentityOf(chatId)
  // Another identity of the user may be in the chat.
  if (isSilent && speaker?.did === identity.did)
    await leaveChat(context, chatId, { isListed: false })
}

/** Whether a chat is a public channel or a sticker pack. The user has no seat in one of somebody else's. */
const isReadWithoutSeat = async (context: ChatContext, chatId: string): Promise<boolean> =>
  isPublicChannel(await context.db.chats.get(chatId)) ||
  (await readPackChat(context, chatId)).kind !== 'other'

/** Drops the records whose chat and keys are all stored, since every start meets them again. */
async function withoutAdopted(
  { db }: ChatContext,
  values: AccountValue[],
): Promise<AccountValue[]> {
  const idsIn = async (table: 'chats' | 'chatKeys') =>
    new Set<unknown>(await db[table].toCollection().primaryKeys())
  const [chatIds, keyIds] = await Promise.all([idsIn('chats'), idsIn('chatKeys')])
  const isHeld = (exported?: string) =>
    !exported || keyIds.has(fieldsOf(safeJsonParse(exported)).id)
  return values.filter(({ key, state }) => {
    const record = parseChatMembershipRecord(key, state)
    return (
      !chatIds.has(record?.chatId) || !record?.epochs.every(({ m, c }) => isHeld(m) && isHeld(c))
    )
  })
}

/**
 * Publishes a record for each of the identity's chats that the account does not list, except those that another device
 * took off the list. Of these, leaves the public channels and sticker packs: nothing else tells that the user has left
 * them, and this device may have been closed before it could follow.
 */
async function reconcileUnlistedChats(watch: CollectionWatch): Promise<void> {
  const { context, account, identity, place, signal } = watch
  const records = await account.values(place)
  const known = new Set(
    records.flatMap(({ key, state }) => (isDeclinedChatRecord(state) ? [] : key)),
  )
  let announced = 0
  let removed: Map<string, number> | undefined
  for (const chat of await context.db.chats.toArray()) {
    const { id: chatId, participantAvatarId } = chat
    const key = chatRecordKey(chatId)
    const isOwn = (participantAvatarId || identity.id) === identity.id
    if (!isOwn || chatId === place.chat || known.has(key) || chatIsLeft(chat)) continue
    removed ??= await account.removals(place)
    if (signal.aborted) return
    const removedAt = removed.get(key)
    if (removedAt !== undefined) {
      if (!(await isReadWithoutSeat(context, chatId))) continue
      if (!isJoinedSince(chat, removedAt)) {
        void leaveDroppedChat(watch, key)
        continue
      }
    }
    try {
      await announceChatMembership(context, chatId)
      announced++
    } catch (error) {
      console.error(`[ChatService] Прежний чат ${chatId} не объявлен:`, error)
    }
  }
  if (announced) console.log(`[ChatService] Прежние чаты объявлены своим устройствам: ${announced}`)
}

/**
 * Whether the user has joined a public channel, or installed a pack, on this device since another one took it off the
 * account's list (µs).
 * With locked keys, it could not be listed then.
 */
function isJoinedSince(
  { createdAt, participation, restoredAt = 0 }: ChatRow,
  removedAt: number,
): boolean {
  // A row that was restored after that may have been created then, too.
  const joinedAt = restoredAt * 1000 > removedAt ? 0 : Number(createdAt) || 0
  return Math.max(joinedAt, participation?.since ?? 0) * 1000 > removedAt
}

// ── Blocked chats and users ──

async function watchBlockList(watch: CollectionWatch): Promise<void> {
  const { context, account, place, signal } = watch
  onValue(watch, (value) => {
    const did = applyPersonBlock(context, value)
    if (did) refreshChatsWith(context, [did]).catch(logError(NOT_REFRESHED))
    if (isPresent(value) && account.syncEnabled()) void applyChatBlock(watch, value)
  })
  const known = await account.values(place)
  if (signal.aborted) return
  // Record all users before the first await, or this stale list could undo an unblock that arrives
  // meanwhile.
  const { blockedPeople } = context.db
  blockedPeople.clear()
  for (const value of known) applyPersonBlock(context, value)
  // History may have arrived before the list was known.
  const mayShowBlocked = ({ unreadCount, lastMessageSenderId }: ChatRow) =>
    Boolean(unreadCount) || blockedPeople.has(lastMessageSenderId ?? '')
  await refreshChatsWith(context, [...blockedPeople], mayShowBlocked).catch(logError(NOT_REFRESHED))
  await refreshAfterUnblocking(watch).catch(logError(NOT_REFRESHED))
  if (!account.syncEnabled()) return
  for (const value of known) {
    if (signal.aborted) return
    await applyChatBlock(watch, value)
  }
}

/** Blocks or unblocks the person that a value names. Returns their DID, if any. */
function applyPersonBlock({ db }: ChatContext, value: AccountValue): string | undefined {
  const did = personOfBlockKey(value.key)
  if (!did) return undefined
  if (isPresent(value)) db.blockedPeople.add(did)
  else db.blockedPeople.delete(did)
  return did
}

const NOT_REFRESHED = '[ChatService] Chats with blocked people not refreshed:'

/**
 * Updates the previews and unread counts of the chats that these people are or were members of. Also
 * requests what they wrote there while they were blocked, if they no longer are.
 */
async function refreshChatsWith(
  context: ChatContext,
  dids: readonly string[],
  isAffected: (chat: ChatRow) => boolean = () => true,
): Promise<void> {
  if (!dids.length) return
  const { db, state } = context
  const seats = await seatsInAllChats(db, dids)
  const chats = await db.chats.bulkGet([...new Set(seats.map(({ chatId }) => chatId))])
  const isUnblocked = dids.some((did) => !db.blockedPeople.has(did))
  for (const chat of chats) {
    if (!chat || !isAffected(chat)) continue
    if (isUnblocked) resyncDropped(context, chat.id)
    await db.refreshChatPreview(chat.id)
    state.readCursors.queueRecount(chat.id)
  }
}

/** How far the clock that dates an unblocking may be behind that of the messages. */
const CLOCK_MARGIN_MICROS = 24 * 3600 * 1e6

/** With an identity's DID, the key of a note: the unblockings after which its chats have been updated. */
const REFRESHED_PREFIX = 'kiv-unblocked:'

/**
 * Updates the chats that still leave out somebody who is no longer blocked, because the page was closed just
 * after the unblocking. A chat that shows a newer message has been updated since.
 */
async function refreshAfterUnblocking({
  context,
  account,
  place,
  signal,
}: CollectionWatch): Promise<void> {
  const removals = [...(await account.removals(place))]
  const [noteKey, note] = [REFRESHED_PREFIX + place.owner, JSON.stringify(removals)]
  if (readLocalStorage(noteKey) === note) return
  for (const [key, unblockedAt] of removals) {
    const did = personOfBlockKey(key)
    const isOlder = ({ lastMessagePos = 0 }: ChatRow) =>
      lastMessagePos < unblockedAt + CLOCK_MARGIN_MICROS
    if (did) await refreshChatsWith(context, [did], isOlder)
  }
  // Another identity, which has its own list, may have been chosen meanwhile.
  if (!signal.aborted) writeLocalStorage(noteKey, note)
}

/** Erases a chat that another device left and blocked, unless the user has come back to it on this one since. */
async function applyChatBlock(
  { context, account, identity, place, signal }: CollectionWatch,
  value: AccountValue,
): Promise<void> {
  const chatId = chatOfBlockKey(value.key)
  if (!chatId) return
  const name = chatId.slice(-12)
  try {
    const chat = await context.db.chats.get(chatId)
    if (!chat) return
    // Only we can leave again if we have sent a join since, and not once the chat is erased. An invite that was opened
    // before we learned of the departure may still bring the user back.
    if (chat.linkOpenedAsMember || (await anySeatOf(context, chatId, identity.did))?.isActive) {
      await sleep(DEPARTURE_WAIT_MS)
      if (signal.aborted || !(await account.value(place, value.key))) return
      await leaveAgain(context, chatId)
      const blockedAt = blockedByChat([value]).get(chatId) ?? Infinity
      if (await hasReturnedSince(context, chatId, blockedAt)) {
        await unblockJoinedChat(context, chatId)
        // While the chat was blocked, the other devices ignored its record.
        return await announceChatMembership(context, chatId)
      }
    }
    await purgeChatData(context, chatId)
    console.log(`[ChatService] Заблокированный чат стёрт по записи учётки: ${name}`)
  } catch (error) {
    console.error(`[ChatService] Заблокированный чат ${name} не стёрт:`, error)
  }
}
