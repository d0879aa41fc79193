import { onTestFinished } from 'vitest'
import type { Relay } from '@dev/relay/relay'
import type { ClientKeys } from '@/chat/context'
import { mayDeleteAny } from '@/chat/membership/sources'
import type { ChatPorts } from '@/chat/ports'
import { ChatService } from '@/chat/service'
import { createChatState } from '@/chat/state'
import { KeyStore } from '@/keys/sealed/key-store'
import type { AvatarRow } from '@/keys/ports'
import { WebSocketAdapter } from '@/relay/adapter'
import { ChatDatabase } from '@/storage/database'
import { createDefaultLocalUser } from '@/storage/user/local-user'
import { Outbox } from '@/storage/outbox'
import { setStoragePorts } from '@/storage/ports'
import { keysOf } from '../client-keys'
import { makeIdentity } from '../identity'
import { invite, join, membersOf, messagesIn } from './joining'
import { connectedClient, testClient, type TestClient } from '../relay/relay-client'

type Creation = Omit<Parameters<ChatService['createChatWithGenesis']>[0], 'creatorAvatarId'>

/** Somebody whose chat service runs beside others in one process. */
export class ChatClient {
  private constructor(
    readonly service: ChatService,
    readonly avatar: AvatarRow,
  ) {}

  /** Without a relay the client stays alone. */
  static async named(
    name: string,
    relay?: Relay,
    ports: Partial<ChatPorts> = {},
  ): Promise<ChatClient> {
    const client = relay ? await connectedClient(relay, name) : testClient()
    const store = new KeyStore()
    return ChatClient.#start(client, store, await makeIdentity(client.db, name, store), ports)
  }

  /** A new device of the same person. It has the identity's keys, and nothing else. */
  async device(name: string, relay: Relay, ports: Partial<ChatPorts> = {}): Promise<ChatClient> {
    const client = await connectedClient(relay, name)
    for (const table of ['avatars', 'coldKeys', 'hotKeys'] as const)
      await client.db.table(table).bulkPut(await this.db.table(table).toArray())
    await createDefaultLocalUser(client.db)
    return ChatClient.#start(client, this.service.keys.keyStore, this.avatar, ports)
  }

  /** The app in one more tab of the same browser. */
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
    const service = serviceOf(client, keysOf(client.db, store), {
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

  /** Lets somebody else into a chat. */
  async admit(guest: ChatClient, chatId: string): Promise<void> {
    await join(
      guest.service,
      guest.avatar,
      await invite(this.service, this.avatar, chatId, guest.did),
    )
  }

  say = (chatId: string, text: string): Promise<string> => this.service.sendMessage(text, chatId)
  members = (chatId: string) => membersOf(this.service, chatId)
  messages = (chatId: string) => messagesIn(this.service, chatId)
}

function serviceOf(
  { db, router }: TestClient,
  keys: ClientKeys,
  ports: Partial<ChatPorts>,
): ChatService {
  const outbox = new Outbox()
  onTestFinished(() => outbox.stop())
  setStoragePorts({ mayDeleteAny: (chat, did, at) => mayDeleteAny(db, chat, did, at) }, db)
  return new ChatService({
    db,
    adapter: new WebSocketAdapter(router),
    state: createChatState(),
    keys,
    ports,
    outbox,
  })
}
