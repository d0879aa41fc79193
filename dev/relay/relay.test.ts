/*
 * Exercises running relays end to end through real WebSocket clients. A fresh relay starts before
 * each test, and `start` lists each one in `started` so that the hook afterwards also stops the
 * second relays of cluster tests. A client's name travels in the URL path, and rules, the frame
 * record and `relay.client` refer to it by that name. The relay answers a connection's frames in
 * order, so most tests wait for a reply before they assert what did or did not arrive.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { startRelay, type Relay, type RelayOptions, type RuleAction, type RuleMatch } from './relay'
import { DEVELOPMENT_POOL } from './pool'
import { credentialOf, RawClient, type Credential } from './raw-client'
import { startTcpProxy } from './tcp-proxy'

const CHAT = 'dev:general:1'

const started: Relay[] = []
let relay: Relay

async function start(options?: RelayOptions): Promise<Relay> {
  const one = await startRelay(options)
  started.push(one)
  return one
}

beforeEach(async () => {
  relay = await start()
})
afterEach(async () => {
  // `splice(0)` empties the shared list, so the next test does not stop these relays again. Some
  // tests stop their relay themselves, so `stop` has to tolerate a second call.
  await Promise.all(started.splice(0).map((one) => one.stop()))
})

/**
 * Returns before the handshake is done, which the test of the stalled relay needs. Other tests
 * mostly go through `connect`, which waits for it.
 */
const call = (name: string, at = relay): RawClient =>
  new RawClient(new WebSocket(at.url.replace('/ws', `/${name}/ws`)))
const connect = (name: string, at = relay): Promise<RawClient> => call(name, at).opened()
const enter = async (name: string, chat = CHAT): Promise<RawClient> =>
  (await connect(name)).enter(chat)

/**
 * Version 3 with non-empty `e` and `c` is what makes readMessage take the text for an envelope.
 * `members` come last, so they can replace the defaults.
 */
const envelope = (id: string, members: object = {}): string =>
  JSON.stringify({ v: 3, id, c: CHAT, ts: 1, e: 'sealed', ...members })

/** Returns everything sent to the client so far, using a ping and its pong as a barrier. */
async function received(visitor: RawClient): Promise<string[]> {
  // The relay handles an envelope's broadcast before it reads a later ping, so a missing message
  // was really not sent. The empty pool also ends any presence the client had.
  visitor.send('ping', { p: '', t1: 1 })
  return (await visitor.until('pong')).slice(0, -1).map(({ type, id }) => `${type} ${id}`.trim())
}

function mailbox(): Credential & { chat: string } {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const key = publicKey.export({ format: 'der', type: 'spki' }).toString('base64url')
  // Mirrors slugOf: the hash covers the base64url text of the key, not its bytes, and the first 16
  // hex digits are kept.
  const slug = `__v${createHash('sha256').update(key).digest('hex').slice(0, 16)}`
  return {
    poolId: `vlt:${key}`,
    chat: `${slug}:knock:1`,
    // The relay accepts only the fixed-size signature format of 64 bytes, which is 86 base64url
    // characters. The default DER encoding varies in length and would fail that check.
    sign: (message) =>
      sign('sha256', Buffer.from(message), {
        key: privateKey,
        dsaEncoding: 'ieee-p1363',
      }).toString('base64url'),
  }
}

test('acknowledges an envelope, then forwards it byte for byte to all subscribers', async () => {
  const anna = await enter('anna')
  const boris = await enter('boris')
  // Parsing and serializing again would lose the spacing, turn 1.0 into 1 and replace the escape
  // with a plain A, so only forwarding the original text passes.
  const text = `{"v": 3, "e":"\\u0041Ж", "c":"${CHAT}","id":"1","new":{"n":1.0}, "ts":5}`
  anna.sendText(text)
  // The same id goes out twice because the relay does not filter duplicates: Boris has to get both
  // copies.
  anna.sendText(text)
  const seen = await anna.until('envelope')
  expect(seen.map(({ type }) => type)).toEqual(['ack', 'envelope'])
  expect(seen[0]!.body).toMatchObject({ eventId: '1', chatId: CHAT })
  expect(seen[0]!.body.t2).toBe(seen[0]!.body.t3)
  expect(seen[1]!.text).toBe(text)
  expect((await boris.next('envelope')).text).toBe(text)
  expect((await boris.next('envelope')).text).toBe(text)
})

