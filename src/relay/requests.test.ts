/*
 * Runs a router against test relays to check how price, verdict and ICE requests are shared,
 * answered and timed out. Frames recorded by the relay show how many requests were really sent,
 * while a `drop` rule keeps an answer back so that a request stays pending. With the answers held
 * back, the tests send their own frames to show which ones settle a request. Short limits of 20 ms
 * keep the timeout cases quick.
 */
import { expect, it, vi } from 'vitest'
import {
  addressFor,
  connectedClient,
  testClient,
  testEnvelope,
  testPool,
  testRelay,
} from '@test/support/relay/relay-client'

/** Another user's mailbox, in a pool that no client in this test has. */
const MAILBOX = '__v0123456789abcdef:knock:0123456789ab'

const knock = () => testEnvelope(MAILBOX, { route: 'knock' })

it('shares one knock price request between concurrent callers', async () => {
  const relay = await testRelay()
  const { router } = await connectedClient(relay, 'anna')
  relay.set({ difficulty: 8 })
  const prices = await Promise.all([router.askKnockPrice(MAILBOX), router.askKnockPrice(MAILBOX)])
  expect(prices[0]).toMatchObject({ chatId: MAILBOX, difficulty: 8 })
  // `toBe` holds because both calls wait on one promise and so receive the same object.
  expect(prices[1]).toBe(prices[0])
  expect(relay.frames.filter(({ type }) => type === 'knock_probe')).toHaveLength(1)

  // The answer above closed the shared request, so this call opens a new one, which its 20 ms
  // limit then rejects.
  relay.rule({ type: 'knock_terms' }, 'drop')
  await expect(router.askKnockPrice(MAILBOX, 20)).rejects.toThrow('Релей не назвал цену стука')
})

it('reports whether a knock was accepted, refused or unanswered', async () => {
  const relay = await testRelay()
  const { router } = await connectedClient(relay, 'anna')
  const refused = (code: string) => ({ outcome: 'refused', code })
  expect(await router.sendKnockAwaitingVerdict(knock())).toEqual({ outcome: 'accepted' })

  relay.set({ difficulty: 8 })
  expect(await router.sendKnockAwaitingVerdict(knock())).toEqual(refused('knock_underpaid'))
  relay.set({ difficulty: 0, knocks: 'knock_disabled' })
  expect(await router.sendKnockAwaitingVerdict(knock())).toEqual(refused('knock_disabled'))

  // A refusal naming another knock or mailbox is ignored; one naming neither applies to all pending
  // knocks.
  relay.set({ knocks: '' })
  // Without acks both knocks stay pending, so only a refusal can settle them.
  relay.rule({ type: 'ack' }, 'drop')
  // Each call registers its listeners before its first `await`, so both knocks are already
  // listening when the refusals are sent.
  const verdicts = [knock(), knock()].map((each) => router.sendKnockAwaitingVerdict(each))
  const refuse = (payload: object) => relay.client('anna').send({ type: 'error', payload })
  refuse({ code: 'knock_disabled', id: 'another' })
  refuse({ code: 'knock_disabled', chatId: 'another:mailbox' })
  refuse({ code: 'knock_rate_limited' })
  expect(await Promise.all(verdicts)).toEqual(verdicts.map(() => refused('knock_rate_limited')))

  // Acks are still dropped and no refusal follows, so the time limit decides.
  expect(await router.sendKnockAwaitingVerdict(knock(), 20)).toEqual({ outcome: 'unknown' })
})

it('takes the price and the verdict of a knock only from the relay that was asked', async () => {
  const [asked, other] = [await testRelay(), await testRelay({ pools: [{ slug: 'x', key: 'k' }] })]
  const { router } = await connectedClient(asked, 'anna')
  const pool = await testPool(addressFor(other, 'anna'), { slug: 'x', key: 'k' })
  router.registerPool(pool)
  await router.connectToServer(pool.serverUrl, [pool.id])

  const refusals = vi.fn()
  router.onKnockRefused(refusals)
  const envelope = knock()
  // Each of these would settle the price or the verdict if the sending relay were not checked.
  const lies = [
    { type: 'knock_terms', payload: { chatId: MAILBOX, epoch: 1, difficulty: 60 } },
    { type: 'error', payload: { code: 'knock_disabled', chatId: MAILBOX } },
    { type: 'error', payload: { code: 'knock_disabled' } },
    { type: 'ack', payload: { eventId: envelope.id, chatId: MAILBOX } },
  ]
  // The asked relay's own answers are held back, so both requests are still open when the other
  // relay's frames arrive.
  for (const type of ['knock_terms', 'ack']) asked.rule({ type }, 'drop')
  const price = router.askKnockPrice(MAILBOX)
  const verdict = router.sendKnockAwaitingVerdict(envelope)
  for (const lie of lies) other.client('anna').send(lie)
  // Its next answer comes after the lies.
  await router.requestIceServers('x:tea')

  // Epoch 2 tells this answer from the other relay's, which said epoch 1.
  asked.client('anna').send({ type: 'knock_terms', payload: { chatId: MAILBOX, epoch: 2 } })
  expect(await price).toMatchObject({ epoch: 2 })
  // Refusals from the wrong relay are dropped before `knockRefused` is emitted, so even an outside
  // listener hears nothing.
  expect(refusals).not.toHaveBeenCalled()
  // This names neither knock nor mailbox, yet counts because it comes from the relay that
  // mailboxes outside our pools are routed to.
  asked.client('anna').send({ type: 'error', payload: { code: 'knock_rate_limited' } })
  expect(await verdict).toEqual({ outcome: 'refused', code: 'knock_rate_limited' })
})

it('shares one ICE server request between concurrent callers on the same relay', async () => {
  const iceServers = [{ urls: 'turn:turn.example', username: 'anna', credential: 'secret' }]
  const relay = await testRelay({ iceServers })
  const { router } = await connectedClient(relay, 'anna')
  const answers = await Promise.all([
    router.requestIceServers('dev:general'),
    router.requestIceServers('dev:other'),
  ])
  expect(answers).toEqual([{ servers: iceServers }, { servers: iceServers }])
  // Two different chats still make one request, since pending ICE requests are keyed by connection
  // and not by chat.
  expect(relay.frames.filter(({ type }) => type === 'ice_request')).toHaveLength(1)

  // Answers are not kept after delivery, so the next call sends a new request and can time out.
  relay.rule({ type: 'ice_servers' }, 'drop')
  await expect(router.requestIceServers('dev:general', 20)).rejects.toMatchObject({
    message: 'ice_request timed out',
    code: 'timeout',
  })
})

it('rejects requests, and reports a knock as unknown, when no relay is connected', async () => {
  const { router } = testClient()
  await expect(router.askKnockPrice(MAILBOX)).rejects.toThrow(`No connection for chat: ${MAILBOX}`)
  await expect(router.requestIceServers('dev:general')).rejects.toThrow(
    'No connection for ice_request',
  )
  // Unlike the two calls above, this one does not fail at once: it resolves when its 20 ms are
  // over.
  expect(await router.sendKnockAwaitingVerdict(knock(), 20)).toEqual({ outcome: 'unknown' })
})
