import { afterAll, afterEach, describe, it, onTestFinished, vi } from 'vitest'
import { OPERATIONS, REMOVALS } from '@test/support/scenario/operations'
import { playRound } from '@test/support/scenario/play-round'
import { ACCOUNT_DATA } from '@test/support/scenario/account-data'
import { SHARED_DATA } from '@test/support/scenario/shared-data'

// A client watches tables for as long as its page lives. Here all pages share a process, and the
// clients of earlier rounds would slow down each later one.
vi.mock(import('@/storage/db/watch-table'), async (importOriginal) => {
  const original = await importOriginal()
  const watchTable: typeof original.watchTable = (table, listener) => {
    const stop = original.watchTable(table, listener)
    onTestFinished(stop)
    return stop
  }
  return { ...original, watchTable }
})

// Each device can have its own clock.
vi.mock(import('@/base/steady-now'), async () =>
  (await import('@test/support/device-clock')).mockSteadyNow(),
)
vi.mock(import('@/protocol/time'), async (original) =>
  (await import('@test/support/device-clock')).mockTime(original),
)
vi.mock(import('@/storage/messages/relay-clock'), async (original) =>
  (await import('@test/support/device-clock')).mockRelayClock(original),
)

afterEach(() => {
  vi.clearAllMocks()
})

/** Reads a list of seeds and ranges, such as "7,100-199". */
const parseSeeds = (text: string): number[] =>
  text.split(',').flatMap((part) => {
    const [first = NaN, last = first] = part.split('-').map(Number)
    return Array.from({ length: last - first + 1 }, (_, at) => first + at)
  })

const seeds = parseSeeds(process.env.SEEDS ?? '1-3')

describe.each([
  ['without removals', OPERATIONS, {}],
  ['with removals', [...OPERATIONS, ...SHARED_DATA, ...REMOVALS], {}],
  ['with a second device', [...OPERATIONS, ...SHARED_DATA, ...ACCOUNT_DATA], { hasTablet: true }],
])('a random round %s', (kind, operations, options) => {
  const counts = new Map<string, number>()

  it.each(seeds)('ends equal for seed %i', async (seed) => {
    const excused = await playRound(`${seed} ${kind}`, operations, options)
    const ending = excused.length ? 'equal but for the guest of a removed inviter' : 'equal'
    counts.set(ending, (counts.get(ending) ?? 0) + 1)
  })

  afterAll(() => {
    if (!process.env.SEEDS) return
    for (const [ending, count] of counts) console.info(`${kind}: ${count} ${ending}`)
  })
})
