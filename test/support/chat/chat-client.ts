import { onTestFinished } from 'vitest'
import type { Relay } from '@dev/relay/relay'
import { logError } from '@/base/errors'
import { mayDeleteAny } from '@/chat/membership/may-delete-any'
import { ChatService } from '@/chat/chat-service'
import { createChatState } from '@/chat/chat-state'
import { followSeatHotKey } from '@/keys/identity/hot-key-lifecycle'
import { rotateOwnHotKey } from '@/keys/identity/hot-key-rotation'
import type { HotKeyEntry } from '@/keys/ports'
import { KeyStore } from '@/keys/sealed/key-store'
import type { AvatarRow } from '@/keys/rows'
import { DEFAULT_PASSWORD } from '@/platform/deployment'
import { WebSocketAdapter } from '@/relay/adapter'
import { ChatDatabase } from '@/storage/database'
import { createDefaultLocalUser } from '@/storage/user/local-user'
import { Outbox } from '@/storage/outbox'
import { fillDatabasePorts } from '@/storage/ports'
import { createChatEngine } from '@/stores/chat/create-chat-engine'
import { createClientKeys } from '../client-keys'
import { type TestPorts, testPorts } from '../fakes/chat-ports'
import { makeIdentity } from '../identity'
import { MemoryStorage } from '../memory-storage'
import type { PageFuse } from '../page-fuse'
import { invite, join, membersOf, readMessages } from './joining'
import { addVaultPool, mailboxPorts } from './mailbox'
import { addressFor, connectedClient, testClient, type TestClient } from '../relay/relay-client'

type Creation = Omit<Parameters<ChatService['createChatWithGenesis']>[0], 'creatorAvatarId'>

/** What a client runs on. A restart keeps the stored data and the ports. */
interface Page extends TestClient {
  storage: MemoryStorage
  ports: TestPorts
  hasMailbox?: true
}

/** A test user with a running chat service. Several can run in one process. */
export class ChatClient {
  private constructor(
    readonly service: ChatService,
    readonly avatar: AvatarRow,
    private readonly page: Page,
  ) {}

  /** Creates a client with a new identity. Without a relay, it stays offline. */
  static async named(name: string, relay?: Relay, ports: TestPorts = {}): Promise<ChatClient> {
    const client = relay ? await connectedClient(relay, name) : testClient()
    const store = new KeyStore()
    return ChatClient.#start(client, store, await makeIdentity(client.db, name, store), ports)
  }

  /** Creates another device of the same user, with only the identity and its keys. */
  async device(name: string, relay: Relay, ports: TestPorts = {}): Promise<ChatClient> {
    const client = await connectedClient(relay, name)
    for (const table of ['avatars', 'coldKeys', 'hotKeys'] as const)
      await client.db.table(table).bulkPut(await this.db.table(table).toArray())
    await createDefaultLocalUser(client.db)
    return ChatClient.#start(client, this.service.keys.keyStore, this.avatar, ports)
  }

  /** Creates another tab of the same browser, sharing this client's database and, by default, its open keys. */
  async tab(
    name: string,
    relay: Relay,
    store: KeyStore = this.service.keys.keyStore,
  ): Promise<ChatClient> {
    const client = await connectedClient(relay, name, {}, new ChatDatabase(this.db.name))
    return ChatClient.#start(client, store, this.avatar, {})
  }