describe('pool authentication', () => {
  const own = mailbox()
  // Claims the id of a pool the relay knows but signs with another key, so a challenge is issued
  // and the HMAC comparison fails. With `unknown`, the id itself is foreign and no challenge is
  // issued at all.
  const wrongKey = async (): Promise<Credential> => {
    const { poolId } = await credentialOf(DEVELOPMENT_POOL)
    return { poolId, sign: (await credentialOf({ slug: 'dev', key: 'other' })).sign }
  }
  const known = () => credentialOf(DEVELOPMENT_POOL)
  const unknown = () => credentialOf({ slug: 'dev', key: 'other' })

  // The columns are the title, the credentials to prove, the host to bind the proofs to, the
  // expected verdict for each credential, and the chat to try afterwards. An empty host stands for
  // the one the client connected to.
  test.each<[string, (() => Credential | Promise<Credential>)[], string, boolean[], string]>([
    ['valid proofs', [known], '', [true], CHAT],
    ['a wrong key', [wrongKey], '', [false], CHAT],
    ['proofs for another host', [known], 'relay.example', [false], CHAT],
    ['an unknown pool', [unknown], '', [false], CHAT],
    ['an unknown pool beside a known one', [unknown, known], '', [false, true], CHAT],
    ['a mailbox', [() => own], '', [true], own.chat],
    [
      "someone else's mailbox",
      [() => ({ ...mailbox(), poolId: own.poolId })],
      '',
      [false],
      own.chat,
    ],
    ['a mailbox without a key', [() => ({ ...own, poolId: 'vlt:x' })], '', [false], own.chat],
  ])('grants or denies access given %s', async (_, held, host, verdicts, chatId) => {
    const anna = await connect('anna')
    const credentials = await Promise.all(held.map(async (credential) => credential()))
    // `undefined` rather than an empty string makes `prove` fall back to its default host.
    const results = await anna.prove(credentials, host || undefined)
    expect(results).toEqual(
      Object.fromEntries(credentials.map(({ poolId }, at) => [poolId, verdicts[at]])),
    )
    anna.send('subscribe', { chatId })
    anna.sendText(envelope('1', { c: chatId }))
    // One granted pool is enough, because access to a chat depends on its slug alone. The replies
    // to `subscribe` carry no id, hence the bare "subscribed" and "error".
    expect(await received(anna)).toEqual(
      verdicts.includes(true) ? ['subscribed', 'ack 1', 'envelope 1'] : ['error', 'error 1'],
    )
  })

  test('rejects a replayed proof', async () => {
    const anna = await connect('anna')
    const credential = await known()
    await anna.prove([credential])
    // Resends the recorded proof unchanged. The first verification cleared the challenges but kept
    // the round's pool ids, so the pool is still listed in the answer, now as false.
    anna.sendText((await relay.seen({ type: 'pool_proof' })).text)
    expect(await anna.payload('pool_authorized')).toEqual({
      results: { [credential.poolId]: false },
    })
  })
})

