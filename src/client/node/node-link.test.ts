/*
 * Runs pages against a live LocalNode and checks how the link is opened, locked, broken and
 * restored. The gate puts its questions as states, such as uninitialized, sealed or
 * unknown-client; a test waits for a state and then supplies the answer. Tests that need a working
 * node call setUp on a first page before anything else. Pages that share a key store are tabs of
 * one known client, while those opened without it are met as new devices. A restart seals the
 * vault again, so a page needs a device key to get back in without a question.
 */
import { get, type IncomingMessage } from 'node:http'
import { WebSocket as WebSocketClient } from 'ws'
import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import { LocalNode, type NodeOptions } from '@dev/node/node'
import { DeviceKey } from '@dev/node/vault/device-key'
import { connectPage, memoryKeys, type PageOptions } from '@test/support/node-page'
import { until } from '@test/support/until'
import { whenAnnounced } from '../contract/when-announced'
import type { ChatRow } from '../contract/views'
import { SealedChannel } from './link/sealed-channel'
import type { NodeGateAnswer, NodeGateState } from './session/gate'

// The page's side of the link meets a node that was written separately, from the same description.

const PASSWORD = 'correct horse'

// The spies on console and on SealedChannel.prototype are shared by the whole module and would
// otherwise reach into later tests.
afterEach(() => void vi.restoreAllMocks())

async function startNode(options?: NodeOptions): Promise<LocalNode> {
  const node = new LocalNode(options)
  node.content.setState('chats', { chats: [chat('a'), chat('b')] })
  // The id is made from the text, so a test can tell from the answer that the node has read the
  // very message that was sent.
  node.content.setAnswer('send', ({ text }) => ({ message: `id of ${String(text)}` }))
  await node.start()
  onTestFinished(() => node.stop())
  return node
}

const chat = (id: string, title = `chat ${id}`) => ({ id, title })

/** A page behind the node, which does not answer its questions by itself. */
function openPage(node: LocalNode, options?: PageOptions) {
  const connected = connectPage(node, options)
  onTestFinished(connected.close)
  const { gate, client } = connected
  // Collects the states that the page passes through, so that a test can also assert that a
  // question was not asked on the way.
  const states: NodeGateState[] = []
  gate.onChange((state) => states.push(state))
  // Gains one entry for each delivery of the chats: its length counts deliveries, and its last
  // entry is what the page shows now.
  const titles: string[][] = []
  void whenAnnounced(client).then(() =>
    client.watch('chats', {}, (chats: ChatRow[]) => titles.push(chats.map(({ title }) => title))),
  )
  // Matches just the members given and polls the current state, so a state that has already passed
  // is not found here; look in states for those.
  const isAt = async (state: Partial<NodeGateState> & { refusal?: object }) => {
    await until(() => expect(gate.state()).toMatchObject(state))
  }
  const page = {
    ...connected,
    states,
    titles,
    isAt,
    send: (text: string) => client.command('send', { chat: 'a', text }),
    /** Waits for the question, and answers it. */
    async answer(kind: NodeGateState['kind'], answer: NodeGateAnswer) {
      await isAt({ kind })
      gate.supply(answer)
    },
    // Initializing returns undefined when nothing was refused. Waiting for the titles as well
    // means that the first delivery is done, so tests can count later ones from there.
    async setUp() {
      await isAt({ kind: 'uninitialized' })
      expect(await gate.initialize(PASSWORD)).toBeUndefined()
      await until(() => expect(titles.at(-1)).toEqual(['chat a', 'chat b']))
    },
    /** Tries to open the node, and returns the state after the attempt. */
    async attempt(answer: NodeGateAnswer) {
      // States are compared by identity, so a second refusal of the same kind is still noticed as
      // a new state. It has to be read before supply, or a quick answer could be taken for the old
      // state.
      const asked = gate.state()
      gate.supply(answer)
      return until(() => {
        const state = gate.state()
        if (state === asked || state.kind === 'connecting') throw new Error('still waiting')
        return state
      })
    },
  }
  return page
}

/**
 * The const assertion keeps kind a literal, which the union of gate answers needs.
 */
const password = { kind: 'password', password: PASSWORD } as const

