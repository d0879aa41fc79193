/*
 * Adapts one chat engine to the data sources that the contract's views read. Most sources pair
 * plain reads of the engine's current state with an `onChanged` that subscribes to whatever can
 * alter the answer and returns a function to stop. The identity comes from a reader that is asked
 * anew at each call, so the same sources keep working after the user switches. Membership periods
 * take an extra step: `refresh` computes them in the background and then signals the views to read
 * again.
 */
import { combineStops } from '@/base/combine-stops'
import { watch } from 'vue'
import { currentIdentity } from '@/account/current-user'
import { createAvatar } from '@/account/identity/create-avatar'
import {
  changeProfile,
  languageChange,
  type ProfileChanges,
} from '@/account/identity/profile-changes'
import { omitNullish } from '@/base/values'
import type { ChatService } from '@/chat/chat-service'
import { createKnockFeed } from '@/knocks/feed'
import { ownCardReader } from '@/knocks/own-card'
import { Listeners } from '@/base/listeners'
import type { ProfileSelf } from '../../contract/types'
import { CommandError } from '../refusals'
import type { ChangeSource, LocalSources, ProfileSource } from '../deps'
import { filesSource } from './files'
import { rosterSource } from '../watches/members'
import { collectionsSource } from './collections'
import { spaceSource } from './space'
import { readMembershipEvents } from '@/chat/rosters/periods'
import { liveQuery } from '@/storage/db/live-query'
import { clockOffsets } from '@/storage/messages/relay-clock'
import type { AvatarRow } from '@/storage/schema'

/** Provides the current identity, and notifies listeners when it or its profile changes. */
export interface IdentitySource extends ChangeSource {
  /**
   * Null while no identity is active.
   */
  current(): AvatarRow | null
}

/** The identity that is currently active in the page. */
export const pageIdentitySource: IdentitySource = {
  current: currentIdentity,
  // Vue's `watch` returns its own stop function. It does not report the value present at the
  // start, so callers read `current` for that.
  onChanged: (listener) => watch(currentIdentity, listener),
}

/** Calls the listener when the user switches to another identity, but not on profile edits. */
function onIdentitySwitch(reader: IdentitySource, listener: () => void): () => void {
  // Remembered here because the notification does not say what the identity was before.
  let known = reader.current()
  return reader.onChanged(() => {
    // `known` moves on at every notification, before the listener runs, so each comparison is with
    // the latest state. A rename keeps both `id` and `did` and stays silent; going from null to an
    // identity, or back, changes them and is reported.
    const before = known
    known = reader.current()
    if (known?.id !== before?.id || known?.did !== before?.did) listener()
  })
}

