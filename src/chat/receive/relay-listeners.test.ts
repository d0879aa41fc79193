/*
 * Checks how relay events are wired to the chat context: envelopes go to intake, acknowledgements
 * update message status, ready pools trigger a catch-up, and verification outcomes decide whether
 * a quarantined envelope stays. The relay client and database come from test helpers, while
 * verification, service start-up and intake are replaced by mocks. The mocked start-up and the
 * context share the flag `isUp`, through which a test sees whether services are running.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { connectedClient, testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { nowMicroseconds } from '@/protocol/time'
import type { MessageView } from '@/protocol/types'
import { WebSocketAdapter } from '@/relay/adapter'
import { testContext } from '@test/support/chat/test-context'
import type { ChatContext } from '../chat-context'
import { routeDecodedEnvelope, setupConnectionHandler, setupEventHandlers } from './relay-listeners'
import { Quarantine } from './quarantine'

/**
 * `vi.mock` factories are moved above the imports, so a mock they refer to directly has to be
 * hoisted with them.
 */
const verifyAndRouteEnvelope = vi.hoisted(() => vi.fn())
vi.mock('./verify', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  verifyAndRouteEnvelope,
}))
vi.mock('../start/connecting', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  ensureServicesReady: async () => void (isUp = true),
  // Leaves out the context, so that assertions need to name only the pool and its chats.
  catchUpPool: (_: ChatContext, ...pool: unknown[]) => void catchUpPool(...pool),
}))

const CHAT = 'dev:tea:1'

let context: ChatContext
let isUp: boolean
const catchUpPool = vi.fn()
const ingestTransport = vi.fn()
beforeEach(async () => {
  const { router, db } = await connectedClient(await testRelay(), 'anna')
  isUp = false
  catchUpPool.mockReset()
  ingestTransport.mockReset()
  context = testContext({
    db,
    wsAdapter: new WebSocketAdapter(router),
    // A getter, because the handler has to see the current value of `isUp`. A plain property would
    // stay false after start-up.
    get servicesUp() {
      return isUp
    },
  })
  vi.spyOn(context.receiveIntake, 'admit').mockImplementation(ingestTransport)
})

it('ingests envelopes from the relay and marks our messages as sent when acknowledged', async () => {
  const { db, state, wsAdapter } = context
  const stop = setupEventHandlers(context)
  const message: MessageView = {
    id: 'message',
    chatId: CHAT,
    senderAvatarId: 'anna',
    type: 'text',
    content: 'Tea?',
    createdAt: new Date(),
    ts: nowMicroseconds(),
    status: 'pending',
  }
  state.eventStore.emit('MESSAGE_CREATED', CHAT, message)
  await db.persistMessage(message)
  wsAdapter.subscribe(CHAT)
  const envelope = { v: 3, id: message.id, c: CHAT, ts: message.ts, e: 'sealed' } as const
  await wsAdapter.sendTransportEnvelope(envelope)

  expect(state.localOps.isPending(message.id)).toBe(false)
  // Polled, because the acknowledgement listener does not wait for the database write.
  await until(async () =>
    expect(await db.messagesView.get(message.id)).toMatchObject({ status: 'sent' }),
  )
  // The client receives its own envelope back from the relay, and it must enter intake once, as
  // live.
  await until(() =>
    expect(ingestTransport).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining(envelope),
      'live',
    ),
  )
  stop()
})

it('catches up with a ready pool immediately, or defers it until the services have started', async () => {
  const heard: ((poolId: string, chatIds: string[]) => void)[] = []
  const router = context.wsAdapter.getPoolRouter()
  // Captures the listener so that the test can announce a ready pool itself. This must precede
  // `setupConnectionHandler`, which registers it.
  vi.spyOn(router, 'onPoolReady').mockImplementation((listener) => {
    heard.push(listener)
    return () => {}
  })
  setupConnectionHandler(context)
  // Services are down when the handler looks, so it records the pool for start-up and skips its
  // own catch-up, even though `isUp` turns true during the same call.
  heard[0]!('pool', [CHAT])
  await until(() => expect(isUp).toBe(true))
  expect(context.poolsReadyBeforeServices).toEqual(new Map([['pool', [CHAT]]]))
  expect(catchUpPool).not.toHaveBeenCalled()
  heard[0]!('pool', [CHAT])
  await until(() => expect(catchUpPool).toHaveBeenCalledWith('pool', [CHAT]))
})

it('removes an envelope from quarantine when it decrypts and is then rejected', async () => {
  const quarantine = new Quarantine(context.db)
  const transport = { v: 3, id: 'join', c: CHAT, ts: 1, e: 'sealed' } as const
  const opened = { transport, metadata: { T: 'J', S: 'boris' }, content: null }
  await quarantine.hold({ ...opened, reason: 'epoch-key' })
  // The first outcome is marked as staying in quarantine and the second is not. The check at the
  // top of each round therefore proves that the envelope survived 'held-unknown-inviter', and the
  // one after the loop that 'join-rejected' removed it.
  for (const outcome of ['held-unknown-inviter', 'join-rejected']) {
    expect(quarantine.has('join')).toBe(true)
    verifyAndRouteEnvelope.mockResolvedValue(outcome)
    const decoded = { ...opened, arrival: 'quarantine', needsDecryption: true } as const
    // The context must hold this very quarantine, since routing rejects the envelope through
    // `context.quarantine`.
    await routeDecodedEnvelope(Object.assign(context, { quarantine }), decoded)
  }
  expect(quarantine.has('join')).toBe(false)
})