it('accepts sockets from the app alone, and survives any request', async () => {
  const node = await startNode({ origin: 'https://app.test' })
  const url = node.endpoint().url!
  const outcomeOf = (origin: string) =>
    new Promise<string>((resolve) => {
      const socket = new WebSocketClient(url, { origin })
      // A message from the node proves that the socket was let in, and closing it then leads to
      // the accepted outcome.
      socket.on('message', () => socket.close())
      socket.on('close', () => resolve('accepted'))
      // A refused handshake raises an error before the close. The first resolve wins, so the
      // message with the status is what comes out.
      socket.on('error', ({ message }) => resolve(message))
    })
  expect(await outcomeOf('https://app.test')).toBe('accepted')
  expect(await outcomeOf('https://elsewhere.test')).toContain('401')
  // Browsers send the text null as the origin of sandboxed frames and other opaque origins, so it
  // must not pass for a missing one.
  expect(await outcomeOf('null')).toContain('401')

  // The path // cannot be parsed as a URL even with a base. The 403 shows that the server answers
  // such a request instead of failing on it.
  const { statusCode } = await new Promise<IncomingMessage>((resolve) =>
    get({ port: new URL(url).port, path: '//' }, resolve),
  )
  expect(statusCode).toBe(403)
})

it('sets an empty node up, and opens it again without a question', async () => {
  const node = await startNode()
  const keys = memoryKeys()
  const first = openPage(node, { keys })
  await first.isAt({ kind: 'uninitialized' })
  expect(await first.gate.initialize('short')).toEqual({ code: 'weak_password' })
  await first.setUp()
  expect(await first.send('secret')).toEqual({ ok: true, value: { messageId: 'id of secret' } })

  // The same key store makes this page one that the node already knows, so it opens without asking
  // for a password.
  const second = openPage(node, { keys })
  await second.isAt({ kind: 'open' })
  expect(second.states.map(({ kind }) => kind)).not.toContain('unknown-client')
  expect([...first.log, ...second.log]).toEqual([])
  const sealed = JSON.stringify(node.recorded)
  // Covers both directions of the recorded traffic: the password and the message come from the
  // page, the chat title comes from the node.
  for (const secret of [PASSWORD, 'secret', 'chat a']) expect(sealed).not.toContain(secret)
})

it('opens a node that it knows also while the disk is full', async () => {
  const node = await startNode()
  const keys = memoryKeys()
  await openPage(node, { keys }).setUp()
  // Loading still works through the copied store and just saving fails, as it does in a browser
  // whose quota is used up.
  const save = () => Promise.reject(new DOMException('No space left', 'QuotaExceededError'))
  await openPage(node, { keys: { ...keys, save } }).isAt({ kind: 'open' })
})

it('tells the slower of two new pages that the node was set up, and then asks it to log in', async () => {
  const node = await startNode()
  const [fast, slow] = [openPage(node), openPage(node)]
  // The slow page must have seen the empty node before the fast one sets it up; otherwise it would
  // be asked to log in at once, and its initialize would not be tested.
  await slow.isAt({ kind: 'uninitialized' })
  await fast.setUp()
  expect(await slow.gate.initialize('another password')).toEqual({ code: 'initialized' })
  await slow.answer('unknown-client', password)
  await slow.isAt({ kind: 'open' })
})

it('lets a new device in by password, by PIN and as an orphan', async () => {
  const node = await startNode()
  const owner = openPage(node)
  await owner.setUp()
  const pin = { password: PASSWORD, pin: '2468' }
  expect(await owner.session.vault('vault.pin', pin)).toMatchObject({ ok: true })

  const byPassword = openPage(node)
  await byPassword.isAt({ kind: 'unknown-client', pin: true })
  const wrong = await byPassword.attempt({ kind: 'password', password: 'wrong' })
  expect(wrong).toMatchObject({ refusal: { code: 'bad_password', retryAfterMs: 1000 } })
  // The right password is refused too, because the wrong one has started a wait of 1000 ms. The
  // PIN is tried from another page, which this wait does not hold up.
  expect(await byPassword.attempt(password)).toMatchObject({ refusal: { code: 'wait' } })
  const byPin = openPage(node)
  await byPin.answer('unknown-client', { kind: 'pin', pin: '2468' })
  await byPin.isAt({ kind: 'open' })

  // The restart seals the vault, so the next page meets the sealed question. Its password both
  // opens the vault and lets in a device that the node does not know.
  await node.restart()
  node.vault.acceptsOrphans = true
  const orphan = openPage(node)
  await orphan.answer('sealed', password)
  await orphan.isAt({ kind: 'open' })
  expect(orphan.states.map(({ kind }) => kind)).not.toContain('unknown-client')
})

