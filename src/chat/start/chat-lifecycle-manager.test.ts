/*
 * Exercises ChatLifecycleManager against a test database and relay router, with a fake history
 * sync. The shared `page` helper builds one manager over a chat holding thirty stored messages,
 * and each test opens, focuses or closes chats and then reads the status views, the message list,
 * the recorded opening steps or the requests that reached the sync. Stages of an opening are held
 * at a chosen point by promises that the test settles itself. The later tests follow the presence
 * watch list, which is driven by roster events emitted straight into the event store.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { watch } from 'vue'
import { sleep } from '@/base/sleep'
import { SharedAccount } from '@test/support/fakes/account'
import { FakeHistorySync } from '@test/support/fakes/sync'
import { testClient } from '@test/support/relay/relay-client'
import type { MessageView } from '@/protocol/types'
import type { ChatRow } from '@/storage/schema'
import { NO_SCREENS, SelectedIdentity } from '@test/support/fakes/chat-ports'
import { type ChatPorts, chatPorts } from '../ports'
import { type ChatState, createChatState } from '../chat-state'
import { ChatLifecycleManager } from './chat-lifecycle-manager'
import { until } from '@test/support/until'

const CHAT = 'dev:tea:1'
const START = Date.UTC(2026, 4, 1)

/**
 * The offset in milliseconds gives both the id and the order: `message(5)` is `m5`, created 5 ms
 * after START, with `ts` holding the same moment times 1000. Fields in `rest` win over the
 * defaults.
 */
const message = (at: number, rest: Partial<MessageView> = {}): MessageView => ({
  id: `m${at}`,
  chatId: CHAT,
  senderAvatarId: 'boris',
  type: 'text',
  content: '',
  createdAt: new Date(START + at),
  ts: (START + at) * 1000,
  status: 'sent',
  ...rest,
})

interface PageOptions {
  sync?: FakeHistorySync
  /** Whether the sync coordinator exists yet. */
  isStarted?: () => boolean
  ports?: Partial<ChatPorts>
}

async function page(options: PageOptions = {}) {
  const { sync = new FakeHistorySync(), isStarted = () => true, ports = {} } = options
  const { db, router } = testClient()
  const state = createChatState()
  const steps: string[] = []
  // `screens` comes after the spread, so a `screens` passed in `ports` is replaced and the steps
  // are always recorded.
  const all = chatPorts.create({
    ...ports,
    screens: { ...NO_SCREENS, noteChatOpeningStep: (_, step) => void steps.push(step) },
  })
  const manager = new ChatLifecycleManager({
    db,
    identities: new SelectedIdentity({ id: 'anna', did: 'did:anna', name: 'Anna' }),
    state,
    poolRouter: router,
    ports: () => all,
    // Evaluated on every call, so a test can begin without a coordinator and let it appear later
    // by changing what `isStarted` returns.
    coordinator: () => (isStarted() ? sync : null),
  })
  onTestFinished(() => manager.cleanup())
  await db.chats.add({ id: CHAT, name: 'Tea', encryptionMode: 'none' } as ChatRow)
  await db.persistMessages(
    Array.from({ length: 30 }, (_, at) => ({ message: message(at) })),
    { source: 'local' },
  )
  const { views } = state.openingStatus
  const list = () => state.messageListRegistry.get(CHAT)
  // Returns the manager's own promise without wrapping it, which lets a test compare two calls by
  // identity.
  const open = (chatId = CHAT) => manager.openChat(chatId, 'anna', 'Anna', 'did:anna')
  return { db, router, state, steps, manager, sync, views, list, open }
}

/**
 * The slug equals the first segment of the chat ids used here, as in `dev:tea:1`. The key and the
 * id come back as the first two arguments of `updateWatchList`.
 */
const POOL = {
  id: 'pool',
  slug: 'dev',
  name: 'dev',
  serverUrl: '',
  poolKey: 'secret',
  createdAt: new Date(),
}

