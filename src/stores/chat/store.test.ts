/*
 * Runs the chat store against a fake contract and a fake engine, and checks the state it shows and
 * the commands it sends. A test pushes values for views such as the chat list, calls store
 * methods, and then reads the store or the list of commands that the contract was asked for. Rows
 * pushed before the store is made are there from its start. The database and the chat state
 * outlive a single test, so the hooks create an account beforehand and clear chats, messages and
 * the opening status afterwards.
 */
import { nextTick } from 'vue'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { measureClock } from '@test/support/measure-clock'
import { fakeChatRow } from '@test/support/fakes/chat-row'
import { fakeContract } from '@test/support/fakes/contract'
import { fakeEngine, fakeStores } from '@test/support/fakes/stores'
import { makeIdentity } from '@test/support/identity'
import { until } from '@test/support/until'
import { setCurrentIdentity } from '@/account/current-user'
import { chatState } from '@/chat/chat-state'
import type { ChatRow } from '@/client/contract/types'
import { setCurrentNode } from '@/client/node/current-node'
import { NodeGate } from '@/client/node/session/gate'
import { loadLocale } from '@/locales'
import { db } from '@/storage/database'
import { newChatRow } from '@/storage/new-chat-row'
import { ComposerDrafts } from '../drafts'
import { isMutedNow, MUTE_CLOCK_MS, startMuteClock } from '../mute-clock'

/**
 * Gives `dev:tea:111111111111` and `dev:work:222222222222`. The first part matches a pool's slug
 * in the test about reach, and `chatRow` takes the second part as the title.
 */
const CHATS = ['tea', 'work'].map((name, at) => `dev:${name}:${String(at + 1).repeat(12)}`)
const [TEA = '', WORK = ''] = CHATS

const chatRow = (id: string, facts: Partial<ChatRow> = {}) =>
  fakeChatRow({ id, title: id.split(':')[1]! }, { type: 'group', ...facts })