it('opens a sealed vault with the device key, and with the password once that is stale', async () => {
  const node = await startNode()
  const keys = memoryKeys()
  const page = openPage(node, { keys, device: new DeviceKey() })
  await page.setUp()
  await node.restart()
  // One delivery comes from the setup and one from after the restart, so two show that the device
  // key has opened the vault without help.
  await until(() => expect(page.titles).toHaveLength(2))
  expect(page.states.map(({ kind }) => kind)).not.toContain('sealed')
  // An open page would reconnect after the next restart and unseal the vault with its own device
  // key before the reinstalled one could find it sealed.
  page.close()

  await node.restart()
  // The client keys are the old ones but the device key is new, so the node knows the page and yet
  // cannot open its seal with that key.
  const reinstalled = openPage(node, { keys, device: new DeviceKey() })
  await reinstalled.isAt({
    kind: 'sealed',
    methods: ['password', 'device'],
    refusal: { code: 'device_key_stale' },
  })
  reinstalled.gate.supply(password)
  await reinstalled.isAt({ kind: 'open' })
})

it.each(['device key', 'password'])(
  'opens in all tabs after a restart once the %s has opened the node in one',
  async (method) => {
    const node = await startNode()
    const options = {
      keys: memoryKeys(),
      ...(method === 'device key' && { device: new DeviceKey() }),
    }
    const page = openPage(node, options)
    await page.setUp()
    const other = openPage(node, options)
    // The second tab must be connected before the restart, as the test is about tabs that live
    // through it.
    await until(() => expect(other.titles).toHaveLength(1))
    await node.restart()
    // With a device key nobody is asked. With a password both tabs meet the sealed vault, but just
    // the first is given an answer.
    if (method === 'password') {
      await other.isAt({ kind: 'sealed' })
      await page.answer('sealed', password)
    }
    // A second delivery in the other tab shows that it has opened as well, without a password of
    // its own.
    for (const tab of [page, other]) await until(() => expect(tab.titles).toHaveLength(2))
  },
)

it('opens an older seal, and asks for the password that it lacked', async () => {
  const node = await startNode()
  const device = new DeviceKey()
  const old = openPage(node)
  await old.setUp()
  old.close()
  node.vault.makeLegacy(device)

  const page = openPage(node, { device })
  // A refused password leaves the question open, so the next answer can be supplied without a new
  // connection.
  await page.answer('needs-password', { kind: 'set-password', password: 'short' })
  await page.isAt({ refusal: { code: 'weak_password' } })
  page.gate.supply({ kind: 'set-password', password: PASSWORD })
  await page.isAt({ kind: 'open' })
  expect(node.vault.methods).toContain('password')
})

it('offers only a wipe when nothing can open the vault, and starts anew after it', async () => {
  const node = await startNode()
  const page = openPage(node)
  await page.setUp()
  const key = node.vault.key.publicKey
  node.vault.removePassword()
  await node.restart()
  await page.isAt({ kind: 'sealed', methods: [] })
  // Reconnecting leads back to the same sealed vault, which shows that it cannot get round the
  // lack of methods. After the wipe, setUp passes only if the node reports itself uninitialized.
  page.gate.supply({ kind: 'reconnect' })
  await page.isAt({ kind: 'connecting' })
  await page.answer('sealed', { kind: 'wipe' })
  await page.setUp()
  expect(node.vault.key.publicKey).not.toBe(key)
  // The wipe gave the node a new key, but the page asked for it, so it must not warn about a
  // changed node.
  expect(page.states.map(({ kind }) => kind)).not.toContain('node-changed')
})

it('asks before it trusts a node with another key, and sends it nothing that was waiting', async () => {
  const node = await startNode()
  const page = openPage(node)
  await page.setUp()
  await node.changeKey()
  await page.isAt({ kind: 'node-changed' })
  // Not awaited here, because the gate still has to be answered. The command is given while the
  // page doubts the node, and must end as refused instead of reaching the node once it is
  // accepted.
  const answer = page.send('for the other node')
  page.gate.supply({ kind: 'forget' })
  await page.answer('unknown-client', password)
  await page.isAt({ kind: 'open' })
  expect(await answer).toMatchObject({ ok: false, code: 'sealed' })
})