describe('knocks', () => {
  const owner = mailbox()
  // The proof of work covers the hash of the envelope's `e`, so this text must equal the one that
  // `envelope` fills in.
  const sealed = createHash('sha256').update('sealed').digest('hex')

  /** Returns the first nonce that pays for a knock, or the first that does not. */
  function solve(epoch: number, pays = true): { epoch: number; nonce: string } {
    for (let nonce = 0; ; nonce++) {
      const work = `kiv-knock-v1:${owner.chat}:${epoch}:${sealed}:${nonce}`
      // Two zero hex digits are 8 zero bits, which matches the difficulty that the test sets.
      // Changing one requires changing the other.
      if (createHash('sha256').update(work).digest('hex').startsWith('00') === pays)
        return { epoch, nonce: String(nonce) }
    }
  }

  // The relay accepts work up to 5 epochs old, so `epoch - 5` sits on the limit and `epoch - 7`
  // lies beyond it. The last row pays correctly, so only the switch can cause its rejection.
  test.each<[string, (epoch: number) => object | undefined, string, string]>([
    ['with valid proof of work', (epoch) => solve(epoch), '', 'ack'],
    ['with work for a recent epoch', (epoch) => solve(epoch - 5), '', 'ack'],
    ['with expired work', (epoch) => solve(epoch - 7), '', 'knock_underpaid'],
    ['without work', () => undefined, '', 'knock_underpaid'],
    ['with a wrong nonce', (epoch) => solve(epoch, false), '', 'knock_underpaid'],
    ['while knocks are disabled', solve, 'knock_disabled', 'knock_disabled'],
  ])('acknowledges or rejects a knock: %s', async (_, pay, knocks, answer) => {
    relay.set({ difficulty: 8, knocks })
    const boris = await connect('boris')
    await boris.prove([owner])
    boris.send('subscribe', { chatId: owner.chat })
    await boris.next('subscribed')

    // Anna never authenticates for the mailbox: a paid knock is accepted without that.
    const anna = await connect('anna')
    anna.send('knock_probe', { chatId: owner.chat })
    const { epoch, difficulty } = await anna.payload('knock_terms')
    expect(difficulty).toBe(8)
    anna.sendText(envelope('1', { c: owner.chat, route: 'knock', pow: pay(epoch) }))
    const accepted = answer === 'ack'
    const { body } = await anna.next(accepted ? 'ack' : 'error')
    expect(body).toMatchObject(
      accepted ? { eventId: '1' } : { code: answer, id: '1', chatId: owner.chat },
    )
    // The relay broadcasts in the same step that acknowledges, so once Anna has her answer, an
    // accepted knock is already ahead of Boris's pong.
    expect(await received(boris)).toEqual(accepted ? ['envelope 1'] : [])
  })

  test('does not let the knock route bypass pool authentication for an ordinary chat', async () => {
    const anna = await connect('anna')
    // The chat's slug is "dev" and does not start with "__v", so isKnock is false and the usual
    // pool check applies.
    anna.sendText(envelope('1', { route: 'knock' }))
    expect((await anna.next('error')).body.code).toBe('pool_auth_required')
  })
})

test('reports presence changes, pages the watch list and shares presence across relays', async () => {
  const second = await start({ beside: relay.url })
  const hashes = ['a', 'b', 'c'].map((letter) => letter.repeat(16))
  const [a, b, c] = hashes as [string, string, string]
  // Affects the first relay only. Clara's relay keeps its own switches, which is why her single
  // pong covers the whole list.
  relay.set({ piece: 2 })
  const anna = await connect('anna')
  const boris = await connect('boris')
  const clara = await connect('clara', second)
  const ping = async (visitor: RawClient, presence: { h?: string; w?: string[] }) => {
    // Leaving out `w` keeps the previous watch list and its cursor, while leaving out `h` hides
    // the client.
    visitor.send('ping', { p: 'pool', t1: 7, ...presence })
    const { on, c: position } = await visitor.payload('pong')
    return { on, c: position }
  }

  expect(await ping(anna, { h: a })).toEqual({})
  // The page covers entries 0 and 1, of which only `a` is online, and the next pong continues at
  // 2.
  expect(await ping(anna, { h: a, w: hashes })).toEqual({ on: [a], c: 2 })
  expect(await ping(boris, { h: b, w: hashes })).toEqual({ on: [a, b], c: 2 })
  expect(await ping(clara, { h: c, w: hashes })).toEqual({ on: hashes, c: 0 })
  // Both updates have been queuing since Anna's last ping. Another ping before this line would
  // discard them, because waiting for a pong drops all earlier messages.
  const came = [await anna.payload('presence_update'), await anna.payload('presence_update')]
  expect(came).toMatchObject([
    { h: b, on: true },
    { h: c, on: true },
  ])
  // Both relays take update times from the hub they share, so the order holds across relays even
  // within one clock tick.
  expect(came[1]!.ts).toBeGreaterThan(came[0]!.ts!)
  // Without a new list, this pong resumes at entry 2, finds `c` and wraps the cursor to 0.
  expect(await ping(anna, { h: a })).toEqual({ on: [c], c: 0 })

  // A user with a second device goes offline only when the last device does.
  const tablet = await connect('tablet')
  await ping(tablet, { h: c })
  clara.close()
  // 1005 means that the close frame carried no status code.
  expect(await clara.closed()).toBe(1005)
  // A ping without a hash hides the tablet, the last connection online under `c`, so only now are
  // the watchers told.
  await ping(tablet, {})
  expect(await anna.payload('presence_update')).toMatchObject({ h: c, on: false })

  // An empty pool withdraws the client's presence from its other pools, which turns `b` off.
  boris.send('ping', { p: '', t1: 1 })
  expect(await anna.payload('presence_update')).toMatchObject({ h: b, on: false })
  expect(await boris.payload('pong')).not.toHaveProperty('on')
})

