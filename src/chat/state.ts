/*
 * Builds the stores and caches that hold one client's chat state. Some parts work on a shared
 * instance, so they have to be created together: the event store, for example, serves both the
 * membership cache and the local operations. createChatState makes a separate set on each call,
 * while chatState keeps a single set for the page, from which the two hooks read.
 */
import { EventStore, getEventStore } from './events'
import { ChatViewLanes } from './lists/lanes'
import { LocalOps } from './lists/pending'
import { MessageCache } from './lists/registry'
import { RenderedChats } from './lists/rendered'
import { MembershipPeriodsCache } from './rosters/periods'
import { MembershipCache } from './rosters/cache'
import { ActivityService } from './signals/activity'
import { ReactionCache, ReadReceiptCache } from './signals/caches'
import { ReadCursorManager } from './signals/cursors'
import { ReadPositionService } from './signals/position'
import { PresenceStore } from './signals/presence'
import { OpeningStatus } from './start/status'

/** What a client remembers of its chats. Two clients in one test have two sets. */
export type ChatState = ReturnType<typeof createChatState>

/**
 * Without an argument the set gets an event store of its own. Only the page's set is built on the
 * store from `getEventStore`.
 */
export function createChatState(eventStore = new EventStore()) {
  // These three come before the returned object because other members take them as arguments and
  // must see the same instances.
  const membershipCache = new MembershipCache(eventStore)
  const messageListRegistry = new MessageCache()
  const readCursors = new ReadCursorManager()
  return {
    eventStore,
    membershipCache,
    membershipPeriods: new MembershipPeriodsCache(membershipCache),
    messageListRegistry,
    localOps: new LocalOps(eventStore, messageListRegistry),
    chatViewLanes: new ChatViewLanes(),
    renderedChats: new RenderedChats(),
    reactionCache: new ReactionCache(),
    receiptCache: new ReadReceiptCache(),
    presence: new PresenceStore(),
    readCursors,
    readPosition: new ReadPositionService(readCursors),
    activityService: new ActivityService(),
    openingStatus: new OpeningStatus(),
  }
}

/**
 * Stays undefined until the first call of `chatState`, so importing this module creates no state.
 */
let shared: ChatState | undefined

/** The page's own. */
export const chatState = (): ChatState => (shared ??= createChatState(getEventStore()))

export const usePresenceStore = (): PresenceStore => chatState().presence

/** How far the opening of chats has come, for screens. */
export const useChatOpenStatus = (): OpeningStatus['views'] => chatState().openingStatus.views
