/*
 * Checks when `liveQuery` runs its query again, which results it delivers, and how it treats runs
 * that hang, fail or are hurried. The tests subscribe through `follow`, change rows through `put`
 * and wait for the latest recorded entry. To show that something does not happen, they sleep
 * briefly and look at the record again. Gates such as `release` hold a run open at a chosen point,
 * so that commits can land in the middle of it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { sleep } from '@/base/sleep'
import { liveQuery, type LiveQuery } from './live-query'
import { ChatTables } from './tables'
import { until } from '@test/support/until'

let db: ChatTables
const stops: (() => void)[] = []

beforeEach(async () => {
  // The random name keeps the rows of one test out of the next, since nothing here deletes the
  // databases.
  db = new ChatTables(`live-${Math.random()}`)
  await db.open()
})
afterEach(() => {
  // `splice(0)` empties the list as it returns it, so the next test does not stop these
  // subscriptions again.
  for (const stop of stops.splice(0)) stop()
  vi.restoreAllMocks()
})

/**
 * Subscribes to a query and records its results and errors. `until` waits for the latest one to
 * equal a value.
 */
function follow<T>(query: LiveQuery<T>) {
  const heard: unknown[] = []
  // Stores an error as a pair such as ['error', e], while results are stored bare.
  const record = (kind: string) => (value: unknown) => void heard.push([kind, value])
  const { unsubscribe } = query.subscribe({
    next: (value) => void heard.push(value),
    error: record('error'),
    silent: record('silent'),
  })
  stops.push(unsubscribe)
  return {
    heard,
    unsubscribe,
    // Compares only the latest entry, so intermediate results may appear or be skipped.
    until: (value: unknown) => until(() => expect(heard.at(-1)).toEqual(value)),
  }
}

const put = (key: string, value: unknown) => db.searchMeta.put({ key, value })
/**
 * A missing row gives null, which differs from the undefined that `heard.at(-1)` gives before the
 * first result.
 */
const value = async (key: string) => (await db.searchMeta.get(key))?.value ?? null

test('re-runs when any row it read changes, and not for other rows or after unsubscribing', async () => {
  const live = follow(
    liveQuery(async () => {
      // The native promises before and between the reads check that later reads are still
      // recorded. If they were not, the write to `b` below would cause no run.
      await Promise.resolve()
      const a = await value('a')
      await Promise.resolve()
      return [a, await value('b')]
    }),
  )
  await live.until([null, null])
  await put('b', 1)
  await live.until([null, 1])
  await put('a', 2)
  await live.until([2, 1])
  const runs = live.heard.length
  await put('c', 3)
  await sleep(30)
  expect(live.heard.length).toBe(runs)
  live.unsubscribe()
  await put('a', 4)
  await sleep(30)
  expect(live.heard.length).toBe(runs)
})

test('does not run for any number of commits to other rows, and still runs for the next to its own', async () => {
  const read = vi.fn<() => Promise<unknown>>(() => value('a'))
  const live = follow(liveQuery(read))
  await live.until(null)
  for (let count = 1; count <= 250; count++) await put(`other ${count}`, count)
  // This one call is the initial run: none of the 250 commits overlaps the range read for `a`.
  expect(read).toHaveBeenCalledTimes(1)
  await put('a', 1)
  await live.until(1)
  expect(read).toHaveBeenCalledTimes(2)
})

test('picks up changes made during a run, and tracks the reads of a run that had to wait', async () => {
  let release: (() => void) | undefined
  const live = follow(
    liveQuery(async () => {
      const a = await value('a')
      await db.transaction('r', db.searchMeta, () => db.searchMeta.count())
      // Only a run that has read 'slow' stops here, after reading `a` and before reading `b`.
      if (a === 'slow') await new Promise<void>((resolve) => (release = resolve))
      return [a, await value('b')]
    }),
  )
  await live.until([null, null])
  await put('a', 'slow')
  await until(() => expect(release).toBeDefined())
  // This commit queues a new run behind the held one. The write to `b` adds no further run,
  // because the queued one has not started reading and will see both changes. After the release,
  // the held run returns ['slow', 1] and the queued one ['fast', 1].
  await put('a', 'fast')
  await put('b', 1)
  release!()
  await live.until(['fast', 1])
  await put('b', 2)
  await live.until(['fast', 2])
})

test('starts the next run after a timeout if one hangs, and drops the late result', async () => {
  const warned = vi.spyOn(console, 'warn').mockReturnValue()
  let release: (() => void) | undefined
  const live = follow(
    liveQuery(
      async () => {
        const a = await value('a')
        if (a === 'hangs') await new Promise<void>((resolve) => (release = resolve))
        return a
      },
      { lateLimitMs: 50 },
    ),
  )
  await live.until(null)
  await put('a', 'hangs')
  await until(() => expect(release).toBeDefined())
  // The third run waits until 50 ms after the hanging second run started, then goes ahead and
  // delivers 'new'.
  await put('a', 'new')
  await live.until('new')
  expect(warned).toHaveBeenCalledWith(
    '[liveQuery] прогон не кончился за 50 мс, следующий его не ждёт',
  )
  // The second run now returns 'hangs', but the third has already been delivered, so the lower run
  // number gets it dropped.
  release!()
  await sleep(30)
  expect(live.heard).not.toContain('hangs')
})