/** Builds the data sources of the contract's views from one chat engine. */
export function engineSources(chats: ChatService, reader: IdentitySource): LocalSources {
  const { db, state, wsAdapter } = chats
  const { membershipCache: rosters, membershipPeriods: periods, presence, silentChats } = state
  // Views may request members before the services have started.
  rosters.setDatabase(db)
  const router = wsAdapter.getPoolRouter()
  const { isWritingMuch, onLiveEvent } = state.historyBatches
  const windows = { db, isWritingMuch, onLiveEvent }
  // A function and not a value: a DID read once here would go stale when the user switches.
  const myDid = () => reader.current()?.did
  /** A chat can belong to another identity than the current one. */
  const myDidIn = (chat: string) => {
    // The current identity wins if it has an active seat in the chat. Otherwise the engine's
    // speaker is used, and the current DID if there is none. A roster that is not cached yet
    // counts as no seat, so the engine is asked then too.
    const current = reader.current()
    const isSeated = current?.did && rosters.get(chat)?.isActive(current.did)
    const speaker = !isSeated && chats.identities.speakerDidIn(chat)
    // Before it starts, the engine knows only the current identity's avatar id.
    return speaker && speaker !== current?.id ? speaker : current?.did
  }
  const onRoster = (listener: () => void) => rosters.onChanged(() => listener())
  // Reading a roster can also lead to a check whether the chat's key is due for a change. That is
  // left out until the services are up, as views may ask for members earlier.
  const roster = rosterSource(myDidIn, state, (chat) => {
    if (chats.servicesUp) chats.membershipChanges.checkKeyDue(chat)
  })
  // Carries no chat id, so a finished build for one chat makes the open periods views of other
  // chats read again as well.
  const periodsBuilt = new Listeners<[]>('[ChatStore] Periods of a chat:')
  return {
    chats: {
      db,
      localUserId: () => reader.current()?.id,
      myDid,
      onIdentityChanged: (listener) => onIdentitySwitch(reader, listener),
      onPoolsChanged: (listener) =>
        combineStops(router.onPoolsChanged(listener), router.onPoolReady(listener)),
      pools() {
        // The first of the user's pools counts as home. With no such pool, the `home` field is
        // left out.
        const [home] = router.getUserPools()
        const slugs = router.getPools().map(({ slug }) => slug)
        return { slugs, ...(home && { home: home.slug }) }
      },
      // `checkReturn` answers with undefined if nothing stands in the way, and any other answer
      // makes the chat not returnable.
      returnable: async (chat) => (await chats.checkReturn(chat)) === undefined,
    },
    collections: collectionsSource(chats),
    space: spaceSource(chats),
    timeline: { ...windows, stays: (chat) => periods.getPeriods(chat, db) },
    reactions: windows,
    receipts: windows,
    membership: {
      ...roster,
      // The roster is read from the point of view of `myDidIn`, so a switch of identity can change
      // the answer while the roster itself stays the same.
      onChanged: (listener) =>
        combineStops(roster.onChanged(listener), onIdentitySwitch(reader, listener)),
    },
    presence: {
      joinedIn: (chat) => rosters.get(chat)?.getJoinedDids() ?? [],
      // Presence is looked up at the relay that serves this chat: being online at another relay
      // does not count. Without a relay, or in a silent chat, nobody is shown as connected.
      connected(did, chat) {
        const relay = router.getConnectionForChat(chat)
        const isReached = relay !== undefined && !silentChats.has(chat)
        return isReached && presence.isOnlineAt(relay.serverId, did)
      },
      lastSeen: presence.lastSeenAt,
      self: myDidIn,
      // `connected` depends on the silent chats as well as on presence, so the getter reads both
      // to have Vue track them.
      onChanged: (listener) =>
        combineStops(
          onRoster(listener),
          watch(() => [presence.version, silentChats.size], listener),
        ),
    },
    periods: {
      periods: periods.peek,
      // Tells periods that have not been computed from a computed list that is empty.
      loaded: (chat) => periods.peek(chat) !== undefined,
      // `periods` above reads synchronously and cannot wait, so this starts the computation and
      // the signal makes views read the result. After a failure there is no signal, and views keep
      // what they show.
      refresh: (chat) =>
        void periods
          .getPeriods(chat, db)
          .then(() => periodsBuilt.emit())
          .catch((error: unknown) => console.warn('[ChatStore] Periods of a chat:', error)),
      onChanged(listener, chat) {
        // Periods come from timeline rows, which are stored only after the roster has changed.
        const rows = liveQuery(() => readMembershipEvents(chat, db)).subscribe({
          next() {
            // Must come before the listener, which would otherwise read the periods computed from
            // the old rows.
            periods.invalidate(chat)
            listener()
          },
          error: (error) => console.warn('[ChatStore] Periods of a chat:', error),
        })
        // Joins three subscriptions: roster changes, finished builds and stored rows. Leaving one
        // out of the stop would keep it running after the view is closed.
        return combineStops(onRoster(listener), periodsBuilt.add(listener), rows.unsubscribe)
      },
    },
    diagnostics: {
      queued: chats.receiveQueueDepth,
      deferred: () => deferredReconciles(chats),
      lanes: chats.receiveQueueLanes,
    },
    connection: {
      relays: router.getConnectionsInUse,
      onChanged: (listener) =>
        combineStops(
          router.onConnection(listener),
          router.onConnectionStatus(listener),
          router.onPoolReady(listener),
          router.onPoolAuthFailed(listener),
        ),
    },
    pools: {
      pools: () => db.getAllPools(),
      // Watch the table, not the router: the first pool is stored before the router exists, and
      // other tabs can add pools too.
      onChanged(listener) {
        const error = (failure: unknown) => console.error('[ChatStore] Pools:', failure)
        return liveQuery(() => db.pools.toArray()).subscribe({ next: listener, error }).unsubscribe
      },
    },
    route: {
      serving: router.servingForChat,
      pending: router.pendingForChat,
      // Wrapped in a function to read the flag at each call, since the router may be initialized
      // after the sources are built.
      knowsPools: () => router.isInitialized,
      poolOf: router.getPoolIdForChat,
      clocksDiffer: clockOffsets.isDisputed,
      onChanged: (listener) =>
        combineStops(
          router.onSubscriptionsChanged(listener),
          router.onPoolsChanged(listener),
          clockOffsets.onDisputed(listener),
        ),
    },
    profile: profileSource(chats, reader),
    files: filesSource(chats),
    sending: chats.sendingRows,
    knocks: createKnockFeed({
      db,
      // The modules for knock actions are loaded when first used. If loading fails, the action
      // itself rejects.
      accept: async (id) => (await import('@/knocks/accept-knock')).acceptKnock(chats, id),
      decline: async (id) => (await import('@/knocks/decline-knock')).declineKnock(chats, id),
      async send(params) {
        const { knockDirectInWindow } = await import('@/knocks/direct/knock-direct-in-window')
        return knockDirectInWindow(chats, params)
      },
    }),
  }
}