test('relays in one cluster share chats and list each other as peers', async () => {
  const second = await start({ beside: relay.url })
  const anna = await enter('anna')
  const boris = await (await connect('boris', second)).enter(CHAT)
  boris.sendText(envelope('1'))
  expect((await anna.next('envelope')).id).toBe('1')
  anna.send('peers_request', {})
  // The peer's address is combined with the path of the client that asks, so Anna gets an endpoint
  // under her own name.
  expect(await anna.payload('peers')).toMatchObject({
    peers: [{ endpoints: [second.url.replace('/ws', '/anna/peer')] }],
  })
})

describe('fault-injection rules', () => {
  const all = ['envelope 1', 'envelope 2', 'envelope 3']
  test.each<[RuleMatch, RuleAction, string[]]>([
    [{}, 'drop', []],
    [{ client: 'anna' }, 'drop', all],
    [{ type: 'envelope', times: 1 }, 'drop', all.slice(1)],
    [{ chat: CHAT, id: '2' }, 'twice', ['envelope 1', 'envelope 2', 'envelope 2', 'envelope 3']],
    [{ cl: 'q' }, 'evict', all.slice(0, 2)],
    [{ id: '1' }, { delay: 20 }, ['envelope 2', 'envelope 3', 'envelope 1']],
    [{ id: '1' }, { delay: [20, 30] }, ['envelope 2', 'envelope 3', 'envelope 1']],
    [{ id: '1' }, { set: { id: 'other' } }, ['envelope other', ...all.slice(1)]],
    [{ id: '1' }, { damage: 'id' }, ['envelope a', ...all.slice(1)]],
    [
      { id: '1' },
      { instead: { type: 'error', payload: { code: 'busy' } } },
      ['error', ...all.slice(1)],
    ],
  ])('a rule matching %j applies the action %j', async (match, action, expected) => {
    const anna = await enter('anna')
    const boris = await enter('boris')
    // A row's own `client` overrides "boris". The row for Anna therefore affects only what is sent
    // to her, and Boris still receives everything.
    const remove = relay.rule({ client: 'boris', ...match }, action)
    anna.sendText(envelope('1'))
    anna.sendText(envelope('2'))
    anna.sendText(envelope('3', { cl: 'q' }))
    await relay.seen({ dir: 'in', id: '3' })
    // Outlasts the longest delay in the table, 30 ms, so that held envelopes arrive before the
    // pong.
    await new Promise((later) => setTimeout(later, 50))
    // Must precede the ping, since a rule that drops everything for Boris would swallow his pong
    // too and `received` would never return.
    remove()
    expect(await received(boris)).toEqual(expected)
  })
})