const join = ({ eventStore }: ChatState, chat: string, participantDid: string) =>
  eventStore.emit('PARTICIPANT_INVITED', chat, {
    participantDid,
    participantName: '',
    participantPublicKey: '',
    invitedAt: new Date(),
  })

/** A promise that the test resolves by calling `open`. */
function gate() {
  let open = () => {}
  // The executor runs synchronously, so `open` already holds the resolver when the object below is
  // built.
  const opened = new Promise<void>((resolve) => (open = resolve))
  return { open, opened }
}

it('shows local messages first, then connects, syncs and becomes ready', async () => {
  // The first gate holds the connecting stage and the second the syncing stage, so that the state
  // between them can be checked.
  const [connected, answered] = [gate(), gate()]
  const sync = new FakeHistorySync(() => answered.opened)
  const { router, manager, views, list, open, steps } = await page({ sync })
  vi.spyOn(router, 'connectAll').mockReturnValue(connected.opened)
  manager.focusChat(CHAT)
  const opening = open()
  expect(open()).toBe(opening)
  expect(views.statusKey.value).toBe('chat.sync.loading')

  await until(() => expect(views.statusKey.value).toBe('chat.sync.connecting'))
  // Of the stored m0 to m29, only the newest twenty are loaded, m10 to m29, while the connection
  // is still being held.
  expect(list()!.items.map(({ id }) => id)).toEqual(
    Array.from({ length: 20 }, (_, at) => `m${at + 10}`),
  )
  expect(sync.asked).toEqual([])
  connected.open()
  await until(() => expect(sync.asked).toHaveLength(1))
  expect(sync.asked).toEqual([[CHAT, ['membership', 'messages', 'media'], { byHand: true }]])
  // Reports about a chat that is not open are dropped. For the open one, syncing fills the upper
  // half of the bar: 60 becomes 50 + 30 = 80.
  for (const chatId of ['dev:other', CHAT]) sync.report({ chatId, phase: 'request', progress: 60 })
  sync.report({ chatId: 'dev:other', phase: 'announce', progress: 10 })
  expect(views.syncStatus.value).toMatchObject({ phase: 'messages', progress: 80 })
  expect(views.statusKey.value).toBe('chat.sync.phase_messages')
  const shown: string[] = []
  // The synchronous flush records each change of the key. The default flush would merge changes
  // made in the same tick and could hide a brief wrong status.
  watch(views.statusKey, (key) => shown.push(key), { flush: 'sync' })
  // The sync's `complete` only means that the requests were sent, so it still maps to the messages
  // phase and leaves the key as it was. Ready appears once the last stage returns.
  sync.report({ chatId: CHAT, phase: 'complete', progress: 100 })
  answered.open()
  await opening
  // No member has answered yet.
  expect(shown).toEqual(['chat.sync.ready'])
  expect(steps).toEqual(['initializing', 'connecting', 'syncing', 'done'])
  expect(views.isReady.value).toBe(true)
  expect(views.syncStatus.value).toMatchObject({ phase: 'complete', progress: 100 })
})

it('reports the error when opening fails, and succeeds after the chat is closed and reopened', async () => {
  const { db, manager, views, open, steps } = await page()
  const broken = vi.spyOn(db, 'getChatMessageViews').mockRejectedValue(new Error('disk is gone'))
  manager.focusChat(CHAT)
  await expect(open()).rejects.toThrow('disk is gone')
  // The failed entry stays open and keeps its rejected promise, so this call starts no second
  // attempt. That is why the steps below are recorded just once.
  await expect(open()).rejects.toThrow('disk is gone')
  expect(views.state.value).toMatchObject({ status: 'error', error: 'disk is gone' })
  expect(views.openChatsMap.value.get(CHAT)).toMatchObject({ error: 'disk is gone' })
  expect(steps).toEqual(['initializing', 'done'])

  broken.mockRestore()
  manager.closeChat(CHAT)
  // Closing the focused chat also clears the focus, so without this call the status views would
  // not follow the new opening.
  manager.focusChat(CHAT)
  await open()
  expect(views.state.value).toEqual({
    status: 'ready',
    chatId: CHAT,
    avatarId: 'anna',
    error: null,
  })
})