/** Returns how many reconciliations history sync has put off; 0 until history sync has loaded. */
const deferredReconciles = ({ opening }: ChatService): number =>
  opening.syncCoordinator?.reconcileDeferred ?? 0

/**
 * Returning `Promise<never>` lets it stand on the right of `??` without widening the type of the
 * account.
 */
const notHere = async (): Promise<never> => {
  throw new CommandError('unsupported', 'Это окно такого не умеет')
}

/**
 * The account port is looked up at each call and may be absent. Reads then fall back to a neutral
 * answer, such as false for `syncEnabled`, and `setSyncEnabled` is refused as "unsupported".
 */
function profileSource(chats: ChatService, reader: IdentitySource): ProfileSource {
  const account = () => chats.ports.account
  const readCard = ownCardReader(chats)
  return {
    card: () => readCard(reader.current()),
    self: () => selfOf(chats, reader.current()),
    onChanged: (listener) =>
      combineStops(
        reader.onChanged(listener),
        account()?.onSyncSwitch(listener),
        account()?.onChanged(listener),
      ),
    async create(name, lang) {
      const avatar = await createAvatar(name, undefined, undefined, lang)
      return { id: avatar.did, name: avatar.name }
    },
    setImage: (image) => changeOwnProfile(chats, reader, { image }),
    // `async` turns an exception from `languageChange` into a rejection, so callers have one way
    // to handle failures.
    setLang: async (lang) => changeOwnProfile(chats, reader, languageChange(lang)),
    setName: (name) => changeOwnProfile(chats, reader, { name }),
    syncEnabled: () => account()?.syncEnabled() ?? false,
    setSyncEnabled: async (on) => (account() ?? (await notHere())).setSyncEnabled(on),
    async storageChat() {
      const identity = reader.current()
      return (identity && (await account()?.storageChat(identity))) ?? ''
    },
  }
}

/**
 * The id is read before the first wait, so the edit stays with the identity that was current at
 * the call even if the user switches meanwhile. The result is built from the row that
 * `changeProfile` returns, not from the reader. No identity, no returned row and a row without a
 * DID all end in the same error.
 */
async function changeOwnProfile(
  chats: ChatService,
  reader: IdentitySource,
  changes: ProfileChanges,
): Promise<ProfileSelf> {
  const deps = { db: chats.db, seats: chats.seatAnnouncer() }
  const id = reader.current()?.id
  const self = id && selfOf(chats, (await changeProfile(deps, id, changes)) ?? null)
  if (!self) throw new Error('Avatar not found')
  return self
}

/**
 * The contract's `id` is the DID, not the row's id: a row with id "work" and DID "did:kiv:work" is
 * returned as "did:kiv:work". The key lookup still needs the row's id. An empty image is treated
 * as absent and omitted.
 */
function selfOf({ keys }: ChatService, identity: AvatarRow | null): ProfileSelf | null {
  if (!identity?.did) return null
  const { id, did, name, image, language: lang } = identity
  const coldPublicKey = keys.avatarKeys.getColdPublicKey(id)
  return { id: did, name, ...omitNullish({ image: image || undefined, lang, coldPublicKey }) }
}
