/*
 * Gathers the storage functions of many modules into one object, so that callers write
 * `db.getChunk(...)` instead of passing the database along. The operations are mainly fields made
 * by `method`, which puts the instance in front of the caller's arguments and hands back whatever
 * the function returns. A few small reads go straight to a table. The ports given to the
 * constructor decide which locale and file store an instance uses. Importing this module also
 * creates the page's database, and it passes on helpers and constants from other storage modules.
 */
import type { MessageView } from '@/protocol/types'
import { describeFileInPreview, refreshChatPreview } from './messages/chat-preview'
import * as arrivals from './log/arrivals'
import * as chunks from './log/chunks'
import * as dayCounts from './log/day-counts'
import * as erasure from './cleanup/erasure'
import * as events from './log/events'
import * as folders from './user/folders'
import * as identities from './user/identities'
import * as localUser from './user/local-user'
import { localAvatars } from './user/local-avatars'
import * as pools from './user/pools'
import type { ChunkStore } from './chunk-store'
import { fileChunksOf } from './file-chunks'
import { fillDatabasePorts, type StoragePorts } from './ports'
import * as reactions from './messages/reactions'
import * as readMarks from './messages/read-cursors'
import * as receipts from './messages/receipts'
import type { CachedPeerRow, PoolConfig, PoolSettingsRow, VectorClockRow } from './schema'
import { ChatTables } from './db/tables'
import * as timeline from './messages/timeline'
import { countUnread } from './messages/unread'
import * as windows from './messages/message-queries'

export { computeChunkId } from '@/protocol/time'
export { chatIsLeft } from './log/events'
export {
  DEFAULT_AUTO_DOWNLOAD,
  DEFAULT_AUTO_DOWNLOAD_MAX_AGE_DAYS,
  DEFAULT_STORAGE_LIMITS,
} from './settings/registry'
export { buildReactionId } from './messages/reactions'
export { onChatsNeedRecount } from './messages/read-cursors'
export { buildReadReceiptId } from './messages/receipts'
export {
  EVENT_PAGE,
  onDatabaseDeleted,
  reacquireAllDatabases,
  releaseAllDatabases,
  setDeletingHere,
} from './db/tables'

/** Turns a function whose first argument is the database into a method. */
const method = <Args extends unknown[], Result>(
  work: (db: ChatTables, ...args: Args) => Result,
): ((...args: Args) => Result) =>
  function (this: ChatTables, ...args) {
    // `this` is looked up at call time, which needs a `function` and not an arrow. The resulting
    // methods therefore work only when called on a database: after `const { getChunk } = db`, a
    // bare `getChunk(...)` would pass undefined as the database. Wrap them in an arrow when
    // handing them on as callbacks.
    return work(this, ...args)
  }

/** The local database: its tables plus the operations that the app performs on them. */
export class ChatDatabase extends ChatTables {
  /**
   * `ports` override the page's ports for this database only, for example when a test runs several
   * clients.
   */
  constructor(name?: string, ports?: Partial<StoragePorts>) {
    // Without a name, the parent class picks one, which the test pins as 'ChatDB'. The fields
    // below are created right after this call returns, so the parent's constructor cannot use
    // them.
    super(name)
    // `ports` may be partial, so a client can replace its locale alone. A database created without
    // any, such as the page's, skips this step.
    if (ports) fillDatabasePorts(this, ports)
  }

  /**
   * This is a getter because a field would be set too early: fields are filled in before the
   * constructor reaches `fillDatabasePorts`, so a store fetched there would miss the override.
   * Asking at each access finds the port that was passed in.
   */
  get fileChunks(): ChunkStore {
    return fileChunksOf(this)
  }

