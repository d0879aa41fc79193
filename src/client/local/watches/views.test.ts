/*
 * Runs the local client's views against hand-made sources and checks what reaches the subscriber.
 * A typical test spreads `fakeSource` into a source, hands it to `watch`, emits changes, moves the
 * clock with `pass` and then compares the recorded values, so that a superfluous delivery fails as
 * well as a wrong one. The members test uses the real event store, membership cache and database
 * instead, and the last test calls the call converter directly. Several expectations come right
 * after `watch` or `emit` with no `pass` between, which also pins down that those values are
 * delivered synchronously.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { EventStore } from '@/chat/event-store'
import { KeyRotationStates } from '@/chat/rotation/key-rotation-states'
import { MembershipCache } from '@/chat/rosters/membership-cache'
import { ChatDatabase } from '@/storage/database'
import type { PoolConfig } from '@/storage/schema'
import type { ViewName, ViewParams, ViewValues } from '../../contract/types'
import { LocalClient } from '../local-client'
import type { StoredCollectionValue } from '../deps'
import type { LocalClientDeps } from '../local-client-deps'
import { callViewOf } from './call'
import { rosterSource } from './members'
import { until } from '@test/support/until'

const db = new ChatDatabase()
// Only these three functions are faked. `Date` and `queueMicrotask` stay real, so promise
// callbacks and microtasks run without the clock being moved, while batching gaps and polling wait
// for `pass`.
beforeEach(() => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval'] }))
afterEach(() => vi.useRealTimers())

/** Watches a view and records every value it delivers. */
function watch<Name extends ViewName>(deps: LocalClientDeps, view: Name, params: ViewParams[Name]) {
  const values: ViewValues[Name][] = []
  // The array is returned by reference and keeps growing, so a test can read it again after each
  // step. Values delivered before `watch` returns are in it too.
  const stop = new LocalClient(deps).watch(view, params, (value) => values.push(value))
  return { values, stop }
}

