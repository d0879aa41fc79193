/*
 * Exercises presence first from end to end, then piece by piece. The first tests connect clients
 * to a test relay and poll until each sees the expected people. The later ones feed a
 * PresenceStore hand-made links, hashes and relay responses, which makes the order of events
 * exact. Last-seen times go to a fake localStorage that is emptied before each test but outlives
 * the stores within one.
 */
import { effect } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { addressFor, testClient, testPool, testRelay } from '@test/support/relay/relay-client'
import { sleep } from '@/base/sleep'
import type { Pool } from '@dev/relay/pool'
import type { PresenceLink, PresenceMode } from '@/relay/ports'
import { presenceHashOf } from './pool-watch'
import { LAST_SEEN_LIMIT, LastSeenMap, PresenceStore } from './presence'

const [ANNA, BORIS, CLARA, DORA, EMIL] = ['anna', 'boris', 'clara', 'dora', 'emil'].map(
  (name) => `did:kiv:${name}`,
) as [string, string, string, string, string]
/**
 * Dora and Emil never connect to a relay here. Without her own hash, Anna's list is Dora, Boris,
 * Emil, Clara, so pieces of two each mix somebody absent with somebody who comes online.
 */
const EVERYBODY = [ANNA, DORA, BORIS, EMIL, CLARA]

const stored = new Map<string, string>()
beforeEach(() => {
  stored.clear()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  })
})
afterEach(() => vi.unstubAllGlobals())

/**
 * The result follows the order of EVERYBODY, not that of arrival. The prefix 'did:kiv:' has 8
 * characters, so 'did:kiv:boris' becomes 'boris'.
 */
const onlineFor = (store: PresenceStore) =>
  EVERYBODY.filter(store.isOnline).map((did) => did.slice(8))

type Relay = Awaited<ReturnType<typeof testRelay>>

/** Connects a client that watches everybody's presence. */
async function person(
  relay: Relay,
  did: string,
  mode: PresenceMode = 'full',
  others: Relay[] = [],
) {
  const presence = new PresenceStore()
  const { router } = testClient({}, { presence, presenceMode: () => mode })
  // The strange pools are connected first, so the relay that lacks the common pool is already
  // there when the right one joins.
  for (const strange of others) {
    const other = await testPool(addressFor(strange, did), { slug: 'strange', key: 'k' })
    router.registerPool(other)
    await router.connectToServer(other.serverUrl, [other.id])
  }
  const pool = await testPool(addressFor(relay, did))
  router.registerPool(pool)
  await router.connectToServer(pool.serverUrl, [pool.id])
  // Hashing is asynchronous, and a pool without hashes has nothing to put in a ping. Hence the
  // refresh comes after this has finished.
  await presence.updateWatchList(pool.poolKey, pool.id, EVERYBODY, did)
  router.refreshPresence()
  return {
    presence,
    leave: () => router.halt(),
    /** Requests the next chunk from the relay, and returns who is currently shown as online. */
    look: () => {
      router.refreshPresence()
      return onlineFor(presence)
    },
  }
}

test.each([
  ['in one piece', 0, false],
  ['in pieces of two', 2, false],
  ['in pieces of two, beside a relay without the pool', 2, true],
])('users see each other go online and offline: %s', async (_, piece, hasOther) => {
  const relay = await testRelay()
  relay.set({ piece })
  const others = hasOther ? [await testRelay({ pools: [{ slug: 'strange', key: 'k' }] })] : []
  const anna = await person(relay, ANNA, 'full', others)
  const came: string[] = []
  // Registered before the others connect, so that it hears of both arrivals.
  anna.presence.onCameOnline((did) => came.push(did))
  const boris = await person(relay, BORIS, 'full', others)
  const clara = await person(relay, CLARA, 'full', others)

  await expect.poll(anna.look).toEqual(['boris', 'clara'])
  await expect.poll(boris.look).toEqual(['anna', 'clara'])
  await expect.poll(clara.look).toEqual(['anna', 'boris'])
  // Further passes over the list change nothing.
  const { version } = anna.presence
  // Hearing the same people reported again must neither raise the version nor call the listener a
  // second time.
  for (let round = 0; round < 6; round++) {
    anna.look()
    await sleep(10)
  }
  expect([anna.presence.version, came]).toEqual([version, [BORIS, CLARA]])

  boris.leave()
  // Does not use look, so the test itself requests no further chunk while it waits for Boris to
  // disappear.
  await expect.poll(() => onlineFor(anna.presence)).toEqual(['clara'])
  const seen = anna.presence.lastSeenAt(BORIS)!
  anna.presence.reset()
  expect(anna.presence.onlineCount).toBe(0)
  // Plays the app after a reload. This store watches nobody and has heard from no relay, so the
  // time can only come from storage.
  const afterReload = new PresenceStore()
  await afterReload.updateWatchList('key', 'pool', [])
  expect(afterReload.lastSeenAt(BORIS)).toBe(seen)
})