  // The event log
  readonly saveRawEvent = method(events.saveRawEvent)
  readonly saveRawEventsTracked = method(events.saveRawEventsTracked)
  readonly addRawEvent = method(events.addRawEvent)
  readonly logRawEventIfAbsent = method(events.logRawEventIfAbsent)
  readonly logRawEventsIfAbsent = method(events.logRawEventsIfAbsent)
  readonly receiveRawEvents = method(arrivals.receiveRawEvents)
  readonly logArrived = method(arrivals.logArrived)
  readonly finishArrivals = method(arrivals.finishArrivals)
  readonly logLeftArrivals = method(arrivals.logLeftArrivals)
  readonly deleteRawEventsTracked = method(events.deleteRawEventsTracked)
  /**
   * Adds to the stored counts without checking whether an event was counted before: passing the
   * same event twice raises its day and its hour by 2. Pass only events that were newly stored.
   */
  readonly bulkUpdateChunkCache = method(dayCounts.bulkUpdateChunkCache)
  readonly dropUnverifiedEvents = method(events.dropUnverifiedEvents)
  readonly markEventsMaterialized = method(events.markEventsMaterialized)
  readonly eventPages = method(events.eventPages)
  readonly eventsOfTypes = method(events.eventsOfTypes)
  readonly firstEventOfType = method(events.firstEventOfType)
  readonly lastReceivedAt = method(events.lastReceivedAt)
  readonly pendingRawEvents = method(events.pendingRawEvents)
  readonly pendingRawEventsBefore = method(events.pendingRawEventsBefore)
  readonly chatsWithPendingEvents = method(events.chatsWithPendingEvents)
  readonly getUnmaterializedEventCounts = method(events.getUnmaterializedEventCounts)
  readonly getRelayChats = method(events.getRelayChats)
  readonly keptByRetention = method(events.keptByRetention)
  readonly freshRawEvents = method(events.freshRawEvents)

  // The timeline and the chat list
  readonly persistMessages = method(timeline.persistMessages)
  readonly persistMessage = method(timeline.persistMessage)
  readonly saveMessage = method(timeline.saveMessage)
  readonly refreshChatPreview = method(refreshChatPreview)
  readonly describeFileInPreview = method(describeFileInPreview)
  readonly getMessageView = method(windows.getMessageView)
  readonly getChatMessageViews = method(windows.getChatMessageViews)
  readonly getChatMessages = method(windows.getChatMessages)
  readonly hasMessageBefore = method(windows.hasMessageBefore)
  readonly getMessagesBefore = method(windows.getMessagesBefore)
  readonly getMessagesAfter = method(windows.getMessagesAfter)
  readonly getMessagesAround = method(windows.getMessagesAround)
  readonly getMessagesAroundTime = method(windows.getMessagesAroundTime)
  readonly getMessageCount = method(windows.getMessageCount)
  readonly pendingSends = method(windows.pendingSends)
  readonly getReadCursor = method(readMarks.getReadCursor)
  readonly advanceReadCursor = method(readMarks.advanceReadCursor)
  readonly addLateMessages = method(readMarks.addLateMessages)
  readonly removeLateMessages = method(readMarks.removeLateMessages)
  /**
   * On the right stands the imported function, not this field, because a class field can be
   * reached only through `this`.
   */
  readonly countUnread = method(countUnread)

  /**
   * Needs no database, so it is an ordinary method that forwards its argument.
   */
  messageToView(message: MessageView): MessageView {
    return timeline.messageToView(message)
  }

  // Reactions and receipts
  readonly persistReactions = method(reactions.persistReactions)
  readonly addReaction = method(reactions.addReaction)
  readonly removeReaction = method(reactions.removeReaction)
  readonly lastReactionAt = method(reactions.lastReactionAt)
  readonly getReactionsForChat = method(reactions.getReactionsForChat)
  readonly persistReadReceipts = method(receipts.persistReadReceipts)
  readonly getReceiptsForChat = method(receipts.getReceiptsForChat)

  // History chunks
  readonly saveChunk = method(chunks.saveChunk)
  readonly getChunk = method(chunks.getChunk)
  readonly getChunksForChat = method(chunks.getChunksForChat)
  readonly getLatestChunk = method(chunks.getLatestChunk)
  readonly getChunkHashes = method(chunks.getChunkHashes)
  readonly updateChunkStatus = method(chunks.updateChunkStatus)
  readonly saveChunkConfirmation = method(chunks.saveChunkConfirmation)