it('hides everything while the node is locked, in all tabs, until one of them unlocks it', async () => {
  const node = await startNode()
  const keys = memoryKeys()
  const page = openPage(node, { keys })
  await page.setUp()
  await page.session.vault('vault.pin', { password: PASSWORD, pin: '2468' })
  const other = openPage(node, { keys })
  await until(() => expect(other.titles).toHaveLength(1))

  expect(await page.session.vault('vault.lock', {})).toMatchObject({ ok: true })
  await page.isAt({ kind: 'locked', pin: true, pinClosed: false })
  await other.isAt({ kind: 'locked' })
  expect(await page.send('locked')).toMatchObject({ ok: false, code: 'sealed' })
  // Counted while locked, before the chats change. The same count after all the failed attempts
  // shows that nothing was delivered in between.
  const shown = page.titles.length
  node.content.setState('chats', { chats: [chat('c')] })

  // Misses 1 to 4 give bad_pin and leave the PIN usable; the fifth gives pin_closed, and from then
  // on a password is needed.
  for (let miss = 1; miss <= 5; miss++) {
    const code = miss < 5 ? 'bad_pin' : 'pin_closed'
    const state = await page.attempt({ kind: 'pin', pin: '0000' })
    expect(state).toMatchObject({ refusal: { code }, pinClosed: miss === 5 })
  }
  const refused = await page.attempt({ kind: 'password', password: '' })
  expect(refused).toMatchObject({ refusal: { code: 'password_required' }, pinClosed: true })
  expect(page.titles).toHaveLength(shown)
  page.gate.supply(password)
  // The password was supplied in one tab, yet both must open and catch up with the change made
  // during the lock.
  for (const tab of [page, other]) {
    await tab.isAt({ kind: 'open' })
    await until(() => expect(tab.titles.at(-1)).toEqual(['chat c']))
    expect(await tab.send('open')).toMatchObject({ ok: true })
  }
})

it('locks after a time without activity, and revokes a device', async () => {
  const node = await startNode()
  const page = openPage(node)
  await page.setUp()
  const run = (command: string, params: object) => page.session.vault(command, params)
  // 0.001 minutes are 60 ms, so the lock comes within the test. It is switched on last, as it
  // could otherwise lock the page during the earlier steps.
  const idle = { enabled: true, minutes: 0.001 }
  expect(await run('vault.idleLock', idle)).toMatchObject({ ok: false, code: 'no_pin' })

  const guest = openPage(node)
  await guest.answer('unknown-client', password)
  await guest.isAt({ kind: 'open' })
  const clients: { id: string; self: boolean }[][] = []
  page.session.observe('access', (state) => clients.push((state as { clients: [] }).clients))
  await until(() => expect(clients.at(-1)).toHaveLength(2))
  // The page that observes is marked as self, so the other entry is the guest. Its id is known
  // only from this list.
  const { id } = clients.at(-1)!.find(({ self }) => !self)!
  const revocation = { client: id, password: PASSWORD }
  expect(await run('access.revoke', revocation)).toMatchObject({ ok: true })
  await guest.isAt({ kind: 'unknown-client' })
  await until(() => expect(clients.at(-1)).toHaveLength(1))

  await run('vault.pin', { password: PASSWORD, pin: '2468' })
  expect(await run('vault.idleLock', idle)).toMatchObject({ ok: true })
  await page.isAt({ kind: 'locked' })
})

it.each(['damaged', 'doubled', 'skipped', 'open'] as const)(
  'drops the link over a frame that is %s, and recovers',
  async (fault) => {
    const node = await startNode()
    const page = openPage(node)
    await page.setUp()
    node.spoilNext(fault)
    node.content.setState('chats', { chats: [chat('a', 'renamed')] })
    // A second change makes sure that a frame follows the spoiled one, since a lost frame can be
    // noticed only by its successor.
    node.content.setState('chats', { chats: [chat('a', 'renamed again')] })
    await until(() => expect(page.titles.at(-1)).toEqual(['renamed again']))
    // Exactly one entry: the fault is reported once, and the recovery adds no further trouble.
    await until(() => expect(page.log).toHaveLength(1))
    expect(await page.send('after')).toMatchObject({ ok: true })
  },
)

