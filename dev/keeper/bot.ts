/*
 * Runs a complete chat user inside Node, with IndexedDB replaced by an in-memory version that the
 * first import installs. `Bot.start` makes an identity, builds the router and the service around
 * it, prepares the mailbox and connects, and only then constructs the `Bot`. Nothing outlives the
 * process, so each start gives a new DID and a new mailbox. The owner of a bot has to call `stop`,
 * which ends the service's work and deletes the database.
 */
import 'fake-indexeddb/auto'
import { WebSocket } from 'ws'
import { createClientKeys } from '@test/support/client-keys'
import { MemoryStorage } from '@test/support/memory-storage'
import '@test/support/key-ports'
import { buildVaultPool } from '@/account/build-vault-pool'
import { recordAccountVault } from '@/account/vault-pool'
import { ChatService } from '@/chat/chat-service'
import { createChatState } from '@/chat/chat-state'
import { mayDeleteAny } from '@/chat/membership/may-delete-any'
import { chatPorts } from '@/chat/ports'
import { generateAvatarKeysV2 } from '@/keys/crypto/did-crypto'
import { setKeySharingPolicy } from '@/keys/epochs/key-sharing'
import type { AvatarRow } from '@/keys/rows'
import { KeyStore } from '@/keys/sealed/key-store'
import { putColdKey, putHotKey } from '@/keys/sealed/sealed-keys'
import { KnockInbox } from '@/knocks/inbox/knock-inbox'
import { createKnocksPort } from '@/knocks/knocks-port'
import { computeVaultPoolId } from '@/protocol/crypto/vault-keys'
import { opaqueId } from '@/protocol/encoding'
import { WebSocketAdapter } from '@/relay/adapter'
import { relayPorts } from '@/relay/ports'
import { PoolRouter } from '@/relay/router'
import { ChatDatabase } from '@/storage/database'
import { Outbox } from '@/storage/outbox'
import { fillDatabasePorts } from '@/storage/ports'
import type { PoolConfig } from '@/storage/schema'
import { ensureLocalUser } from '@/storage/user/local-user'
import { storedPool } from '../relay/stored-pool'

// Node 20 has no built-in WebSocket; this package implements the browser's interface.
Object.assign(globalThis, { WebSocket: globalThis.WebSocket ?? WebSocket })

// A bot has nobody to ask.
setKeySharingPolicy(() => false)

/** Key pairs as base64 strings. */
export interface BotKeys {
  cold: { publicKey: string; privateKey: string }
  hot: { publicKey: string; privateKey: string }
}

/** A user without screens: the app's own engine, over a database in memory. */
export class Bot {
  /**
   * Private, so that `start` is the only way to a bot and nobody holds one whose service is not
   * connected yet.
   */
  private constructor(
    readonly service: ChatService,
    readonly avatar: AvatarRow,
    readonly keys: BotKeys,
    /** The key of the mailbox at which the bot listens for knocks. */
    readonly mailboxPublicKey: string,
    readonly relayUrl: string,
  ) {}

  /** `label` names the bot's connections on the development relay. */
  static async start(name: string, relay: string, label: string): Promise<Bot> {
    // Puts the label before the last part of the path: with the label `lobby`, `/ws` becomes
    // `/lobby/ws`. An address that doesn't end in `/ws` stays as it is.
    const relayUrl = relay.replace(/\/ws$/, `/${label}/ws`)
    // Several bots can run in one process, and a label can repeat, so a random part keeps their
    // databases apart.
    const db = new ChatDatabase(`${label}-${opaqueId()}`)
    fillDatabasePorts(db, { mayDeleteAny: (chat, did, at) => mayDeleteAny(db, chat, did, at) })
    const store = new KeyStore()
    const { avatar, keys } = await createIdentity(db, name, store)
    const router = new PoolRouter({}, { db, ports: relayPorts.create({}) })
    const service = createService(db, router, store, avatar)
    // `createIdentity` has already written the avatar and its keys to this database, so they can
    // be loaded here.
    await service.keys.avatarKeys.loadFromDB(db, [avatar.id])

    const vault = await service.keys.coldKeys.deriveVaultKeys(avatar.id)
    await router.initialize()
    await router.addPool(await storedPool(relayUrl))
    const mailbox = buildVaultPool(vault, relayUrl)
    await db.savePool(mailbox)
    await recordAccountVault(mailbox.id, db)
    // Both functions answer with values worked out once, which is enough because the bot has a
    // single avatar. The ports are filled before `connectAll`, so that a knock arriving right
    // after connecting finds them.
    service.ports.mailbox = {
      ensureMailboxPool: async () => mailbox,
      mailboxKey: async () => vault.publicKey,
    }
    service.ports.knocks = createKnocksPort(service, new KnockInbox(db))

    await router.connectAll()
    await service.ensureReady(avatar.id)
    await service.initializeServices(avatar.id)
    return new Bot(service, avatar, keys, vault.publicKey, relayUrl)
  }