// The last column is whom Anna sees. If the relay keeps one presence per client, she still meets
// Boris in one pool, but Clara, who is only in 'work', sees nobody and stays unseen by Anna.
test.each([
  ['on a relay each', false, false, ['boris', 'clara']],
  ['on one relay', true, false, ['boris', 'clara']],
  ['on one relay that knows only the last ping', true, true, ['boris']],
])('users see each other in two pools %s', async (_, isShared, onePresence, seen) => {
  const [first, second] = [
    { slug: 'dev', key: 'dev' },
    { slug: 'work', key: 'work' },
  ]
  const relay = await testRelay({ pools: isShared ? [first, second] : [first] })
  const other = isShared ? relay : await testRelay({ pools: [second] })
  relay.set({ onePresence })
  const enter = async (did: string, pools: Pool[]) => {
    const presence = new PresenceStore()
    const { router } = testClient({}, { presence })
    for (const pool of pools) {
      const known = await testPool(addressFor(pool === first ? relay : other, did), pool)
      router.registerPool(known)
      await router.connectToServer(known.serverUrl, [known.id])
      await presence.updateWatchList(known.poolKey, known.id, EVERYBODY, did)
    }
    router.refreshPresence()
    return { presence, router }
  }
  const anna = await enter(ANNA, [first, second])
  const came: string[] = []
  anna.presence.onCameOnline((did) => came.push(did))
  const boris = await enter(BORIS, [first, second])
  const clara = await enter(CLARA, [second])
  await expect.poll(() => onlineFor(anna.presence)).toEqual(seen)
  for (const { router } of [anna, boris, clara, anna, boris, clara]) {
    router.refreshPresence()
    await sleep(10)
  }
  expect(onlineFor(anna.presence)).toEqual(seen)
  expect(onlineFor(clara.presence)).toEqual(onePresence ? [] : ['anna', 'boris'])
  // Boris shares two pools with Anna but may be announced only once. Both sides are sorted because
  // the order of arrival does not matter here.
  expect(came.toSorted()).toEqual(EVERYBODY.filter((did) => seen.includes(did.slice(8))).toSorted())

  // Leaving one pool leaves the other as it is.
  const [, left] = boris.router.getPools()
  // Boris leaves 'work', the only pool he has in common with Clara. Anna keeps seeing him through
  // 'dev'.
  await boris.router.removePool(left!.id)
  await expect.poll(() => onlineFor(clara.presence)).toEqual(onePresence ? [] : ['anna'])
  expect(onlineFor(anna.presence)).toEqual(seen)
})

test('a user in hidden mode sees others but is not seen; in economy mode, neither', async () => {
  const relay = await testRelay()
  const anna = await person(relay, ANNA)
  const boris = await person(relay, BORIS, 'hidden')
  const clara = await person(relay, CLARA, 'economy')
  await expect.poll(boris.look).toEqual(['anna'])
  expect([anna.look(), clara.look()]).toEqual([[], []])
  const told = relay.frames.filter(({ client, type }) => client === CLARA && type === 'ping')
  for (const { text } of told) expect(text).toContain('"p":"",')
})

const link = (id: string, carries = true): PresenceLink => ({
  id,
  poolId: 'pool',
  carries,
})
const hashes = (...dids: string[]) => Promise.all(dids.map((did) => presenceHashOf('key', did)))

