import type { ChatContext, ClientKeys } from '@/chat/chat-context'
import { ChatService } from '@/chat/chat-service'
import { createChatState } from '@/chat/chat-state'
import { KeyStore } from '@/keys/sealed/key-store'
import { WebSocketAdapter } from '@/relay/adapter'
import { PoolRouter } from '@/relay/router'
import { Outbox } from '@/storage/outbox'
import { createClientKeys } from '../client-keys'
import { testPorts } from '../fakes/chat-ports'

type Overrides = Pick<ChatContext, 'db'> & Partial<Omit<ChatContext, 'keys'>>

/**
 * Returns a real chat service, not started and not connected, with some fields replaced. Use it
 * for code that reaches too much of the context to build one by hand.
 */
export function testContext(overrides: Overrides, keys: Partial<ClientKeys> = {}): ChatContext {
  const { db } = overrides
  const service = new ChatService({
    db,
    adapter: new WebSocketAdapter(new PoolRouter({}, { db })),
    state: createChatState(),
    keys: { ...createClientKeys(db, new KeyStore()), ...keys },
    ports: testPorts(null),
    outbox: new Outbox(),
  })
  // Assignment would fail for the fields that are getters.
  return Object.defineProperties(service, Object.getOwnPropertyDescriptors(overrides))
}
