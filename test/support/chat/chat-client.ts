import { onTestFinished } from 'vitest'
import type { Relay } from '@dev/relay/relay'
import type { ClientKeys } from '@/chat/chat-context'
import { mayDeleteAny } from '@/chat/membership/membership-sources'
import type { ChatPorts } from '@/chat/ports'
import { ChatService } from '@/chat/chat-service'
import { createChatState } from '@/chat/chat-state'
import { KeyStore } from '@/keys/sealed/key-store'
import type { AvatarRow } from '@/keys/rows'
import { WebSocketAdapter } from '@/relay/adapter'
import { ChatDatabase } from '@/storage/database'
import { createDefaultLocalUser } from '@/storage/user/local-user'
import { Outbox } from '@/storage/outbox'
import { fillDatabasePorts } from '@/storage/ports'
import { createClientKeys } from '../client-keys'
import { testPorts } from '../fakes/chat-ports'
import { makeIdentity } from '../identity'
import { invite, join, membersOf, readMessages } from './joining'
import { connectedClient, testClient, type TestClient } from '../relay/relay-client'

type Creation = Omit<Parameters<ChatService['createChatWithGenesis']>[0], 'creatorAvatarId'>

/** A test user with a running chat service. Several can run in one process. */
export class ChatClient {
  private constructor(
    readonly service: ChatService,
    readonly avatar: AvatarRow,
  ) {}

  /** Creates a client with a new identity. Without a relay, it stays offline. */
  static async named(
    name: string,
    relay?: Relay,
    ports: Partial<ChatPorts> = {},
  ): Promise<ChatClient> {
    const client = relay ? await connectedClient(relay, name) : testClient()
    const store = new KeyStore()
    return ChatClient.#start(client, store, await makeIdentity(client.db, name, store), ports)
  }

  /** Creates another device of the same user, with only the identity and its keys. */
  async device(name: string, relay: Relay, ports: Partial<ChatPorts> = {}): Promise<ChatClient> {
    const client = await connectedClient(relay, name)
    for (const table of ['avatars', 'coldKeys', 'hotKeys'] as const)
      await client.db.table(table).bulkPut(await this.db.table(table).toArray())
    await createDefaultLocalUser(client.db)
    return ChatClient.#start(client, this.service.keys.keyStore, this.avatar, ports)
  }

  /** Creates another tab of the same browser, sharing this client's database. */
  async tab(name: string, relay: Relay): Promise<ChatClient> {
    const client = await connectedClient(relay, name, {}, new ChatDatabase(this.db.name))
    return ChatClient.#start(client, this.service.keys.keyStore, this.avatar, {})
  }

  static async #start(
    client: TestClient,
    store: KeyStore,
    avatar: AvatarRow,
    ports: Partial<ChatPorts>,
  ): Promise<ChatClient> {
    const service = serviceOf(client, createClientKeys(client.db, store), {
      identity: { current: () => avatar, settings: () => ({}) },
      ...ports,
    })
    await service.keys.avatarKeys.loadFromDB(client.db, [avatar.id])
    await service.ensureReady(avatar.id)
    return new ChatClient(service, avatar)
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

  say = (chatId: string, text: string): Promise<string> => this.service.sendMessage(text, chatId)
  members = (chatId: string) => membersOf(this.service, chatId)
  messages = (chatId: string) => readMessages(this.service, chatId)
}

function serviceOf(
  { db, router }: TestClient,
  keys: ClientKeys,
  ports: Partial<ChatPorts>,
): ChatService {
  const outbox = new Outbox()
  onTestFinished(() => outbox.stop())
  fillDatabasePorts(db, { mayDeleteAny: (chat, did, at) => mayDeleteAny(db, chat, did, at) })
  return new ChatService({
    db,
    adapter: new WebSocketAdapter(router),
    state: createChatState(),
    keys,
    ports: testPorts(ports),
    outbox,
  })
}