beforeEach(async () => {
  for (const level of ['log', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  // Must come before `openStore`, which reads the id and name of the store's current user.
  setCurrentIdentity(await makeIdentity(db, 'Anna'))
})
afterEach(async () => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  chatState().messageListRegistry.clear()
  chatState().openingStatus.resetChatOpenStatus()
  await db.chats.clear()
})

function openStore(rows: ChatRow[] = CHATS.map((id) => chatRow(id))) {
  const contract = fakeContract()
  // An empty array pushes nothing, which leaves the list not yet loaded instead of loaded and
  // empty.
  if (rows.length) contract.push('chats', rows)
  const stores = fakeStores(contract)
  const { id, name } = stores.store.currentUser!
  const { connectToChat } = stores.store
  return {
    ...stores,
    open: (chat: string, ...more: [{ restart: true }?]) => connectToChat(id, chat, name, ...more),
  }
}

const commandsOf = ({ asked }: ReturnType<typeof fakeContract>, name: string) =>
  asked.filter((each) => each.name === name).map(({ params }) => params)

describe('chat list', () => {
  it('decides if a chat needs joining after the list loads; subscribes only once', async () => {
    const { store, contract, engine } = openStore([])
    const follow = vi.spyOn(engine, 'follow')
    // An id cannot be judged before the list is there, while an empty id needs no list to be
    // answered.
    expect([store.joinDecisionFor(TEA), store.joinDecisionFor('')]).toEqual(['wait', 'join'])
    contract.push('chats', [chatRow(TEA), chatRow(WORK, { leftAt: new Date() }), chatRow('odd')])
    await store.chatsReady
    expect([TEA, WORK, 'other'].map(store.joinDecisionFor)).toEqual(['open', 'join', 'join'])
    contract.push('chats', [chatRow(TEA)])
    await nextTick()
    // One call with one chat: the left chat and the row `odd` are not followed, and the second
    // push of the same chat adds no call.
    expect(follow.mock.calls).toEqual([[[TEA]]])
  })

  it("names the account's storage chat in the user's language, unless it was renamed", async () => {
    const { store, contract } = openStore([chatRow(TEA, { title: 'Sync', isSystem: true })])
    const titles = () => store.allChats.map(({ title }) => title)
    expect(titles()).toEqual(['Sync'])
    await loadLocale('es-AR')
    // The locale is shared, so later tests would see Spanish titles without this.
    onTestFinished(() => loadLocale('en'))
    await nextTick()
    expect(titles()).toEqual(['Sincronización'])
    // A title other than the default `Sync` is the user's own and is not translated.
    contract.push('chats', [chatRow(TEA, { title: 'Mine', isSystem: true }), chatRow(WORK)])
    expect(titles()).toEqual(['Mine', 'work'])
  })

  it("counts unread chats on the app's icon, but not those that were left, or are muted", () => {
    vi.useFakeTimers({ toFake: ['Date', 'setInterval'] })
    // The fake clock is in place before the mute clock starts, so that advancing the time below
    // moves the mute clock too.
    startMuteClock()
    const setBadge = vi.fn<(count: number) => void>()
    vi.stubGlobal('dock', { setBadge })
    onTestFinished(() => void vi.unstubAllGlobals())
    const left = chatRow(WORK, { unreadCount: 2, leftAt: new Date() })
    const muted = chatRow('muted', { unreadCount: 1, mutedUntil: Date.now() + MUTE_CLOCK_MS })
    openStore([chatRow(TEA, { unreadCount: 3 }), left, muted])
    // The badge counts chats, not messages: the three unread messages of the first chat make 1.
    // Once the mute has run out, the second chat makes it 2, and the left chat still adds nothing.
    expect(setBadge.mock.calls).toEqual([[1]])
    vi.advanceTimersByTime(MUTE_CLOCK_MS)
    expect(setBadge.mock.calls).toEqual([[1], [2]])
  })

  it("ends a mute by the relays' clocks, if this device's own is two hours fast", async () => {
    vi.useFakeTimers({ toFake: ['Date', 'setInterval'] })
    const hour = 3_600_000
    const relayTime = Date.now() - 2 * hour
    startMuteClock()
    // The device is two hours ahead, so a mute of one hour by relay time ends one hour before the
    // device's present time. It must still count as running, which comparing with the device's own
    // clock would get wrong.
    measureClock(2 * hour)
    const { store, contract } = openStore([chatRow(TEA)])
    await store.setChatMute(TEA, 'hour')
    const [{ until }] = commandsOf(contract, 'chat.mute') as [{ until: number }]
    expect(Math.round((until - relayTime) / 1000)).toBe(3600)
    expect(isMutedNow(until)).toBe(true)
  })

  it('names the chat of a sticker pack like the pack', () => {
    const { store } = openStore([chatRow(TEA, { title: 'SP: Cats', isStickerPack: true })])
    expect(store.allChats[0]!.title).toBe('Cats')
  })

  it('updates the open chat from the list, and closes it only if it was listed before', async () => {
    const { store, contract, open } = openStore()
    await open(TEA)
    const opened = store.currentChat
    // A new unread count must not replace the open chat's object, whereas the new title below must
    // reach it. This list also drops the second chat, which matters for the next steps.
    contract.push('chats', [chatRow(TEA, { unreadCount: 7 })])
    expect(store.currentChat).toBe(opened)
    contract.push('chats', [chatRow(TEA, { title: 'Green tea' })])
    expect(store.currentChat?.name).toBe('Green tea')

    // A chat that was just joined is missing from a list read earlier.
    await db.chats.put({ ...(await storedChat(WORK)), name: 'Work' })
    await open(WORK)
    // The previous list lacked this chat too, so its absence is no removal and it stays open. It
    // closes after the next two pushes, which first list it and then drop it.
    contract.push('chats', [chatRow(TEA)])
    expect(store.currentChat).toMatchObject({ id: WORK, name: 'Work' })
    contract.push('chats', [chatRow(TEA), chatRow(WORK)])
    contract.push('chats', [chatRow(TEA)])
    expect(store.currentChat).toBeNull()
  })
})

it('shows no relay as connected while the local node is out of reach', () => {
  vi.useFakeTimers()
  const gate = new NodeGate()
  gate.set({ kind: 'open' })
  setCurrentNode(null, null, gate)
  // The current node is shared by the module, so it is reset for the tests that follow.
  onTestFinished(() => setCurrentNode(null, null))
  const { store, contract } = openStore()
  const relay = { url: 'wss://relay', state: 'online' as const, pools: ['dev'] }
  contract.push('connection', { online: true, relays: [relay] })
  const stateOfRelay = () => store.connectionSnapshot.relays[0]?.state
  gate.set({ kind: 'connecting' })
  // A short interruption is not shown: after 4 seconds the relay still reads as online, and after
  // 5 as connecting. Recovery shows at once, without any time passing.
  vi.advanceTimersByTime(4000)
  expect(stateOfRelay()).toBe('online')
  vi.advanceTimersByTime(1000)
  expect(stateOfRelay()).toBe('connecting')
  gate.set({ kind: 'open' })
  expect(stateOfRelay()).toBe('online')
})

it('tells that a chat is out of reach while only the relay of another pool is connected', () => {
  const { store, contract } = openStore()
  const pool = { id: 'pool-1', slug: 'dev', name: 'Dev', serverUrl: 'wss://dev' }
  const other = { id: 'pool-2', slug: 'home', name: 'Home', serverUrl: 'wss://home' }
  const push = (...served: string[]) =>
    contract.push('connection', {
      online: served.length > 0,
      relays: served.map((id) => ({ url: id, state: 'online', pools: [id] })),
    })
  // The three ids stand for a chat in the first pool, one in the second, and one whose slug
  // belongs to no listed pool.
  const areOutOfReach = () => [TEA, 'home:tea:1', 'gone:tea:1'].map(store.isOutOfReach)
  contract.push('pools', { pools: [pool, other].map((each) => ({ ...each, kind: 'regular' })) })
  // No connection value has come yet, so nothing is reported as out of reach.
  expect(areOutOfReach()).toEqual([false, false, false])
  push('pool-2')
  // The second pool's relay does not serve `dev`, so that chat is out of reach. The chat of an
  // unknown pool is not reported while some relay is connected, but it is once none is.
  expect(areOutOfReach()).toEqual([true, false, false])
  push('pool-1', 'pool-2')
  expect(areOutOfReach()).toEqual([false, false, false])
  push()
  expect(areOutOfReach()).toEqual([true, true, true])
})

describe('leaving', () => {
  it('forgets a chat each time it is left or erased elsewhere, but not one left before', async () => {
    const leftAt = new Date()
    const { store, contract, open } = openStore([chatRow(TEA), chatRow(WORK, { leftAt })])
    const forgotten: string[] = []
    store.onChatForgotten((chat) => forgotten.push(chat))
    await open(TEA)
    ComposerDrafts.setDraft(TEA, 'Unsent')
    // The chat is left, changed while left, joined again and left again. The two moments of
    // leaving each report it, and the change of the unread count in between does not.
    for (const tea of [{ leftAt }, { leftAt, unreadCount: 1 }, {}, { leftAt }])
      contract.push('chats', [chatRow(TEA, tea), chatRow(WORK, { leftAt })])
    // The second chat was left from the start and was not reported for that, but its disappearance
    // from the list is reported.
    contract.push('chats', [chatRow(TEA, { leftAt })])
    expect(forgotten).toEqual([TEA, TEA, WORK])
    expect([store.currentChat, ComposerDrafts.draft(TEA)]).toEqual([null, ''])
  })

  it('offers to join a chat that the user was removed from, and leaves it before erasing it', async () => {
    const { store, contract } = openStore([chatRow(TEA, { isRemoved: true })])
    expect(store.joinDecisionFor(TEA)).toBe('join')
    await store.purgeChat(TEA)
    // The order matters: the leave command has to go out before the chat is erased.
    expect(contract.asked.map(({ name }) => name)).toEqual(['chat.leave', 'chat.purge'])
  })

  it('hides the unused duplicate of a direct chat, and deletes it when the user leaves the chat', async () => {
    const { store, contract } = openStore([chatRow(TEA), chatRow(WORK, { duplicateOf: TEA })])
    expect(store.chats.map(({ id }) => id)).toEqual([TEA])
    await store.leaveChat(TEA)
    // The hidden duplicate is left and purged before the visible chat is left, and the visible
    // chat itself is not purged.
    expect(contract.asked.map(({ name, params }) => [name, params])).toEqual([
      ['chat.leave', { chat: WORK }],
      ['chat.purge', { chat: WORK }],
      ['chat.leave', { chat: TEA }],
    ])
  })
})

it("shows a contact's nickname as a direct chat's title, and keeps other rows identical", async () => {
  const rows = [chatRow(TEA), chatRow(WORK, { type: 'direct', peer: 'did:boris' })]
  const { store, contract } = openStore(rows)
  const localUserId = store.currentUser!.id
  await db.table('contacts').put({ id: 'c', localUserId, avatarDid: 'did:boris', nickname: 'Bo' })
  // The nickname comes from the database, so it shows up some time after the store has started.
  await until(() => expect(store.rowOf(WORK)?.title).toBe('Bo'))
  const named = store.rowOf(WORK)
  // A new array with the same rows must give back the same row objects, both the untouched one and
  // the one whose title was replaced. `toBe` compares identity, so an equal copy would fail.
  contract.push('chats', [...rows])
  expect(store.rowOf(TEA)).toBe(rows[0])
  expect(store.rowOf(WORK)).toBe(named)
})

const storedChat = async (id: string) => newChatRow(id, { name: id })

describe('opening a chat', () => {
  it('shows the newest messages and snapshots the read position', async () => {
    const { store, contract, participants, open } = openStore()
    // The value is computed from what the store asks for. It returns the request's `win` if there
    // was one, as the timeline uses that number to tell a current answer from a stale one.
    contract.push('timeline', ({ chat, win }) => ({
      chatId: chat,
      messages: [message(chat, 'm1')],
      hasOlder: false,
      hasNewer: false,
      ...(win !== undefined && { win }),
    }))
    const opening = open(TEA)
    await nextTick()
    // The chat and its messages are visible after one tick, before the opening has finished.
    expect([store.currentChat?.id, store.messages.map(({ id }) => id)]).toEqual([TEA, ['m1']])
    await opening
    expect([store.visitSnapshotReady(TEA), participants.currentChatId]).toEqual([true, TEA])
    store.reopenChat(TEA)
    expect(store.visitSnapshotReady(TEA)).toBe(true)
  })

  it('shares one attempt between concurrent callers, unless restart is set', async () => {
    const engine = fakeEngine()
    const opened = vi.spyOn(engine, 'open')
    const closed = vi.spyOn(engine, 'close')
    const contract = fakeContract()
    contract.push('chats', [chatRow(TEA)])
    const { store } = fakeStores(contract, engine)
    await Promise.all([store.connectToChat('me', TEA, ''), store.connectToChat('me', TEA, '')])
    // Two simultaneous calls share one opening and close nothing. A restart closes once and opens
    // again, and selecting the chat that is already open adds no third opening.
    expect([opened.mock.calls.length, closed.mock.calls.length]).toEqual([1, 0])
    await store.connectToChat('me', TEA, '', { restart: true })
    expect([opened.mock.calls.length, closed.mock.calls.length]).toEqual([2, 1])
    await store.selectChat(TEA)
    expect(opened).toHaveBeenCalledTimes(2)
  })

  it('ignores a superseded attempt, even when it fails', async () => {
    const engine = fakeEngine()
    let fail: (error: Error) => void = () => {}
    // The promise's executor runs at once, so `fail` already rejects this promise before the first
    // attempt begins.
    vi.spyOn(engine, 'ready').mockReturnValueOnce(new Promise((_, reject) => (fail = reject)))
    const contract = fakeContract()
    contract.push(
      'chats',
      CHATS.map((id) => chatRow(id)),
    )
    const { store } = fakeStores(contract, engine)
    const older = store.connectToChat('me', TEA, '')
    await nextTick()
    await store.selectChat(WORK)
    fail(new Error('no relay'))
    await older
    expect(store.currentChat?.id).toBe(WORK)
    // The late failure belongs to an attempt that was replaced, so it must not appear as an error
    // over the chat now open.
    expect(chatState().openingStatus.getChatOpenStatus().status).toBe('idle')
  })

  it('stays with the open chat if the user returns to it while an unlisted one is looked up', async () => {
    const { store, engine, open } = openStore([chatRow(TEA)])
    await db.chats.put(await storedChat(WORK))
    await open(TEA)
    const lookup = store.selectChat(WORK)
    // Spied on after the first opening and the start of the lookup, so the one call expected below
    // comes from returning to the first chat.
    const loadMembers = vi.spyOn(engine, 'loadMembers')
    await store.selectChat(TEA)
    await lookup
    expect(store.currentChat?.id).toBe(TEA)
    expect(loadMembers.mock.calls).toEqual([[TEA]])
  })

  it('reports a failure in the opening status, tries again, and rejects for an unknown chat', async () => {
    const { store, engine, open } = openStore()
    const opened = vi.spyOn(engine, 'open').mockRejectedValueOnce(new Error('no relay'))
    // The call resolves although the engine failed; the error is found in the opening status. An
    // unknown chat, in contrast, makes the call reject.
    await open(TEA)
    const { chatId, error, status } = chatState().openingStatus.getChatOpenStatus()
    expect([chatId, error, status]).toEqual([TEA, 'no relay', 'error'])
    await store.selectChat(TEA)
    // Selecting a chat whose opening failed tries again, unlike selecting one that is open.
    expect(opened).toHaveBeenCalledTimes(2)
    await expect(open('dev:nobody:0')).rejects.toThrow('chat-gone')
  })
})

const message = (chatId: string, id: string) => ({
  id,
  chatId,
  senderAvatarId: 'somebody',
  type: 'text',
  content: id,
  createdAt: new Date(),
  ts: Date.now() * 1000,
  status: 'sent' as const,
})

describe('sending', () => {
  it('sends in order, and retries "not-ready" until the time is up or the user switches chats', async () => {
    const { store, contract, open } = openStore()
    await open(TEA)
    // Switched on after the chat has opened, so the opening itself runs in real time.
    vi.useFakeTimers()
    contract.refuse('send', 'not-ready', 2)
    const sends = [
      store.sendMessage('one', 'm0', undefined, 'quoted', TEA),
      store.sendMessage('two', undefined, 'md', 'no reply, no quote', TEA),
    ]
    // The async variant lets promises settle between timers, which the chain of retries needs.
    await vi.advanceTimersByTimeAsync(1400)
    expect(await Promise.all(sends)).toMatchObject([{ ok: true }, { ok: true }])
    const one = { chat: TEA, text: 'one', replyTo: 'm0', quote: 'quoted' }
    const two = { chat: TEA, text: 'two', format: 'md' }
    // The first message is refused twice and accepted the third time. The second waits for it, so
    // a retry cannot change the order.
    expect(commandsOf(contract, 'send')).toEqual([one, one, one, two])

    contract.refuse('send', 'not-ready')
    const late = store.sendMessage('three')
    // Refusals go on until the sender gives up, which happens within 10.5 seconds and returns the
    // last refusal code instead of throwing.
    await vi.advanceTimersByTimeAsync(10_500)
    await expect(late).resolves.toMatchObject({ ok: false, code: 'not-ready' })
    const left = store.sendMessage('four')
    await vi.advanceTimersByTimeAsync(0)
    await store.selectChat(WORK)
    // Far less than the full retry time, so it is the switch to another chat that ends this send.
    await vi.advanceTimersByTimeAsync(700)
    await expect(left).resolves.toMatchObject({ ok: false })
  })

  it("edits and deletes in the message's own chat, and throws when refused", async () => {
    const { store, contract, open } = openStore()
    await open(TEA)
    // The message is known to belong to the second chat while the first is open, so the edit must
    // go to the second. The unknown `m2` below falls back to the open chat.
    chatState().messageListRegistry.insertMessage(message(WORK, 'm1'))
    await store.editMessage('m1', 'new')
    expect(commandsOf(contract, 'message.edit')).toEqual([
      { chat: WORK, message: 'm1', text: 'new' },
    ])
    contract.refuse('message.delete', 'denied')
    await expect(store.deleteMessage('m2')).rejects.toThrow('message.delete: denied')
    expect(commandsOf(contract, 'message.delete')).toEqual([{ chat: TEA, message: 'm2' }])
  })
})

it('starts even when the client does not support some views', () => {
  const contract = fakeContract()
  // Must happen before the store is made, since starting without these views is what is checked.
  for (const view of ['receipts', 'connection', 'pools'] as const) contract.leaveUnsupported(view)
  expect(fakeStores(contract).store.isConnected).toBe(false)
})