it('tells a node nothing that cannot prove its key', async () => {
  const node = await startNode()
  // Set before the page connects, so that the very first handshake already carries the forged
  // proof.
  node.set({ forges: true })
  const page = openPage(node)
  await until(() => expect(page.log).toEqual(['подпись узла над обменом не сошлась']))
  expect(node.recorded.filter(({ from }) => from === 'page')).toEqual([])
})

it('sends once what was written while the node restarted on another port', async () => {
  const node = await startNode()
  // The device key lets the page back in after the restart without a question, so the waiting
  // command can go out by itself.
  const page = openPage(node, { device: new DeviceKey() })
  await page.setUp()
  const before = node.endpoint()
  await node.stop()
  await page.isAt({ kind: 'connecting' })
  const answer = page.send('meanwhile')
  await node.restart()
  expect(node.endpoint()).not.toEqual(before)
  expect(await answer).toEqual({ ok: true, value: { messageId: 'id of meanwhile' } })
  // One frame means that the command was neither lost nor repeated, although it was given while no
  // node was there.
  expect(node.received.filter((frame) => frame.do === 'send')).toHaveLength(1)
})

it('sends a change again that the node has lost, before later ones, but not to another node', async () => {
  const node = await startNode()
  const titles: unknown[] = []
  node.content.setAnswer('chat.meta', ({ title }) => {
    titles.push(title)
    // The first Coffee stays unanswered, its repeat is the second call and succeeds, and Tea is
    // answered at any place. Secret comes fourth and hangs again.
    return titles.length === 2 || title === 'Tea' ? {} : new Promise(() => {})
  })
  const page = openPage(node, { device: new DeviceKey() })
  await page.setUp()
  const rename = (title: string) => page.client.command('chat.meta', { chat: 'a', title })
  const lost = rename('Coffee')
  await until(() => expect(titles).toHaveLength(1))
  await node.stop()
  await page.isAt({ kind: 'connecting' })
  const later = rename('Tea')
  await node.restart()
  expect([await lost, await later]).toMatchObject([{ ok: true }, { ok: true }])
  // The repeat of the lost change stands before the later one; the other way round, the chat would
  // end up with the older title.
  expect(titles).toEqual(['Coffee', 'Coffee', 'Tea'])

  const secret = rename('Secret')
  // The node must have received Secret before its key changes, so that this is a change without an
  // answer and not one that was still waiting to be sent.
  await until(() => expect(titles).toHaveLength(4))
  await node.changeKey()
  await page.answer('node-changed', { kind: 'forget' })
  await page.answer('unknown-client', password)
  await page.isAt({ kind: 'open' })
  expect(await secret).toMatchObject({ code: 'timeout' })
  expect(await page.send('after')).toMatchObject({ ok: true })
  // Checked after another command has been answered, so a repeat sent ahead of that command would
  // have been counted as a fifth title.
  expect(titles).toHaveLength(4)
})

it('sends a lost change again before the page tells the node what holds now', async () => {
  const node = await startNode()
  const titles: unknown[] = []
  node.content.setAnswer('chat.meta', ({ title }) => {
    titles.push(title)
    return titles.length > 1 ? {} : new Promise(() => {})
  })
  const page = openPage(node, { device: new DeviceKey() })
  await page.setUp()
  const rename = (title: string) => page.client.command('chat.meta', { chat: 'a', title })
  void rename('Old')
  await until(() => expect(titles).toHaveLength(1))
  // Registered after the page has first opened, so it fires on the return after the restart. Its
  // title must land after the repeated one, or the old name would win.
  page.client.onReopen(() => void rename('New'))
  await node.stop()
  await page.isAt({ kind: 'connecting' })
  await node.restart()
  await until(() => expect(titles).toEqual(['Old', 'Old', 'New']))
})

it('sends nothing later that the user has cancelled while the node was away', async () => {
  const node = await startNode()
  node.content.setAnswer('chat.join', () => ({ chat: 'tea' }))
  const page = openPage(node, { device: new DeviceKey() })
  await page.setUp()
  await node.stop()
  await page.isAt({ kind: 'connecting' })
  const card = new AbortController()
  const join = () =>
    page.client.command('chat.join', { link: 'tea', avatarId: '' }, { signal: card.signal })
  const waiting = join()
  card.abort()
  const refused = { ok: false, code: 'cancelled' }
  // The first join was already waiting when the signal was aborted; the second starts with a
  // signal that is aborted before the call. Both end the same way.
  expect([await waiting, await join()]).toMatchObject([refused, refused])
  const next = page.send('afterwards')
  await node.restart()
  expect(await next).toMatchObject({ ok: true })
  // The later message has been answered by now, so the reopened link has carried commands and the
  // join was not among them.
  expect(node.received.filter((frame) => frame.do === 'chat.join')).toEqual([])
})