async function watching(...dids: string[]): Promise<PresenceStore> {
  const store = new PresenceStore()
  await store.updateWatchList('key', 'pool', dids, ANNA)
  return store
}

test('sends the watch list only when it changed, and only on the connection that carries the pool', async () => {
  const store = await watching(BORIS, CLARA)
  const [own, boris, clara, dora] = await hashes(ANNA, BORIS, CLARA, DORA)
  const w = [boris, clara]
  expect(store.getPingPayload('economy', link('a'))).toBeUndefined()
  // This connection does not carry the pool, so the list is left out and does not count as sent.
  // That is why the next ping, on the other connection, still has it.
  expect(store.getPingPayload('full', link('b', false))).toEqual({ p: 'pool', h: own })
  expect(store.getPingPayload('hidden', link('a'))).toEqual({ p: 'pool', w })
  expect(store.getPingPayload('full', link('a'))).toEqual({ p: 'pool', h: own })
  // The same people in another order are no change: the old array stays, and nothing is sent
  // again.
  await store.updateWatchList('key', 'pool', [CLARA, BORIS], ANNA)
  expect(store.getPingPayload('hidden', link('a'))).toEqual({ p: 'pool' })

  expect(store.getPingPayload('hidden', link('b'))).toEqual({ p: 'pool', w })
  // Copies the array. Its contents are equal, but its new identity makes the next ping include it.
  store.markWatchListDirty()
  expect(store.getPingPayload('hidden', link('b'))).toEqual({ p: 'pool', w })
  // Started without waiting for each other. Only the last takes effect, so neither the lone Dora
  // nor the empty list is ever sent.
  await Promise.all([
    store.updateWatchList('key', 'pool', [DORA], ANNA),
    store.updateWatchList('key', 'pool', [], ANNA),
    store.updateWatchList('key', 'pool', [DORA, BORIS], ANNA),
  ])
  expect(store.getPingPayload('hidden', link('b'))).toEqual({ p: 'pool', w: [dora, boris] })
})

test('interprets relay responses against the watch list that was sent', async () => {
  const store = await watching(BORIS, CLARA, DORA)
  const [boris, clara, dora] = await hashes(BORIS, CLARA, DORA)
  store.getPingPayload('full', link('a'))
  // Changes the list but sends no ping, so the responses below still refer to Boris, Clara, Dora.
  await store.updateWatchList('key', 'pool', [EMIL, DORA, CLARA, BORIS], ANNA)
  // Covers indexes 0 and 1: Boris is online, Clara is not. The next response starts at 2 and, with
  // 0 as its end, runs to the end of the list, which is Dora.
  store.processChunk([boris!], 2, link('a'))
  store.processChunk([dora!], 0, link('a'))
  expect(onlineFor(store)).toEqual(['dora', 'boris'])
  // Neither response may count: the first comes from a connection that was sent no list, the
  // second from one that does not carry the pool. Otherwise everybody would go offline.
  store.processChunk([], 0, link('b'))
  store.processChunk([], 0, link('a', false))
  expect(store.onlineCount).toBe(2)

  // A response to the old list arrives after the new one was sent.
  store.getPingPayload('full', link('a'))
  // Read against the new list, this covers Emil and Dora, takes Dora offline and leaves the cursor
  // at 2. The next response also ends at 2, so reading restarts at 0 and Dora is back. The last
  // one covers Clara and Boris.
  store.processChunk([boris!], 2, link('a'))
  store.processChunk([dora!], 2, link('a'))
  store.processChunk([clara!, boris!], 0, link('a'))
  expect(onlineFor(store)).toEqual(['dora', 'boris', 'clara'])
  // Dora and Boris are no longer watched, so they stop being shown as online without any word from
  // the relay.
  await store.updateWatchList('key', 'pool', [CLARA], ANNA)
  expect(onlineFor(store)).toEqual(['clara'])
})