  // Erasing and restoring chats
  readonly reviveChat = method(erasure.reviveChat)
  readonly deleteAllChatData = method(erasure.deleteAllChatData)
  /**
   * File contents are removed through the `fileChunks` port: for a chat with one file whose chunks
   * are ['h1'], the store's `delete` is called once with ['h1']. A replaced `delete` that does
   * nothing leaves the blobs in place.
   */
  readonly retireChatData = method(erasure.retireChatData)
  readonly clearChatData = method(erasure.clearChatData)
  /**
   * Resolves to counts of what was erased. `runRetentionErase` calls the same function directly
   * and then uses those counts to decide whether to record the cutoff on the chat. A call made
   * here does not itself enter the per-chat queue that `whenErased` waits for.
   */
  readonly eraseChatBefore = method(erasure.eraseChatBefore)

  // The local user
  readonly createDefaultLocalUser = method(localUser.createDefaultLocalUser)
  /**
   * The `language` setting of a newly created user comes from the locale port, so a client whose
   * port returns 'ru' gets 'ru'.
   */
  readonly ensureLocalUser = method(localUser.ensureLocalUser)
  readonly updateLocalUserActivity = method(localUser.updateLocalUserActivity)
  readonly mergeLocalUserSettings = method(localUser.mergeLocalUserSettings)
  readonly updateLocalUserSettings = method(localUser.updateLocalUserSettings)

  // Identities, seats and keys
  readonly localAvatars = method(localAvatars)
  readonly getAvatarsForUser = method(identities.getAvatarsForUser)
  readonly updateAvatarLastUsed = method(identities.updateAvatarLastUsed)
  readonly updateAvatarDetails = method(identities.updateAvatarDetails)
  readonly saveAvatarBinding = method(identities.saveAvatarBinding)
  readonly getLastUsedAvatarForChat = method(identities.getLastUsedAvatarForChat)
  readonly getActiveIntroductions = method(identities.getActiveIntroductions)
  readonly getIntroductionByAvatarId = method(identities.getIntroductionByAvatarId)
  readonly seatsOf = method(identities.seatsOf)
  readonly getIntroductionByDid = method(identities.getIntroductionByDid)
  readonly getJoinedIntroduction = method(identities.getJoinedIntroduction)
  readonly saveColdKey = method(identities.saveColdKey)
  readonly saveHotKey = method(identities.saveHotKey)
  readonly getCurrentHotKeyForAvatar = method(identities.getCurrentHotKeyForAvatar)

  // Folders
  readonly putUserFolder = method(folders.putUserFolder)
  readonly updateUserFolder = method(folders.updateUserFolder)
  readonly deleteUserFolder = method(folders.deleteUserFolder)

  // Pools and peers
  readonly savePool = method(pools.savePool)
  readonly getPoolBySlug = method(pools.getPoolBySlug)
  readonly deletePool = method(pools.deletePool)
  readonly rekeyPool = method(pools.rekeyPool)
  readonly saveCachedPeers = method(pools.saveCachedPeers)
  readonly clearStalePeers = method(pools.clearStalePeers)

  /**
   * Resolves to undefined if no pool has this id.
   */
  getPool(id: string): Promise<PoolConfig | undefined> {
    return this.pools.get(id)
  }

  getAllPools(): Promise<PoolConfig[]> {
    return this.pools.toArray()
  }

  /**
   * Both values have to match: settings are kept per pool and local user, so the pool's id alone
   * does not identify a row. Resolves to undefined if there is no such pair.
   */
  getPoolSettings(id: string, localUserId: string): Promise<PoolSettingsRow | undefined> {
    return this.poolSettings.get({ id, localUserId })
  }

  /**
   * Loads the whole table without filtering by age or pool; an empty table gives an empty array.
   */
  getCachedPeers(): Promise<CachedPeerRow[]> {
    return this.cachedPeers.toArray()
  }

  /**
   * Unwraps the row, so callers get the clock itself. A missing row gives null here, unlike
   * `getPool`, which gives undefined.
   */
  async getVectorClock(id: string): Promise<VectorClockRow['clock'] | null> {
    return (await this.vectorClocks.get(id))?.clock ?? null
  }
}

/** The page's shared database. */
export const db = new ChatDatabase()