it('connects again if the node closes the link while the page still works through its frames', async () => {
  const node = await startNode()
  const page = openPage(node)
  await page.setUp()
  const open = vi.spyOn(SealedChannel.prototype, 'open')
  let release = () => {}
  // Holds up a single frame until release is called; the calls after it run the real method again.
  open.mockImplementationOnce(() => new Promise<void>((resolve) => (release = resolve)))
  node.content.setState('chats', { chats: [chat('a', 'renamed')] })
  await until(() => expect(open).toHaveBeenCalled())
  // The hello is sent in the clear and starts with this text, so it can be counted in the recorded
  // traffic as one per connection.
  const hellos = () => node.recorded.filter(({ text }) => text.startsWith('{"hello"')).length
  const before = hellos()
  node.cut()
  // The new hello must come while the old frame is still held, which shows that reconnecting does
  // not wait for it.
  await until(() => expect(hellos()).toBeGreaterThan(before))
  const answer = page.send('in between')
  release()
  await until(() => expect(page.titles.at(-1)).toEqual(['renamed']))
  expect(await answer).toMatchObject({ ok: true })
  // One more hello than before: the old frame, finished late, has not made the page drop the new
  // link.
  expect([page.log, hellos()]).toEqual([[], before + 1])
})

it('gives up a node that hangs', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const node = await startNode()
  const page = openPage(node)
  await page.setUp()
  node.set({ hangs: true })
  expect(await page.client.checkLink(50)).toBe('dead')
  node.set({ hangs: false })
  // Cuts the hung link, so that the second check runs on a fresh connection to a node that answers
  // again.
  node.cut()
  await page.isAt({ kind: 'open' })
  expect(await page.client.checkLink(5000)).toBe('alive')
})

it('connects again if the node hangs before it has let the page in', async () => {
  const node = await startNode()
  // A short limit, so the test does not have to sit out the usual one.
  const page = openPage(node, { silenceLimitMs: 1000 })
  await page.setUp()
  // Hanging is set before the cut, so it is the handshake of the next connection that stays
  // unanswered.
  node.set({ hangs: true })
  node.cut()
  await until(() => expect(page.log).toContain('узел не ответил на рукопожатие'))
  node.set({ hangs: false })
  await page.isAt({ kind: 'open' })
})

it('keeps the same rows through patches as through a snapshot, also after a wrong number', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const node = await startNode()
  const page = openPage(node)
  await page.setUp()
  let random = 7
  // A fixed seed gives the same steps in each run, so a failure can be repeated. From 7 the first
  // value is 337897, which leaves 1 for a limit of 3 and skips the removal; the next leaves 0, so
  // step 0 shuffles the rows.
  const next = (limit: number) => (random = (random * 48_271) % 2_147_483_647) % limit
  let rows = ['a', 'b', 'c'].map((id) => chat(id))
  for (let step = 0; step < 300; step++) {
    const ids = rows.map(({ id }) => id)
    if (next(3) === 0) rows = rows.filter(() => next(4) > 0)
    if (next(3) === 0) rows = rows.toSorted(() => next(3) - 1)
    // The added 1 allows a place behind the last row, and keeps the limit above zero when the list
    // is empty.
    if (next(2) === 0) rows = rows.toSpliced(next(rows.length + 1), 0, chat(`new ${step}`))
    // The id stays and the title changes, which tests replacing a row where it stands.
    if (next(2) === 0) rows = rows.map((row) => (next(3) ? row : chat(row.id, `title ${step}`)))
    if (step === 150) node.miscountNextPatch()
    // Keeps the list from growing without end. Ten rows vanish from the front at once, which also
    // makes for a large removal.
    if (ids.length > 20) rows = rows.slice(10)
    node.content.setState('chats', { chats: rows })
  }
  await until(() => expect(page.titles.at(-1)).toEqual(rows.map(({ title }) => title)))
  // These are the page's requests, one from the start and one from the gap at step 150. A third
  // would mean that some other patch did not fit and was hidden by a new snapshot.
  const snapshots = node.received.filter((frame) => frame.watch === 'chats')
  expect(snapshots).toHaveLength(2)
})
