import { defineStore } from 'pinia'
import { computed, markRaw, onScopeDispose, shallowRef, watch } from 'vue'
import { currentIdentity } from '@/account/current-user'
import { logError } from '@/base/errors'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { chatState } from '@/chat/chat-state'
import type {
  CommandOptions,
  CommandParams,
  ConnectionValue,
  PoolEntry,
} from '@/client/contract/types'
import { useNodeAway } from '../node/use-node-away'
import { visibleChats } from '../panes'
import { useParticipantsStore } from '../participants'
import type { AvatarRow } from '@/storage/schema'
import type { ChatStoreDeps, CurrentUser, JoinInvite } from './types'
import { setUpChatActions } from './chat-actions'
import { setUpChatForgetting } from './chat-forgetting'
import { chatContract } from './chat-contract'
import { setUpFiles } from './files'
import { createChat, createInvite, describeInvite, joinByInvite } from './invite-commands'
import { setUpChatList } from './chat-list'
import { setUpChatOpening } from './chat-opening'
import { auditPoolsSeen, poolCommands, poolRows } from './pool-commands'
import { chatStorePorts } from './ports'
import { logRefusal } from './refusals'
import { ReadMarks } from './timeline/read-marks'
import { ReceiptQueue } from './timeline/receipt-queue'
import { setUpSending } from './sending'
import { type ChatWindow, createChatWindow } from './timeline/chat-window'
import { LiveFollowSet } from './timeline/live-follow-set'
import { TimelineEdges } from './timeline/timeline-edges'
import { finishCommands, finishRemovals } from './unfinished-commands'
import { watchView } from './watch-view'
import { ChatVisits } from './chat-visits'

export type { ChatWindow } from './timeline/chat-window'
export type * from './types'

/** The store through which screens list, open, read and write chats. */
export const useChatStore = defineStore('chat', () =>
  setUpChatStore({
    contract: chatContract(),
    state: chatState(),
    engine: async () => (await chatStorePorts.get().loadEngine()).pageEngine,
    loadParticipants: (chatId) => useParticipantsStore().loadParticipants(chatId),
  }),
)

const NO_MESSAGES: readonly MessageRow[] = []

/**
 * The chat store's state and actions. `useChatStore` unwraps the refs, so screens omit `.value`.
 */
export type ChatStore = ReturnType<typeof setUpChatStore>