describe('relay switches', () => {
  test('stalled: never completes the WebSocket handshake', async () => {
    relay.set({ stalled: true })
    const anna = call('anna')
    const opened = anna.opened()
    const waited = new Promise((resolve) => setTimeout(resolve, 50, 'still waiting'))
    expect(await Promise.race([opened, waited])).toBe('still waiting')
    await relay.stop()
    // 1006 is what a client reports when the connection ends without a close frame.
    await expect(opened).rejects.toThrow('1006')
  })

  test('replayMs: replays envelopes to new subscribers, except sync frames', async () => {
    relay.set({ replayMs: 10_000 })
    const anna = await enter('anna')
    anna.sendText(envelope('1'))
    anna.sendText(envelope('2', { cl: 'a' }))
    anna.sendText(envelope('3'))
    // Makes sure that the relay has processed all three envelopes before Boris subscribes, so he
    // can only get them by replay.
    await received(anna)
    const boris = await enter('boris')
    expect(await received(boris)).toEqual(['envelope 1', 'envelope 3'])
    // With a window of 0, any kept envelope counts as expired at once.
    relay.set({ replayMs: 0 })
    expect(await received(await enter('clara'))).toEqual([])
  })

  test('clockShift: shifts the timestamps in pongs', async () => {
    relay.set({ clockShift: 3_600_000_000 })
    const anna = await connect('anna')
    anna.send('ping', { p: '', t1: 5 })
    const { t1, t2, t3 } = await anna.payload('pong')
    expect([t1, t3]).toEqual([5, t2])
    // The shift is one hour in microseconds. Divided by 1000 it is 3,600,000 ms, and the bound
    // leaves 10 seconds for delays.
    expect(t2! / 1000 - Date.now()).toBeGreaterThan(3_590_000)
  })

  test.each([
    [false, 1001],
    [true, 1006],
  ])('cut: disconnects a client and rejects it for a while (abrupt: %s)', async (abrupt, code) => {
    const anna = await connect('anna')
    const now = Date.now()
    // Without fake timers enabled, this changes only the date, so the timers and sockets keep
    // running normally.
    vi.setSystemTime(now)
    onTestFinished(() => void vi.useRealTimers())
    relay.client('anna').cut({ abrupt, outMs: 1000 })
    expect(await anna.closed()).toBe(code)
    await expect(connect('anna')).rejects.toThrow('1006')
    // The ban applies to the named client, not to the relay as a whole.
    await connect('boris')
    // Moves the clock exactly to the end of the ban, where Anna must be admitted again.
    vi.setSystemTime(now + 1000)
    await connect('anna')
  })

  test('pause: stops reading from a client until it is resumed', async () => {
    const anna = await connect('anna')
    relay.client('anna').pause()
    anna.send('ping', { p: '', t1: 1 })
    // Nothing has been recorded for Anna yet, so any frame read despite the pause would make this
    // resolve instead of timing out.
    await expect(relay.seen({ client: 'anna' }, 50)).rejects.toThrow('50 ms')
    relay.client('anna').resume()
    await anna.next('pong')
  })

  test('withdraw: revokes a pool and drops the subscriptions in it', async () => {
    const anna = await enter('anna')
    const boris = await enter('boris')
    relay.client('boris').withdraw((await credentialOf(DEVELOPMENT_POOL)).poolId)
    anna.sendText(envelope('1'))
    // Anna's pong shows that the first envelope has been broadcast, so its absence at Boris is due
    // to the withdrawal and not to timing.
    await received(anna)
    boris.sendText(envelope('2'))
    expect(await received(boris)).toEqual(['error 2'])
  })

  test('send: delivers arbitrary frames and malformed text', async () => {
    const anna = await connect('anna')
    relay.client('anna').send({ type: 'event', payload: { type: 'news', chatId: CHAT } })
    relay.client('anna').send('{"half')
    expect((await anna.next('event')).body).toEqual({ type: 'news', chatId: CHAT })
    // Text that cannot be parsed gets an empty type, so that is what to wait for.
    expect((await anna.next('')).text).toBe('{"half')
  })

  test('tellEvicted: lists the first evicted envelopes individually and summarizes the rest by chat', async () => {
    const anna = await enter('anna')
    relay.rule({ type: 'envelope' }, 'evict')
    // The times are out of order on purpose. "at 4" is listed on its own, and of the remaining 3,
    // 2 and 5 the summary gives the lowest, not the first or the count.
    for (const ts of [4, 3, 2, 5]) anna.sendText(envelope(`at ${ts}`, { ts }))
    await received(anna)
    relay.client('anna').tellEvicted(1)
    expect(await anna.payload('evicted')).toMatchObject({
      frames: 4,
      lost: [{ c: CHAT, id: 'at 4', ts: 4 }],
      folded: { [CHAT]: 2 },
    })
  })
})