  static async #start(
    client: TestClient,
    store: KeyStore,
    avatar: AvatarRow,
    ports: TestPorts,
  ): Promise<ChatClient> {
    const page = { ...client, storage: new MemoryStorage(), ports }
    const service = serviceOf(page, store, avatar)
    await service.keys.avatarKeys.loadFromDB(client.db, [avatar.id])
    await service.ensureReady(avatar.id)
    return new ChatClient(service, avatar, page)
  }

  /** Gives the user a mailbox, which sends and receives knocks from now on. */
  async openMailbox(relay: Relay): Promise<this> {
    const { service, avatar, page } = this
    page.hasMailbox = true
    Object.assign(service.ports, mailboxPorts(service))
    await addVaultPool(service, avatar, addressFor(relay, avatar.name))
    await service.startKnockInbox(avatar.id)
    return this
  }

  /** Sets a password and locks the keys. Returns a function that unlocks them. */
  async lockKeys(): Promise<() => Promise<unknown>> {
    const { coldKeys: cold, hotKeys: hot } = this.service.keys
    const { id } = this.avatar
    await cold.changePassword!(id, DEFAULT_PASSWORD, 'tulip')
    await hot.adoptVaultSalt(id, 'tulip')
    await cold.lock!()
    return () => cold.unlock!(id, 'tulip')
  }

  /** Closes the page on demand or at a chosen write. Calls on a closed client never settle. */
  get fuse(): PageFuse {
    return this.page.fuse
  }

  /**
   * Closes this client if it is open, and starts a new one on its stored data, following the app's
   * start-up sequence. The new client connects to the same relay in the background.
   */
  async restart(): Promise<ChatClient> {
    const { avatar, fuse } = this
    fuse.blow()
    const { db, router, ...client } = testClient({}, {}, new ChatDatabase(this.db.name))
    const storage = new MemoryStorage(this.page.storage)
    const page = { ...this.page, ...client, db, router, storage }
    const service = serviceOf(page, this.service.keys.keyStore, avatar)
    const { coldKeys: cold, keyStore: store, hotKeyPending: pending, avatarKeys } = service.keys

    await router.initialize()
    for (const { id, serverUrl } of router.getUserPools())
      router.connectToServer(serverUrl, [id]).catch(logError('No relay yet:'))
    await service.initialize()
    await followSeatHotKey({ db, cold, store, pending }, avatar)
    await avatarKeys.loadFromDB(db, [avatar.id])
    await service.initializeServices(avatar.id)
    const [chat] = await db.getRelayChats()
    if (chat) await createChatEngine(service).runHousekeeping(chat.id, avatar.id)
    return new ChatClient(service, avatar, page)
  }

  get did(): string {
    return this.avatar.did
  }

  get db(): ChatDatabase {
    return this.service.db
  }

  async create(creation: Partial<Creation> = {}): Promise<string> {
    const { chatId } = await this.service.createChatWithGenesis({
      chatName: 'Tea',
      chatType: 'group',
      encryptionMode: 'enhanced',
      poolSlug: 'dev',
      ...creation,
      creatorAvatarId: this.avatar.id,
    })
    return chatId
  }

  /** Invites a guest to a chat and makes the guest join it. */
  async admit(guest: ChatClient, chatId: string): Promise<void> {
    await join(
      guest.service,
      guest.avatar,
      await invite(this.service, this.avatar, chatId, guest.did),
    )
  }

  /** Rotates the hot key, and collects in `entries` what the user's other devices would receive. */
  async rotateHotKey(entries: HotKeyEntry[] = []) {
    const { db, service } = this
    const { coldKeys: cold, hotKeys: hot, keyStore: store, ...keys } = service.keys
    const avatar = (await db.avatars.get(this.avatar.id))!
    return rotateOwnHotKey(avatar, service.publishHotKeyRotation, undefined, {
      db,
      cold,
      hot,
      store,
      publicKeys: keys.avatarKeys,
      pending: keys.hotKeyPending,
      personalState: () => ({ publishHotKey: async (entry) => entries.push(entry) > 0 }),
    })
  }

  say = (chatId: string, text: string): Promise<string> => this.service.sendMessage(text, chatId)
  members = (chatId: string) => membersOf(this.service, chatId)
  messages = (chatId: string) => readMessages(this.service, chatId)
}

function serviceOf(
  { db, router, storage, ports, fuse, hasMailbox }: Page,
  store: KeyStore,
  avatar: AvatarRow,
): ChatService {
  const outbox = new Outbox(() => storage)
  onTestFinished(() => outbox.stop())
  fillDatabasePorts(db, { mayDeleteAny: (chat, did, at) => mayDeleteAny(db, chat, did, at) })
  const service = new ChatService({
    db,
    adapter: new WebSocketAdapter(router),
    state: createChatState(),
    keys: createClientKeys(db, store),
    ports: testPorts(avatar, ports),
    outbox,
  })
  if (hasMailbox) Object.assign(service.ports, mailboxPorts(service))
  // The browser releases a closed page's locks. Here they live in the process.
  function stopFiles(): void {
    service.mediaPreloader?.dispose()
    service.fileService?.dispose()
  }
  void fuse.blown.then(stopFiles)
  onTestFinished(stopFiles)
  onTestFinished(() => service.collections.dispose())
  return service
}
