import { shallowReactive, shallowRef } from 'vue'
import { EventStore, getEventStore } from './event-store'
import { HistoryBatches } from './lists/history-batches'
import { ChatViewLanes } from './lists/lanes'
import { LocalOps } from './lists/local-ops'
import { MessageCache } from './lists/message-cache'
import { RenderedChats } from './lists/rendered-chats'
import { UnsentChanges } from './lists/unsent-changes'
import type { ClassAuditReport } from './membership/audit'
import { KeyRotationStates } from './rotation/key-rotation-states'
import { MembershipPeriodsCache } from './rosters/periods'
import { MembershipCache } from './rosters/membership-cache'
import { ActivityService } from './signals/activity'
import { ReactionCache, ReadReceiptCache } from './signals/caches'
import { ReadCursorManager } from './signals/cursors'
import { ReadPositionService } from './signals/read-position'
import { PresenceStore } from './signals/presence'
import { OpeningStatus } from './start/opening-status'

/** A client's in-memory chat state: caches, lists and signal services. Each client has its own. */
export type ChatState = ReturnType<typeof createChatState>

export function createChatState(eventStore = new EventStore()) {
  const membershipCache = new MembershipCache(eventStore)
  const messageListRegistry = new MessageCache()
  const readCursors = new ReadCursorManager()
  return {
    eventStore,
    membershipCache,
    membershipPeriods: new MembershipPeriodsCache(membershipCache),
    keyRotations: new KeyRotationStates(),
    messageListRegistry,
    localOps: new LocalOps(eventStore, messageListRegistry),
    unsentChanges: new UnsentChanges(),
    chatViewLanes: new ChatViewLanes(),
    renderedChats: new RenderedChats(),
    historyBatches: new HistoryBatches(),
    reactionCache: new ReactionCache(),
    receiptCache: new ReadReceiptCache(),
    presence: new PresenceStore(),
    readCursors,
    readPosition: new ReadPositionService(readCursors),
    activityService: new ActivityService(),
    openingStatus: new OpeningStatus(),
    /** Chats that use a key we lack and have not let us in, and the time (ms) since when. */
    keylessChats: shallowReactive(new Map<string, number>()),
    /**
     * Chats that the user has joined again while the members have yet to let them in, and when they had left or
     * been removed (ms). A later exit ends the wait.
     */
    returns: shallowReactive(new Map<string, number>()),
    /** Chats that are closed to open links, as somebody in them has told us while we wait to be let in. */
    closedChats: shallowReactive(new Set<string>()),
    /** Direct chats in which a person who is connected does not answer, as if they lacked the chat. */
    silentChats: shallowReactive(new Set<string>()),
    /** When somebody else last sent a sync frame in each chat (ms). */
    heardAt: new Map<string, number>(),
    /** What the last audit of chats from old versions found. */
    legacyMigrationReport: shallowRef<ClassAuditReport | null>(null),
  }
}

let shared: ChatState | undefined

/** Returns the page's shared chat state. */
export const chatState = (): ChatState => (shared ??= createChatState(getEventStore()))

export const usePresenceStore = (): PresenceStore => chatState().presence

/** Returns the reactive progress of opening each chat, for the UI. */
export const useChatOpenStatus = (): OpeningStatus['views'] => chatState().openingStatus.views