test('keeps the connection open after malformed input', async () => {
  const anna = await connect('anna')
  // None of these may be answered. "constructor" would be found by a careless property lookup, and
  // the last one names no chat to subscribe to.
  const bad = ['{"v":3', 'null', '7', '[]', '{"type":"constructor"}', '{"type":"subscribe"}']
  for (const text of bad) anna.sendText(text)
  expect(await received(anna)).toEqual([])
  anna.sendText('{"type":"pool_auth_request","payload":{"poolIds":"all"}}')
  expect(await anna.payload('pool_challenge')).toEqual({ challenges: {} })
  anna.sendText('{"type":"pool_proof","payload":{"proofs":"all"}}')
  expect(await anna.payload('pool_authorized')).toEqual({ results: {} })
  // A hash that is not a string counts as hidden, and a watch list that is not an array is
  // ignored, so the pong has no page.
  anna.sendText('{"type":"ping","payload":{"p":"pool","h":[],"w":"all"}}')
  expect(await anna.payload('pong')).not.toHaveProperty('on')
  expect(relay.frames.slice(0, bad.length).map(({ text }) => text)).toEqual(bad)
})

test('takes a client as gone whose line has died', async () => {
  // Fakes only intervals, so the test can advance them by hand while timeouts and network traffic
  // stay real.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const proxy = await startTcpProxy(relay.url)
  onTestFinished(proxy.stop)
  const anna = await connect('anna')
  // `call` reads nothing but `url`, so this partial object can stand for a relay. Only Boris goes
  // through the proxy, which leaves Anna's line working.
  const boris = await call('boris', { url: proxy.url } as Relay).opened()
  const [a, b] = ['a'.repeat(16), 'b'.repeat(16)]
  const whoIsOn = async () => {
    anna.send('ping', { p: 'pool', h: a, w: [a, b], t1: 1 })
    return (await anna.payload('pong')).on
  }
  boris.send('ping', { p: 'pool', h: b, t1: 1 })
  await boris.next('pong')
  expect(await whoIsOn()).toEqual([a, b])

  proxy.freeze()
  vi.advanceTimersByTime(15_000)
  // Anna has answered the probe by the first pong, and the relay has read that by the second.
  for (let round = 0; round < 2; round++) expect(await whoIsOn()).toEqual([a, b])
  // By this second interval Boris has left a probe unanswered, so the relay drops him and Anna
  // learns that `b` is offline.
  vi.advanceTimersByTime(15_000)
  expect(await anna.payload('presence_update')).toMatchObject({ h: b, on: false })
})

test('restarts on the same port after a stop', async () => {
  const anna = await connect('anna')
  const { url } = relay
  await relay.stop()
  expect(await anna.closed()).toBe(1001)
  await expect(connect('anna')).rejects.toThrow()
  await relay.start()
  // Clients that kept the old address must be able to reconnect, so the port may not change.
  expect(relay.url).toBe(url)
  await enter('anna')
})

test('uses the next port when the requested one is taken', async () => {
  const port = Number(new URL(relay.url).port)
  const next = await start({ port })
  // Not pinned to the port directly after, since that one may be in use as well.
  expect(Number(new URL(next.url).port)).toBeGreaterThan(port)
})