test('a relay tells who is online in the pools that it serves, and nowhere else', async () => {
  const store = await watching(BORIS)
  await store.updateWatchList('other key', 'work', [BORIS], ANNA)
  const [boris] = await hashes(BORIS)
  const other = { ...link('b'), poolId: 'work' }
  store.getPingPayload('full', link('a'))
  store.getPingPayload('full', other)
  const shown: boolean[][] = []
  // Runs at once and again after each change it depends on, so the list below also proves that the
  // first update, a hash of one pool sent by the other's relay, changed nothing.
  effect(() => shown.push([store.isOnlineAt('a', BORIS), store.isOnlineAt('b', BORIS)]))

  store.applyUpdate(boris!, true, undefined, 'b')
  store.processChunk([await presenceHashOf('other key', BORIS)], 0, other)
  store.applyUpdate(boris!, true, undefined, 'a')
  store.forgetOnline('a')
  expect(shown).toEqual([
    [false, false],
    [false, true],
    [true, true],
    [false, true],
  ])
  expect(store.isOnline(BORIS)).toBe(true)
})

test('ignores out-of-order updates, and notifies listeners and reactive readers', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const store = await watching(BORIS)
  const [own, boris, stranger] = await hashes(ANNA, BORIS, EMIL)
  const came: string[] = []
  const shown: boolean[] = []
  // Comes first on purpose: its error must be logged and must not keep the next listener from
  // being called.
  store.onCameOnline(() => {
    throw new Error('broken')
  })
  const stop = store.onCameOnline((did) => came.push(did))
  effect(() => shown.push(store.isOnline(BORIS)))
  store.getPingPayload('full', link('a'))
  const update = (hash: string, on: boolean, ts?: number) => store.applyUpdate(hash, on, ts, 'a')

  update(boris!, true, 5)
  update(boris!, false, 4)
  // The user's own hash counts as online but is not announced, hence two people online and one
  // arrival. The stranger's hash belongs to nobody watched and is dropped.
  update(own!, true)
  update(stranger!, true)
  expect([came, store.onlineCount]).toEqual([[BORIS], 2])
  update(boris!, false, 6)
  stop()
  update(boris!, true)
  // The second true comes from the user's own update, which reruns the reader though Boris is
  // unchanged. The update with time 4 is older than 5 and causes no run.
  expect([came, shown]).toEqual([[BORIS], [false, true, true, false, true]])
  expect(console.error).toHaveBeenCalledWith(
    '[Presence] cameOnline handler error:',
    Error('broken'),
  )
  vi.restoreAllMocks()
})

test('LastSeenMap keeps the most recently seen users and tolerates storage errors', () => {
  const seen = new LastSeenMap()
  for (let at = 1; at <= LAST_SEEN_LIMIT; at++) seen.note(`did:${at}`, at)
  // Makes the oldest entry the newest. The map is full, so the next person pushes out did:2, while
  // did:3 stays.
  seen.note('did:1', 5000)
  seen.note('did:new', 5001)
  expect([seen.of('did:1'), seen.of('did:2'), seen.of('did:3')]).toEqual([5000, undefined, 3])
  expect([seen.note('', 1), seen.note('a', NaN), seen.note('a', 0)]).toEqual([false, false, false])
  expect([seen.note('did:new', 5000), seen.of('did:new')]).toEqual([false, 5001])

  const refuse = () => {
    throw new Error('full')
  }
  seen.save({ setItem: refuse })
  // Unusable text leaves the map empty, but a bad entry costs only itself: the string and the
  // negative number are dropped, and 7 is kept.
  for (const text of ['no json', 'null', '[]', '{"a":"5","b":-1,"c":7}']) {
    const fresh = new LastSeenMap()
    fresh.load({ getItem: () => text })
    expect(['a', 'b', 'c'].map(fresh.of)).toEqual([
      undefined,
      undefined,
      text[0] === '{' ? 7 : undefined,
    ])
  }
})

test('LastSeenMap forgets a time that turns out to lie in the future', () => {
  const seen = new LastSeenMap()
  const now = Date.now()
  seen.note(ANNA, now + 3_600_000)
  expect(seen.of(ANNA)).toBeUndefined()
  // Earlier than the time noted before, which would normally be refused. It must be accepted here,
  // or a clock that once ran an hour ahead would block real times.
  seen.note(ANNA, now)
  expect(seen.of(ANNA)).toBe(now)
})
