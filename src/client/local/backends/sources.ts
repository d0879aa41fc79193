import { watch } from 'vue'
import { currentIdentity } from '@/account/current'
import { createAvatar } from '@/account/identities'
import type { ChatService } from '@/chat/service'
import { Listeners } from '@/base/listeners'
import type { ProfileSelf } from '../../contract/types'
import { RefusedWork } from '../deadline'
import type { Changing, LocalClientDeps, ProfileSource } from '../deps'
import { rosterSource } from '../watches/members'
import { omitNullish } from '@/protocol/encoding'
import { liveQuery } from '@/storage/db/live-query'
import type { AvatarRow } from '@/storage/schema'

/** Whose chats these are. Also tells when something about them changed. */
export interface Reader extends Changing {
  current(): AvatarRow | null
}

/** The identity on screen. */
export const readerOfPage: Reader = {
  current: currentIdentity,
  onChanged: (listener) => watch(currentIdentity, listener),
}

/** Calls only when the reader is somebody else. */
function onOtherReader(reader: Reader, listener: () => void): () => void {
  let known = reader.current()
  return reader.onChanged(() => {
    const before = known
    known = reader.current()
    if (known?.id !== before?.id || known?.did !== before?.did) listener()
  })
}

/** Where the contract's views read what they show, for one engine. */
export function engineSources(chats: ChatService, reader: Reader): LocalClientDeps {
  const { db, state, wsAdapter } = chats
  const { membershipCache: rosters, membershipPeriods: periods, presence } = state
  // Views may ask for members before the services are up.
  rosters.setDatabase(db)
  const router = wsAdapter.getPoolRouter()
  const database = { db }
  const myDid = () => reader.current()?.did
  const onRoster = (listener: () => void) => rosters.onChanged(() => listener())
  const periodsBuilt = new Listeners<[]>('[ChatStore] Periods of a chat:')
  return {
    chats: {
      db,
      localUserId: () => reader.current()?.id,
      myDid,
      onIdentityChanged: (listener) => onOtherReader(reader, listener),
      onPoolsChanged: (listener) =>
        both(router.onPoolsChanged(listener), router.onPoolReady(listener)),
      pools() {
        const [home] = router.getUserPools()
        const slugs = router.getPools().map(({ slug }) => slug)
        return { slugs, ...(home && { home: home.slug }) }
      },
    },
    timeline: database,
    reactions: database,
    receipts: database,
    membership: rosterSource(myDid, rosters),
    presence: {
      seatedIn: (chat) => rosters.get(chat)?.getActiveDids() ?? [],
      connected: presence.isOnline,
      lastSeen: presence.lastSeenAt,
      self: myDid,
      onChanged: (listener) =>
        both(
          onRoster(listener),
          watch(() => presence.version, listener),
        ),
    },
    periods: {
      periods: periods.peek,
      loaded: (chat) => periods.peek(chat) !== undefined,
      refresh: (chat) =>
        void periods
          .getPeriods(chat, db)
          .then(() => periodsBuilt.emit())
          .catch((error: unknown) => console.warn('[ChatStore] Periods of a chat:', error)),
      onChanged: (listener) => both(onRoster(listener), periodsBuilt.add(listener)),
    },
    connection: { relays: router.getConnections, onChanged: router.onConnection },
    pools: {
      pools: () => db.getAllPools(),
      // The first pool is stored before there is a router, and others by other tabs.
      onChanged(listener) {
        const error = (failure: unknown) => console.error('[ChatStore] Pools:', failure)
        return liveQuery(() => db.pools.toArray()).subscribe({ next: listener, error }).unsubscribe
      },
    },
    route: {
      serving: router.servingForChat,
      pending: router.pendingForChat,
      poolOf: router.getPoolIdForChat,
      onChanged: (listener) =>
        both(router.onSubscriptionsChanged(listener), router.onPoolsChanged(listener)),
    },
    profile: profileSource(chats, reader),
    sending: { rows: () => [], onChanged: () => () => {} },
    knocks: {
      peek: () => [],
      refresh() {},
      accept: notHere,
      decline: notHere,
      send: notHere,
      onChanged: () => () => {},
    },
  }
}

const notHere = async (): Promise<never> => {
  throw new RefusedWork('unsupported', 'Это окно такого не умеет')
}

function profileSource(chats: ChatService, reader: Reader): ProfileSource {
  const account = () => chats.ports.account
  return {
    self: () => selfOf(chats, reader.current()),
    onChanged: (listener) => both(reader.onChanged(listener), account().onSyncSwitch(listener)),
    async create(name, lang) {
      const avatar = await createAvatar(name, undefined, undefined, lang)
      return { id: avatar.did, name: avatar.name }
    },
    setImage: notHere,
    setLang: notHere,
    setName: notHere,
    syncEnabled: () => account().syncEnabled(),
    setSyncEnabled: notHere,
    async storageChat() {
      const identity = reader.current()
      return (identity && (await account().storageChat(identity))) ?? ''
    },
  }
}

function selfOf({ keys }: ChatService, identity: AvatarRow | null): ProfileSelf | null {
  if (!identity?.did) return null
  const { id, did, name, image, language: lang } = identity
  const coldPublicKey = keys.avatarKeys.getColdPublicKey(id)
  return { id: did, name, ...omitNullish({ image, lang, coldPublicKey }) }
}

const both =
  (...stops: (() => void)[]) =>
  (): void => {
    for (const stop of stops) stop()
  }
