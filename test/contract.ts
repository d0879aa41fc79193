/*
 * Builds the dependencies of a local client from a running ChatService: reads go to its database,
 * caches and router, and commands to its services. The identity comes from me, which is asked at
 * each use, so it may be missing at first and appear later. Subscriptions return a function that
 * ends them, also where two sources are joined or where nothing ever changes. Sending rows and
 * knocks are fixed, empty answers.
 */
import type { ChatService } from '../src/chat/service'
import type { CommandBackends, LocalClientDeps } from '../src/client/local/deps'
import { poolBackends } from '../src/client/local/pools'
import { rosterSource } from '../src/client/local/watches/members'
import type { AvatarRow } from '../src/keys/ports'
import { chatCommands } from '../src/stores/chat/commands'

/** Binds the client contract to one engine, as far as a first conversation needs it. */
export function contractDeps(service: ChatService, me: () => AvatarRow | null): LocalClientDeps {
  const { db, state, wsAdapter } = service
  const { membershipCache: rosters, membershipPeriods, presence, readCursors } = state
  // Several methods of the router, the presence and the periods are handed on below as bare
  // functions, so they must work without their object as this.
  const router = wsAdapter.getPoolRouter()
  const myDid = () => me()?.did
  const database = { db }
  const silent = { onChanged: () => () => {} }
  // Joins several unsubscribe functions into one, so that a caller who stops listening leaves no
  // listener behind at either source.
  const both =
    (...stops: (() => void)[]) =>
    () =>
      stops.forEach((stop) => stop())

  // The entries written out below come after the two spreads and so win over entries of the same
  // name.
  const commands: Partial<CommandBackends> = {
    ...poolBackends({ db, router }),
    ...chatCommands(service),
    send: ({ text, chat, replyTo, format, quote }) =>
      service.sendMessage(text, chat, replyTo, format, quote),
    editMessage: ({ message, text, format }) => service.editMessage(message, text, format),
    deleteMessage: ({ message }) => service.deleteMessage(message),
    addReaction: ({ chat, message, emoji }) =>
      service.reactionService.addReaction(chat, message, emoji),
    removeReaction: ({ chat, message, emoji }) =>
      service.reactionService.removeReaction(chat, message, emoji),
    sendReceipts: ({ messages, chat }) => service.readReceiptService.sendSeen([...messages], chat),
    // The position is read after the cursor has been advanced, so the caller gets what the cursor
    // really holds, which need not be the value asked for.
    async markRead({ chat, until }) {
      await readCursors.advanceCursor(chat, until, `viewport-${until}`)
      return readCursors.position(chat)
    },
    materialize: ({ chat, before = '', limit }) =>
      service.materializeChunkBefore(chat, before, limit),
  }
  return {
    chats: {
      db,
      localUserId: () => me()?.id,
      myDid,
      onPoolsChanged: (listener) =>
        both(router.onPoolsChanged(listener), router.onPoolReady(listener)),
      // The first of the user's pools counts as home. Without one, the home property is left out
      // altogether rather than set to undefined.
      pools() {
        const [home] = router.getUserPools()
        return {
          slugs: router.getPools().map(({ slug }) => slug),
          ...(home && { home: home.slug }),
        }
      },
    },
    timeline: database,
    reactions: database,
    receipts: database,
    files: database,
    membership: rosterSource(myDid, rosters),
    presence: {
      // A chat without a cached roster has nobody seated, which looks the same as an empty one.
      seatedIn: (chat) => rosters.get(chat)?.getActiveDids() ?? [],
      connected: presence.isOnline,
      lastSeen: presence.lastSeenAt,
      self: myDid,
      onChanged: (listener) => rosters.onChanged(() => listener()),
    },
    periods: {
      periods: membershipPeriods.peek,
      // Only undefined means not loaded, so a chat whose periods are known to be empty is not
      // taken for an unloaded one.
      loaded: (chat) => membershipPeriods.peek(chat) !== undefined,
      // Starts loading and returns at once; the contract gets no promise to wait for.
      refresh: (chat) => void membershipPeriods.getPeriods(chat, db),
      onChanged: (listener) => rosters.onChanged(() => listener()),
    },
    connection: { relays: router.getConnections, onChanged: router.onConnection },
    pools: { pools: () => db.getAllPools(), onChanged: router.onPoolsChanged },
    route: {
      serving: router.servingForChat,
      pending: router.pendingForChat,
      poolOf: router.getPoolIdForChat,
      // The way to a chat can change with its subscriptions or with the pools themselves, so both
      // are watched.
      onChanged: (listener) =>
        both(router.onSubscriptionsChanged(listener), router.onPoolsChanged(listener)),
    },
    sending: { ...silent, rows: () => [] },
    knocks: {
      ...silent,
      // Knocks can be asked for and answered, but nothing comes of it, and the list stays empty.
      peek: () => [],
      refresh() {},
      accept: async () => '',
      decline: async () => {},
      send: async () => '',
    },
    // Whoever asks for the others is told that something broke.
    commands: commands as CommandBackends,
  }
}
