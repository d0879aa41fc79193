import { ChatService } from '@/chat/chat-service'
import { createChatState } from '@/chat/chat-state'
import type { AvatarRow } from '@/keys/rows'
import { KeyStore } from '@/keys/sealed/key-store'
import type { TransportEnvelope } from '@/protocol/types'
import { WebSocketAdapter } from '@/relay/adapter'
import { PoolRouter } from '@/relay/router'
import { ChatDatabase } from '@/storage/database'
import { Outbox } from '@/storage/outbox'
import { createClientKeys } from '@test/support/client-keys'
import { testPorts } from '@test/support/fakes/chat-ports'
import { makeIdentity } from '@test/support/identity'

/** Fake adapter that collects the envelopes that await an acknowledgement, and drops the others. */
class Socket extends WebSocketAdapter {
  sent: TransportEnvelope[] = []
  override isConnected = () => true
  override subscribe = () => {}
  override sendTransportEnvelope = async (envelope: TransportEnvelope) =>
    void this.sent.push(envelope)
  override sendTransportEnvelopeNoAck = () => {}
}

/** Creates a chat service that has no relay. It is not started yet. */
export function offlineService(db: ChatDatabase, avatar: AvatarRow, store = new KeyStore()) {
  const socket = new Socket(new PoolRouter({}, { db }))
  const settings = { notifications: { enabled: false } }
  const service = new ChatService({
    db,
    adapter: socket,
    state: createChatState(),
    keys: createClientKeys(db, store),
    ports: testPorts(avatar, { identity: { settings: () => settings } }),
    outbox: new Outbox(() => sessionStorage),
  })
  return { service, socket }
}

/** Creates a user with a database and a running chat service that has no relay. */
export async function offlineMember(name: string) {
  const db = new ChatDatabase(`bench-${name}`)
  const store = new KeyStore()
  const avatar = await makeIdentity(db, name, store)
  const { service, socket } = offlineService(db, avatar, store)
  await service.keys.avatarKeys.loadFromDB(db, [avatar.id])
  await service.ensureReady(avatar.id)
  return { db, service, socket, avatar }
}

export type OfflineMember = Awaited<ReturnType<typeof offlineMember>>

/** Creates an open group with basic encryption, and returns its id. */
export async function createGroup({ service, avatar }: OfflineMember, chatName: string) {
  const { chatId } = await service.createChatWithGenesis({
    chatName,
    chatType: 'group',
    encryptionMode: 'basic',
    inviteMode: 'open',
    creatorAvatarId: avatar.id,
  })
  return chatId
}