it('abandons an opening when the chat is closed midway, even if it is reopened immediately', async () => {
  const { db, manager, sync, views, open, list } = await page()
  const [first, second] = [gate(), gate()]
  const read = vi.spyOn(db, 'getChatMessageViews')
  // Each mocked read serves one call, in call order, so the two openings can be released
  // separately.
  read.mockImplementationOnce(async () => {
    await first.opened
    throw new Error('too late to matter')
  })
  read.mockImplementationOnce(async () => {
    await second.opened
    return []
  })
  const old = open()
  manager.closeChat(CHAT)
  expect(views.openChatCount.value).toBe(0)
  const next = open()
  first.open()
  // This resolves although the read threw: the entry is no longer the current one for the chat, so
  // its error is swallowed. The new entry must be untouched by it.
  await old
  expect(manager.getOpenChat(CHAT)).toMatchObject({ status: 'initializing', error: null })

  manager.closeChat(CHAT)
  second.open()
  await next
  // The second opening was closed during its read, so it ends before connecting: nothing is synced
  // and no message list is left behind.
  expect([manager.openChatIds, views.openChatCount.value, sync.asked, list()]).toEqual([
    [],
    0,
    [],
    undefined,
  ])
})

it('keeps our pending messages and an existing timeline window when opening', async () => {
  const { manager, state, open, list } = await page()
  const window = [message(1), message(2)]
  const waiting = message(-5, { id: 'own', status: 'pending' })
  const held = state.messageListRegistry.getOrCreate(CHAT)
  // Only the pending message survives the load. The sent one at -9 is outside the loaded page and
  // is dropped, while `own`, dated before m10, stays in front.
  held.insertBulk([message(-9), waiting])
  await open()
  expect(list()!.items.map(({ id }) => id)).toEqual([
    'own',
    ...Array.from({ length: 20 }, (_, at) => `m${at + 10}`),
  ])
  manager.closeChat(CHAT)
  held.applyWindow(window, { olderBeyond: true, newerBeyond: true })
  const shown = held.items
  await open()
  // Compares the array itself, not its contents, so replacing the window with equal messages would
  // fail too.
  expect(held.items).toBe(shown)
})

it('waits at most five seconds for an unresponsive relay', async () => {
  const { router, open, sync } = await page()
  // This promise never settles, so only the timeout can let the opening go on.
  vi.spyOn(router, 'connectAll').mockReturnValue(new Promise(() => {}))
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const opening = open()
  // Lets the local stage finish first, because advancing the clock can only fire timers that have
  // already been set.
  await vi.waitUntil(() => vi.mocked(router.connectAll).mock.calls.length)
  vi.advanceTimersByTime(4999)
  expect(sync.asked).toEqual([])
  vi.advanceTimersByTime(1)
  await opening
  expect(sync.asked).toHaveLength(1)
})

it('opens a chat without waiting for the queued syncs of other chats', async () => {
  const never = new Promise<void>(() => {})
  const sync = new FakeHistorySync(async (chatId) => (chatId === CHAT ? undefined : never))
  let isStarted = false
  const { manager, open } = await page({ sync, isStarted: () => isStarted })
  // With no coordinator yet, these requests are queued and their promises resolve at once. Nothing
  // is sent until `isStarted` turns true.
  for (let at = 0; at < 9; at++) await manager.requestSync(`dev:other:${at}`)
  isStarted = true
  await open()
  // The six are the opened chat and five of the nine queued ones, whose syncs never finish.
  await until(() => expect(sync.asked).toHaveLength(6))
})