  get did(): string {
    return this.avatar.did
  }

  /** Adds somebody's private pool, given its key, and connects to it. */
  async enterVault(poolId: string, privateKey: string): Promise<void> {
    // The pool has to be registered first, since connecting refers to it only by its id. The bot
    // looks for it at its own relay address, label included.
    const router = this.service.wsAdapter.getPoolRouter()
    router.registerPool(vaultPool(poolId, privateKey, this.relayUrl))
    await router.connectToServer(this.relayUrl, [poolId])
  }

  /**
   * Goes from the users of the database down to the database: the service's helpers and the outbox
   * stop, the router halts, and the rows are deleted last, when these no longer need them.
   */
  async stop(): Promise<void> {
    const { service } = this
    service.mediaPreloader?.dispose()
    service.fileService?.dispose()
    service.collections.dispose()
    service.outbox.stop()
    service.wsAdapter.getPoolRouter().halt()
    await service.db.delete()
  }
}

/**
 * Stores both keys before the avatar row, which refers to them by id. The keys are also returned
 * as plain strings, because the lobby signs with them and a keeper opens its grant with one.
 */
async function createIdentity(db: ChatDatabase, name: string, store: KeyStore) {
  const id = `avatar-${opaqueId()}`
  const { did, coldKey, hotKey } = await generateAvatarKeysV2(id, name)
  await putColdKey(db, coldKey, store)
  await putHotKey(db, hotKey, store)
  const avatar: AvatarRow = {
    id,
    localUserId: (await ensureLocalUser(db)).id,
    name,
    did,
    coldKeyId: coldKey.id,
    currentHotKeyId: hotKey.id,
    createdAt: new Date(),
    isDefault: true,
  }
  await db.avatars.put(avatar)
  // Picks the two strings out of a key row, so that its other fields don't end up in `BotKeys`.
  const pair = ({ publicKey, privateKey = '' }: { publicKey: string; privateKey?: string }) => ({
    publicKey,
    privateKey,
  })
  return { avatar, keys: { cold: pair(coldKey), hot: pair(hotKey) } }
}

function createService(
  db: ChatDatabase,
  router: PoolRouter,
  store: KeyStore,
  avatar: AvatarRow,
): ChatService {
  // Created outside the function given to the outbox, so that each call returns the same storage.
  // Created inside, it would be empty at every call.
  const storage = new MemoryStorage()
  // The ports that a screen would fill get fixed answers: the current avatar is always this one, a
  // change is never reported, no chat is on screen, and a text is its own key.
  return new ChatService({
    db,
    adapter: new WebSocketAdapter(router),
    state: createChatState(),
    keys: createClientKeys(db, store),
    outbox: new Outbox(() => storage),
    ports: chatPorts.create({
      identity: { current: () => avatar, onChanged: () => () => {}, settings: () => ({}) },
      screens: { chatsOnScreen: () => [], text: (key) => key, noteChatOpeningStep() {} },
    }),
  })
}

/** A vault pool is known by its id, which holds the public key. */
const vaultPool = (id: string, privateKey: string, serverUrl: string): PoolConfig =>
  buildVaultPool({ publicKey: id.slice(computeVaultPoolId('').length), privateKey }, serverUrl)