export function setUpChatStore(parts: ChatStoreDeps) {
  const { contract, state, engine, loadParticipants } = parts
  const { messageListRegistry: lists, readCursors, chatViewLanes } = state

  const list = setUpChatList({
    contract,
    follow: (chatIds) => void engine().then((ready) => ready.follow(chatIds)),
    onList(rows, before) {
      for (const row of rows) readCursors.showListed(row)
      receipts.retryHeld()
      marks.flushAll()
      opening.refresh(rows)
      forgetDeparted(rows, before)
      for (const window of windows.values()) window.aimLate()
    },
  })
  const { rowOf } = list

  const visits = new ChatVisits(readCursors)
  const marks = new ReadMarks({
    lanes: chatViewLanes,
    cursors: readCursors,
    listedMark: (chatId) => rowOf(chatId)?.readAt,
    unreadCount: (chatId) => rowOf(chatId)?.unreadCount,
    read: (params, options) => contract.command('chat.read', params, options),
  })
  const receipts = new ReceiptQueue((params) =>
    contract.command('receipt.send', params, { origin: 'auto' }),
  )
  const edges = new TimelineEdges()
  const readMarkFor = (chatId: string) => marks.markFor(chatId)
  const windows = new LiveFollowSet((chatId) =>
    createChatWindow(chatId, { contract, state, visits, edges, readMarkFor, unreadIn: rowOf }),
  )
  const opening = setUpChatOpening({
    engine,
    state,
    visits,
    marks,
    windows,
    rowOf,
    loadParticipants,
  })
  const { currentChat, connectToChat, selectChat, reopenChat } = opening
  const openChatId = () => currentChat.value?.id
  const { forgetChatLocally, forgetDeparted, onChatForgotten } = setUpChatForgetting({
    engine,
    state,
    closeChat: opening.closeChat,
  })
  const isRemovedFrom = (chatId: string) => rowOf(chatId)?.isRemoved === true
  const duplicatesOf = (chatId: string) =>
    list.members.allChats.value.flatMap((row) => (row.duplicateOf === chatId ? [row.id] : []))

  // A chat keeps its window, and so its scroll position, while it moves between the panes.
  watch(
    () => [openChatId(), ...visibleChats.list],
    (shown) => windows.keepOnly(shown),
  )
  onScopeDispose(() => windows.keepOnly([]))

  const notReported: ConnectionValue = { online: false, relays: [] }
  const connection = shallowRef(notReported)
  const isNodeAway = useNodeAway()
  /** While the local node is away, its relays count as not connected, whatever it last reported. */
  const connectionSnapshot = computed((): ConnectionValue => {
    if (!isNodeAway.value) return connection.value
    const relays = connection.value.relays.map((relay) => ({
      ...relay,
      state: 'connecting' as const,
    }))
    return { online: false, relays }
  })
  const isDisconnected = computed(
    () => connection.value !== notReported && !connection.value.online,
  )

  const pools = shallowRef<{ pools: readonly PoolEntry[] }>({ pools: [] })

  const poolOf = (chatId: string) =>
    pools.value.pools.find(({ slug }) => chatId.startsWith(`${slug}:`))

  /** Whether no relay serves the chat's pool now. Those of the user's other pools do not help. */
  function isOutOfReach(chatId: string): boolean {
    const pool = poolOf(chatId)
    if (!pool || connection.value === notReported) return isDisconnected.value
    return !connection.value.relays.some(
      (relay) => relay.state === 'online' && relay.pools.includes(pool.id),
    )
  }

  /** Whether a relay has answered that it does not accept the chat's pool. */
  function isPoolRefused(chatId: string): boolean {
    const { id = '' } = poolOf(chatId) ?? {}
    return connection.value.relays.some(({ refused }) => refused?.includes(id))
  }

  /** Frees the cached data of a chat that is no longer displayed. */
  async function releaseChatView(chatId: string): Promise<void> {
    if (windows.get(chatId)) return
    console.log(`[ChatStore] Nobody looks at ${chatId} any more`)
    lists.delete(chatId)
    state.reactionCache.clearChat(chatId)
    state.receiptCache.clearChat(chatId)
    const ready = await engine()
    if (!windows.get(chatId)) ready.close(chatId)
  }

  list.start()
  // Earlier, the engine may not know yet whose choices these are.
  void list.members.chatsReady.then(() => {
    finishCommands(contract)
    finishRemovals(contract).catch(logError('[ChatStore] Removals of closed pages:'))
  })
  watchView(contract, 'connection', {}, (value) => (connection.value = value))
  watchView(contract, 'pools', {}, (value) => {
    pools.value = value
    auditPoolsSeen(value.pools).catch(logError('[ChatStore] Pool audit:'))
  })
  state.renderedChats.onExpire((chatId) => void releaseChatView(chatId))
  const stopRechecks = chatStorePorts
    .get()
    .onChatRecheck?.((chatId) => windows.get(chatId)?.recheck())
  if (stopRechecks) onScopeDispose(stopRechecks)
  const sendPositionWhenHidden = () =>
    document.visibilityState === 'hidden' && opening.sendReadPosition()
  globalThis.document?.addEventListener('visibilitychange', sendPositionWhenHidden)

  return {
    /** The underlying client, for commands and views that the store does not wrap. */
    // A reactive proxy would break the client's private fields and the identity of unchanged rows.
    facade: markRaw(contract),
    connectionSnapshot,
    isConnected: computed(() => connection.value.online),
    /** False until the engine has been loaded and begins to connect. */
    isConnectionKnown: computed(() => connection.value !== notReported),
    /** Whether no relay can be reached. Unlike `!isConnected`, false until the engine begins to connect. */
    isDisconnected,
    isOutOfReach,
    isPoolRefused,
    poolsSnapshot: computed(() => pools.value),
    /** All pools but the one that holds the account's mailbox and storage chat. */
    userPools: computed(() => poolRows(pools.value.pools)),
    ...poolCommands(contract, () => pools.value.pools),
    createChat: (order: CommandParams['chat.create'], options?: CommandOptions) =>
      createChat(order, options, list.members.allChats.value),
    describeInvite,
    joinByInvite,
    createInvite,
    ...setUpChatActions({ contract, forgetChatLocally, isRemovedFrom, duplicatesOf }),
    forgetChatLocally,
    onChatForgotten,
    /** Repairs chats from old versions whose joins or class the members would reject. */
    reissueJoinProof: async (chatIds: readonly string[]) =>
      (await engine()).reissueJoinProof(chatIds),
    /** What the last `reissueJoinProof` found. */
    legacyMigrationReport: computed(() => state.legacyMigrationReport.value),
    /** Invites another of the user's identities into a chat, if the current one may invite. */
    inviteOwnAvatar: async (chatId: string, avatarId: string) =>
      (await engine()).inviteOwnAvatar(chatId, avatarId),
    /** Makes the engine act as another identity, and reconnects to the open chat. */
    switchAvatar: async ({ id }: Pick<CurrentUser, 'id'>) => (await engine()).switchAvatar(id),

    ...list.members,

    currentUser: computed(currentUser),
    currentUserDid: computed(() => currentUser()?.did ?? null),
    currentChat: computed(() => currentChat.value),
    connectToChat,
    selectChat,
    openChatPassive: opening.openChatPassive,
    reopenChat,
    /** Joins the chat unless the identity already has a seat in it. */
    async ensureIntroduced(avatar: AvatarRow, chatId: string, invite?: JoinInvite): Promise<void> {
      const loaded = await engine()
      await loaded.ready(avatar.id)
      await loaded.introduce(avatar, chatId, invite)
    },
    /** Announces the current identity again in a chat, so that its new picture reaches the members. */
    async updateAvatarImageInChat(chatId: string): Promise<void> {
      const identity = currentIdentity()
      if (identity?.did) await (await engine()).announceProfile(identity.id, chatId)
    },
    /**
     * Updates the contacts from their seats, in all chats or only in those that changed. Returns false if the
     * seats are unknown here.
     */
    async updateContacts(changedChats?: readonly string[]): Promise<boolean> {
      const identity = currentIdentity()
      return identity !== null && (await engine()).updateContacts(identity, changedChats)
    },
    releaseChatView,
    /**
     * Whether this visit's read position is known, so that the "new messages" divider can be drawn.
     */
    visitSnapshotReady: (chatId: string) => visits.snapshotReady(chatId),
    visitOf: (chatId: string) => visits.current(chatId),
    /** Whether the user has moved the timeline during this visit. */
    personPlaced: (chatId: string) => visits.personPlaced(chatId),
    noteShown: (chatId: string) => visits.noteShown(chatId),
    wasShown: (chatId: string) => visits.wasShown(chatId),

    /** The messages of the open chat. Unchanged rows keep their object identity. */
    messages: computed(() => {
      const chatId = openChatId()
      lists.trackVersions(chatId)
      return (chatId && lists.get(chatId)?.items) || NO_MESSAGES
    }),
    isLoadingMessages: computed(() => {
      lists.trackVersions()
      return lists.isLoading(openChatId() ?? '')
    }),
    timelineFillOf: edges.fillOf,
    timelineEdgeOf: edges.edgeOf,
    /** Returns the window of a chat that is open or shown in a pane, or else undefined. Reactive. */
    windowOf: (chatId: string): ChatWindow | undefined => windows.get(chatId),
    /** Turns older stored events into timeline rows and returns how many were added. */
    async materializeOlder(chat: string, before: string, limit: number): Promise<number> {
      const command = 'timeline.materialize'
      const answer = logRefusal(command, await contract.command(command, { chat, before, limit }))
      return answer.ok ? (answer.value.rows ?? 0) : 0
    },
    /** Requests older history from other members and returns whether anyone was asked. */
    async fetchHistory(chat: string): Promise<boolean> {
      const command = 'history.fetch'
      const answer = logRefusal(command, await contract.command(command, { chat }))
      return answer.ok && answer.value.asked
    },

    /** Returns the chat's read position as an order key, in microseconds. */
    readMarkFor,
    /** Returns the chat's unread count, or undefined if the chat is not in the list yet. */
    ownerUnread: (chatId: string) => rowOf(chatId)?.unreadCount,
    markReadUpTo: (...mark: Parameters<ReadMarks['markReadUpTo']>): void =>
      marks.markReadUpTo(...mark),
    /** Marks the whole chat as read at the user's request, whether or not it is on screen. */
    markChatReadByPerson: (chatId: string) => marks.markChatReadByPerson(chatId),
    /** Queues a read receipt for a message that has been in view. */
    markMessageSeen(messageId: string, chatId = openChatId(), force = false): void {
      if (!chatId || !messageId || (chatViewLanes.isCovered() && !force)) return
      receipts.add(chatId, messageId)
    },

    ...setUpSending({ contract, engine, lists, openChatId }),
    ...setUpFiles({ contract, openChatId }),
  }
}

/** Reads the identity on every call, so that the id and the DID always belong together. */
function currentUser(): CurrentUser | null {
  const identity = currentIdentity()
  if (!identity) return null
  const { id, did, name, image: avatar } = identity
  return { id, did, name, avatar }
}