it('shows the status of the focused chat only, and queries it for an ongoing call', async () => {
  const queryCall = vi.fn()
  const ports = { calls: { queryCall } as unknown as ChatPorts['calls'] }
  const { manager, open, views } = await page({ ports })
  manager.focusChat('dev:other')
  await open()
  expect(views.state.value).toMatchObject({ status: 'idle', chatId: 'dev:other' })
  expect(views.syncStatus.value.progress).toBe(0)

  // The clock is faked only now, since the opening ran on real time. Being out of focus, it set no
  // hide timer; focusing the ready chat below sets one.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  manager.focusChat(CHAT)
  expect(views.isReady.value).toBe(true)
  expect(views.syncStatus.value).toMatchObject({ phase: 'complete', details: 'Готово' })
  vi.advanceTimersByTime(2000)
  // Hiding changes only the phase and the details, so the progress stays at 100.
  expect(views.syncStatus.value).toMatchObject({ phase: 'idle', progress: 100, details: '' })
  expect(queryCall).toHaveBeenLastCalledWith(CHAT)
})

it('watches who invited us until the members of the chat are known', async () => {
  const { db, router, state, open } = await page()
  const updates = vi.spyOn(state.presence, 'updateWatchList')
  router.registerPool(POOL)
  vi.spyOn(router, 'connectAll').mockResolvedValue()
  await db.chats.update(CHAT, { assemblyMissing: 'genesis', createdBy: 'did:boris' })
  await open()
  // The third argument of the latest call is the list of watched DIDs.
  const watched = () => updates.mock.lastCall?.[2]
  await until(() => expect(watched()).toEqual(['did:boris']))
  state.eventStore.emit('PARTICIPANT_INVITED', CHAT, {
    participantDid: 'did:vera',
    participantName: '',
    participantPublicKey: '',
    invitedAt: new Date(),
  })
  // The first known member replaces the inviter, who is not on the roster here and so is no longer
  // watched.
  await until(() => expect(watched()).toEqual(['did:vera']))
})

it('watches the members of a chat whose pool is added later', async () => {
  const { router, state } = await page()
  const updates = vi.spyOn(state.presence, 'updateWatchList')
  join(state, CHAT, 'did:boris')
  // By then, the change of the roster has been handled.
  await sleep(300)
  await router.addPool(POOL)
  await until(() => expect(updates.mock.lastCall?.[2]).toEqual(['did:boris']))
})

it('sends one presence watch list for a burst of roster changes', async () => {
  const { router, state, open, manager } = await page()
  const updates = vi.spyOn(state.presence, 'updateWatchList')
  const pings = vi.spyOn(router, 'refreshPresence')
  join(state, CHAT, 'did:boris')
  await manager.refreshPresenceWatchList()
  // No pool is registered yet, so there is nowhere to send a list.
  expect(updates).not.toHaveBeenCalled()

  router.registerPool(POOL)
  vi.spyOn(router, 'connectAll').mockResolvedValue()
  await open()
  // The chat of another identity, in the second pane.
  await manager.openChat('dev:other', 'work', 'Anna at work', 'did:work')
  // Forgets the lists sent while the two chats were opening, so that only the burst is counted.
  updates.mockClear()
  for (const did of ['did:boris', 'did:vera'])
    for (const chat of [CHAT, 'dev:other']) join(state, chat, did)
  await until(() => expect(updates).toHaveBeenCalled())
  // Four events, two people in each of two chats, give one list with each person once. It is sent
  // as the current identity, not as the one that opened the second chat.
  expect(updates).toHaveBeenCalledExactlyOnceWith(
    'secret',
    'pool',
    ['did:boris', 'did:vera'],
    'did:anna',
  )
  await until(() => expect(pings).toHaveBeenCalled())
})

it('shows a new device online as soon as it has read the account’s settings', async () => {
  let hasRead = false
  const account = { ...new SharedAccount().device(), awaitsSettings: () => !hasRead }
  const { router, state } = await page({ ports: { account } })
  const pings = vi.spyOn(router, 'refreshPresence')
  router.registerPool(POOL)
  join(state, CHAT, 'did:boris')
  await until(() => expect(pings).toHaveBeenCalled())
  // Nothing notifies the manager of this change, and no roster event follows, so the next ping has
  // to come by itself.
  hasRead = true
  pings.mockClear()
  await until(() => expect(pings).toHaveBeenCalled())
})