test('after an error, keeps watching the rows of its last successful run', async () => {
  let failing = false
  const live = follow(
    liveQuery(async () => {
      if (failing) throw new Error('broken')
      return value('a')
    }),
  )
  await live.until(null)
  failing = true
  // The run this causes throws before it reads anything. It takes over the ranges of the first
  // run, without which the second write to `a` would start nothing.
  await put('a', 1)
  await live.until(['error', new Error('broken')])
  failing = false
  await put('a', 2)
  await live.until(2)
})

test('reports a closed database to silent() rather than error()', async () => {
  const live = follow(liveQuery(() => value('a')))
  await live.until(null)
  db.close()
  await db.open()
  const closed = follow(
    liveQuery(async () => {
      db.close()
      return value('a')
    }),
  )
  // The arrays must also match in length, so an extra 'error' entry would fail.
  await until(() =>
    expect(closed.heard).toMatchObject([['silent', { name: 'DatabaseClosedError' }]]),
  )
})

test('keeps a gap between reads, and still delivers the last change and later ones', async () => {
  // The gap counts from the end of a read, so the distance between two starts is at least as long.
  const starts: number[] = []
  const read = () => {
    starts.push(performance.now())
    return value('a')
  }
  const live = follow(liveQuery(read, { gapMs: () => 100 }))
  await live.until(null)
  for (let count = 1; count <= 20; count++) await put('a', count)
  await live.until(20)
  await put('a', 'later')
  await live.until('later')
  // Timers may fire a little early by this clock.
  for (const [at, start] of starts.slice(1).entries())
    expect(start - starts[at]!).toBeGreaterThan(90)
})

test('does not wait for the gap when it is told to hurry', async () => {
  let hurry = () => {}
  const stopped = vi.fn()
  const onHurry = (callback: () => void) => {
    hurry = callback
    return stopped
  }
  // The first run has no earlier read and starts at once. After it, 1e9 ms is more than 11 days,
  // so only `hurry` can bring the next result in time. The value also stays below the 2^31 ms
  // limit of `setTimeout`, past which a timer fires immediately.
  const live = follow(liveQuery(() => value('a'), { gapMs: () => 1e9, onHurry }))
  await live.until(null)
  await put('a', 1)
  await sleep(30)
  expect(live.heard).toEqual([null])
  hurry()
  await live.until(1)
  // Here the row changes only after the call.
  hurry()
  // With no gap in progress, the call was remembered. It cuts the wait of the next run to 0 and is
  // then used up.
  await put('a', 2)
  await live.until(2)
  live.unsubscribe()
  expect(stopped).toHaveBeenCalledOnce()
})

test('keeps track of the rows it reads while long chains of promises and transactions run', async () => {
  const hurries: (() => void)[] = []
  const hurryAll = () => {
    for (const hurry of hurries) hurry()
  }
  const onHurry = (hurry: () => void) => (hurries.push(hurry), () => {})
  const readBoth = async () => {
    const a = await value('a')
    await db.transaction('r', db.searchMeta, () => db.searchMeta.count())
    return a
  }
  // Mixes queries without a gap with ones that `hurryAll` can catch in the middle of a gap.
  const queries = [0, 20, 0, 20].map((gap) =>
    follow(liveQuery(readBoth, { gapMs: () => gap, onHurry })),
  )
  // Inside a transaction, the library would make this a promise of its own.
  const settled = Promise.resolve()
  const keepBusy = async () => {
    for (let turn = 0; turn < 3000; turn++) await settled
  }
  for (let count = 1; count <= 150; count++) {
    await put('a', count)
    void keepBusy()
    hurryAll()
    const writing = db.transaction('rw', db.searchMeta, async () => {
      await put('other', count)
      await keepBusy()
      hurryAll()
    })
    // A transaction without requests commits by itself.
    writing.catch(() => {})
    await sleep(count % 5)
  }
  // A query that had lost track of its reads would stay at an earlier count.
  for (const live of queries) await live.until(150)
})

test('lets code write that has waited for the same read as a query', async () => {
  let reading: Promise<unknown> | undefined
  const readOnce = () => (reading ??= value('a'))
  const live = follow(liveQuery(async () => [await readOnce(), await value('b')]))
  // The query has to start the shared read itself, so that the promise comes from its zone and not
  // from the test.
  while (!reading) await sleep(0)
  await readOnce()
  // Dexie refuses writes inside a live query, so this would fail if the await above had resumed in
  // the query's zone.
  await put('b', 2)
  await live.until([null, 2])
})