/** A fake source that lets the test emit changes to its listeners. */
function fakeSource<Change = void>() {
  // The set lives in the closure, so a test can spread the fake into a source with more methods
  // and still reach the view's listeners through the original `emit`.
  const listeners = new Set<(change: Change) => void>()
  return {
    listeners,
    emit: (change: Change) => listeners.forEach((listener) => listener(change)),
    onChanged(listener: (change: Change) => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

/**
 * Gives a promise that the test settles by hand, to hold one build open while a newer one
 * finishes. The promise constructor runs its callback at once, so `settle` is already the real
 * resolver when it is returned.
 */
const later = <Value>() => {
  let settle = (_value: Value) => {}
  const promise = new Promise<Value>((resolve) => (settle = resolve))
  return { promise, settle }
}

/** Advances the fake clock and lets pending promises settle. */
const pass = (ms = 200) => vi.advanceTimersByTimeAsync(ms)

test('the members view batches a burst of joins and ignores other chats', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const events = new EventStore()
  const rosters = new MembershipCache(events)
  rosters.setDatabase(db)
  const join = (chat: string, did: string, more = {}) =>
    events.emit('PARTICIPANT_INVITED', chat, {
      participantDid: did,
      participantName: did,
      invitedAt: new Date(1),
      ...more,
    })
  join('c', 'anna', { roles: ['creator'], isCreator: true })
  const keyRotations = new KeyRotationStates()
  const state = { membershipCache: rosters, keyRotations }
  // The first argument tells who the user is in a chat: Anna, the creator, in `c`. That is why the
  // guests get `canRemove` below and her own row does not.
  const membership = rosterSource((chat) => (chat === 'c' ? 'anna' : 'vera'), state)
  const { values, stop } = watch({ membership }, 'members', { chat: 'c' })
  expect(values).toMatchObject([{ chatId: 'c', active: [{ did: 'anna' }], loaded: false }])
  // The first value came from the events alone, with `loaded: false`. Waiting for the stored
  // roster and then for the batching gap keeps that load from adding a value to the count taken
  // next.
  await until(() => expect(rosters.isLoaded('c')).toBe(true))
  await pass()

  const before = values.length
  // All 500 events are emitted in one synchronous run, so nothing may be delivered until the clock
  // moves, and then just one value with 501 active members: the creator and the guests.
  for (let at = 0; at < 500; at++) join('c', `guest ${at}`)
  expect(values).toHaveLength(before)
  await pass()
  expect(values).toHaveLength(before + 1)
  const { active, former } = values.at(-1)!
  expect(active).toHaveLength(501)
  expect(former).toEqual([])
  expect(active[0]).not.toHaveProperty('canRemove')
  // The creator is at index 0, so guest n is at n + 1 and index 7 holds guest 6. Plain
  // alphabetical order would break this, since it puts guest 10 before guest 2.
  expect(active[7]).toMatchObject({ name: 'guest 6', canRemove: true })
  expect(active[7]).not.toHaveProperty('isActive')

  join('another', 'boris')
  await pass()
  expect(values).toHaveLength(before + 1)

  keyRotations.publishKeyRotationState('c', 'due', { code: 'removal', target: 'guest 1', at: 1 })
  await pass()
  expect(values.at(-1)).toMatchObject({ keyRotation: 'due', keyRotationCauseTarget: 'guest 1' })
  // The watch stops before the gap for this change has passed, so `rotated` must never be
  // delivered. The total stays at `before + 2`: one value for the joins and one for the `due`
  // state.
  keyRotations.publishKeyRotationState('c', 'rotated')
  stop()
  await pass()
  expect(values).toHaveLength(before + 2)
})

test("the presence view lists the other members' connection state and skips unchanged values", async () => {
  const changes = fakeSource()
  const online = new Set(['boris'])
  const presence = {
    ...changes,
    // The list is unsorted and includes the user and an empty DID. The view must leave both out
    // and order the others by id.
    joinedIn: () => ['vera', 'anna', '', 'boris', 'gleb'],
    connected: (did: string) => online.has(did),
    // Having been heard from is not the same as being connected: Vera stays `unknown` and only
    // gains `lastHeard`.
    lastSeen: (did: string) => (did === 'vera' ? 5 : undefined),
    self: (chat: string) => (chat === 'c' ? 'anna' : 'vera'),
  }
  const { values } = watch({ presence }, 'presence', { chat: 'c' })
  expect(values).toEqual([
    {
      chatId: 'c',
      presence: [
        { id: 'boris', state: 'away', via: 'relay' },
        { id: 'gleb', state: 'unknown' },
        { id: 'vera', state: 'unknown', lastHeard: 5 },
      ],
    },
  ])
  changes.emit()
  await pass()
  expect(values).toHaveLength(1)
  // Boris is no longer connected, so the value really differs this time, yet the two changes in a
  // row must add only one value.
  online.clear()
  changes.emit()
  changes.emit()
  await pass()
  expect(values).toHaveLength(2)
})

test('reloads membership periods after the members change', async () => {
  const changes = fakeSource()
  // Periods are kept in microseconds and shown as dates. The 1,999 here is not a whole number of
  // milliseconds and must come out as `new Date(1)`, cut off and not rounded up to 2.
  const stay = { did: 'anna', name: 'Anna', from: 1_999, isCreator: true }
  let known: (typeof stay & { to?: number; inviterDid?: string })[] | undefined
  const refresh = vi.fn(() => {
    known = [{ ...stay, to: 5_000, inviterDid: 'boris' }]
    // The change is announced in a microtask, after `refresh` has returned, as by a source that
    // loads asynchronously. The view has to pick up the periods from that change, since `refresh`
    // returns nothing.
    queueMicrotask(changes.emit)
  })
  const periods = { ...changes, periods: () => known, loaded: () => !!known, refresh }
  const { values } = watch({ periods }, 'periods', { chat: 'c' })
  expect(values).toEqual([{ chatId: 'c', periods: [], loaded: false }])
  await pass()
  expect(values[1]).toEqual({
    chatId: 'c',
    periods: [
      {
        did: 'anna',
        name: 'Anna',
        from: new Date(1),
        to: new Date(5),
        isCreator: true,
        invitedBy: 'boris',
      },
    ],
    loaded: true,
  })
  // Forgetting the periods makes the view ask for them again. Only the reloaded value may follow:
  // a third value with `loaded: false` would mean that the list went blank in between.
  known = undefined
  changes.emit()
  await pass()
  expect(refresh).toHaveBeenCalledTimes(2)
  expect(values).toHaveLength(3)
  expect(values[2]).toMatchObject({ loaded: true })
})

test('a slow, older build does not overwrite a newer result', async () => {
  const block = (key: string, t: number): StoredCollectionValue => ({
    key,
    state: { t },
    ts: t,
    author: '',
  })
  const changes = fakeSource<{ name?: string } | undefined>()
  const slow = later<StoredCollectionValue[]>()
  // The first read hangs until the test settles it, and later reads answer at once. The build
  // started second thus finishes first.
  const values = vi
    .fn<() => Promise<StoredCollectionValue[]>>()
    .mockReturnValueOnce(slow.promise)
    .mockResolvedValue([block('chat:c', 1), block('did:boris', 2), block('did:', 3)])
  const blocked = watch({ blocked: { ...changes, values } }, 'blocked', {})
  changes.emit({ name: 'blocked' })
  await pass()
  slow.settle([block('chat:c', 1)])
  // A change to another collection must not cause a read, so `values` has been called only twice:
  // at the start and for `blocked`.
  changes.emit({ name: 'pinned' })
  await pass()
  expect(values).toHaveBeenCalledTimes(2)
  // The newest block comes first. The row with the key `did:` names nobody and is left out,
  // although its time of 3 would put it on top.
  const both = {
    blocked: [
      { ts: 2, did: 'boris' },
      { ts: 1, chat: 'c' },
    ],
  }
  expect(blocked.values).toEqual([both])

  const added = fakeSource()
  const none = later<PoolConfig[]>()
  const stored = vi
    .fn<() => Promise<PoolConfig[]>>()
    .mockReturnValueOnce(none.promise)
    .mockResolvedValue([{ id: 'p' } as PoolConfig])
  const pools = watch({ pools: { ...added, pools: stored } }, 'pools', {})
  added.emit()
  await pass()
  none.settle([])
  await pass()
  expect(pools.values).toMatchObject([{ pools: [{ id: 'p' }] }])

  // The same holds for the profile view, which also delivers the name when its other lookups fail.
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const failed = vi.spyOn(console, 'error').mockImplementation(() => {})
  const renamed = fakeSource()
  let name = 'Anna'
  const chat = later<string>()
  // One answer for each of three builds: the first hangs and is overtaken, the second gives the
  // chat, and the third fails. `card` fails every time, so no value here has a card.
  const storageChat = vi
    .fn<() => Promise<string>>()
    .mockReturnValueOnce(chat.promise)
    .mockResolvedValueOnce('dev:s')
    .mockRejectedValueOnce(new Error('no pool'))
  const profile = {
    ...renamed,
    self: () => ({ id: 'anna', name }),
    syncEnabled: () => true,
    storageChat,
    card: async () => {
      throw new Error('no key')
    },
  } as Partial<LocalClientDeps['profile']> as NonNullable<LocalClientDeps['profile']>
  const own = watch({ profile }, 'profile', {})
  name = 'Anna K.'
  renamed.emit()
  await pass()
  chat.settle('dev:s')
  await pass()
  const self = { id: 'anna', name: 'Anna K.' }
  expect(own.values).toEqual([{ self, syncEnabled: true, storageChat: 'dev:s' }])
  expect(warned).toHaveBeenCalledWith('[LocalClient] Визитка не собрана:', expect.any(Error))
  renamed.emit()
  await pass()
  // The failed lookup costs the value only its `storageChat`; the name and the sync setting still
  // arrive.
  expect(own.values[1]).toEqual({ self, syncEnabled: true })
  expect(failed).toHaveBeenCalledWith(
    '[LocalClient] Служебный чат учётки не назван:',
    expect.any(Error),
  )
})

test('keeps the known knocks when refreshing them fails', async () => {
  const failed = vi.spyOn(console, 'error').mockImplementation(() => {})
  const entry = { id: 'k', from: { id: 'boris', name: 'Boris' }, at: '' }
  const refresh = async () => {
    throw new Error('no mailbox')
  }
  // `peek` supplies what is already known, so one value is delivered even though `refresh`
  // rejects. The failure is logged and must not deliver an empty list over it.
  const knocks = { ...fakeSource(), peek: () => [entry], refresh } as never
  const { values } = watch({ knocks }, 'knocks', {})
  await pass()
  expect(values).toEqual([{ knocks: [entry] }])
  expect(failed).toHaveBeenCalledWith(
    '[LocalClient] Вид knocks не пересчитался:',
    new Error('no mailbox'),
  )
})

test('builds the connection, pools and route views', async () => {
  const changes = fakeSource()
  const relay = { url: 'ws://a', status: 'connected', poolIds: ['p'], refusedPoolIds: [] } as const
  const relays = vi.fn(() => [relay])
  const connection = watch({ connection: { ...changes, relays } }, 'connection', {})
  const states = ['connected', 'authenticating', 'disconnected', 'failed'] as const
  // Each relay now refuses the pool and serves none. The connected one must therefore be shown as
  // `failed`, and the client as not online, even though a connection is open.
  relays.mockReturnValue(
    states.map((status) => ({ ...relay, status, poolIds: [], refusedPoolIds: ['p'] })) as never,
  )
  changes.emit()
  expect(connection.values).toMatchObject([
    { online: true, relays: [{ state: 'online', pools: ['p'] }], guard: { state: 'direct' } },
    {
      online: false,
      relays: ['failed', 'connecting', 'offline', 'failed'].map((state) => ({
        state,
        refused: ['p'],
      })),
      guard: { state: 'offline' },
    },
  ])
  expect(connection.values[0]!.relays[0]).not.toHaveProperty('refused')

  const pool = { id: 'p', slug: 'dev', name: 'Dev', serverUrl: 'ws://a', poolKey: 'secret' }
  const rows = [{ ...pool, type: 'vault', vaultPrivateKey: 'x', createdAt: new Date(1) } as const]
  const pools = watch({ pools: { ...fakeSource(), pools: async () => rows } }, 'pools', {})
  await pass()
  const { poolKey: _, ...shown } = pool
  // `toEqual` also rejects extra fields, so this fails if `poolKey` or `vaultPrivateKey` gets into
  // the view's value.
  expect(pools.values).toEqual([{ pools: [{ ...shown, kind: 'vault', createdAt: new Date(1) }] }])

  const route = {
    ...fakeSource(),
    serving: () => [],
    pending: () => [],
    knowsPools: () => true,
    poolOf: () => 'p',
    clocksDiffer: () => false,
  }
  expect(watch({ route }, 'route', { chat: 'c' }).values).toEqual([
    { chat: 'c', serving: [], pending: [], reason: 'no-server' },
  ])
  // While the pools are not known yet, the lack of a server proves nothing, so no `reason` may be
  // given.
  const starting = { ...route, knowsPools: () => false, poolOf: () => undefined }
  expect(watch({ route: starting }, 'route', { chat: 'c' }).values).toEqual([
    { chat: 'c', serving: [], pending: [] },
  ])
})

test('delivers diagnostics every second, and storage usage only once', async () => {
  const diagnostics = {
    queued: () => 3,
    deferred: () => 1,
    lanes: () => ({ blob: 2, lanes: [{ chat: 'c', queued: 3 }] }),
  }
  const { values, stop } = watch({ diagnostics }, 'diagnostics', {})
  await pass(2000)
  stop()
  await pass(2000)
  // One value comes at once and one after each of the two seconds. The 2 seconds after `stop` add
  // none.
  expect(values).toHaveLength(3)
  expect(values[0]).toEqual({
    receive: { queued: 3, blob: { queued: 2, peak: 2 }, lanes: [{ chat: 'c', queued: 3 }] },
    history: { deferred: 1 },
  })

  expect(watch({}, 'space', {}).values).toEqual([{ usedBytes: 0, unknown: true }])
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const usage = vi.fn().mockResolvedValueOnce({ usedBytes: 5 }).mockRejectedValue(new Error('full'))
  const space = { usage } as never
  // The two watches share the mock: the first gets the 5 bytes and the second gets the error,
  // which has to yield the same `unknown` value as a missing source.
  const counted = [watch({ space }, 'space', {}), watch({ space }, 'space', {})]
  await pass()
  expect(counted.map((each) => each.values)).toEqual([
    [{ usedBytes: 5 }],
    [{ usedBytes: 0, unknown: true }],
  ])
})

test('converts a call to its contract form', () => {
  // This device is the only participant, and the call is expected to show as `ringing-out`
  // although its phase is `reconnecting`.
  const participants = [{ did: 'anna', state: 'connected', isThisDevice: true }]
  const call = { chatId: 'c', phase: 'reconnecting', caller: { did: 'boris' }, participants }
  expect(callViewOf(call)).toMatchObject({
    phase: 'ringing-out',
    joinable: false,
    live: true,
    callerDid: 'boris',
    participants: [{ did: 'anna', state: 'connected', self: true }],
  })
  const boris = { did: 'boris', state: 'new', isThisDevice: false }
  // A phase that the contract does not know falls back to `idle`.
  expect(callViewOf({ ...call, phase: 'dreaming', participants: [boris] })).toMatchObject({
    phase: 'idle',
    participants: [{ self: false }],
  })
})
