/*
 * Checks what the ledger asks for, how it caps what it tracks by id, and when it gives up. Each
 * test notes losses for one chat in a fresh ledger, then reads its state or what `ask` returns.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { LostEventLedger } from './lost-event-ledger'

const DAY = 86_400_000_000
const START = Date.UTC(2024, 4, 1) * 1000
const lost = (count: number, from = START) =>
  Array.from({ length: count }, (_, at) => ({
    id: `e${String(at).padStart(3, '0')}`,
    ts: from + at,
  }))
const nothingCame = async () => []

let ledger: LostEventLedger

beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  ledger = new LostEventLedger()
})

// The 300 times run from START to START + 299, so the 256 oldest stay and the first one folded is
// START + 256. The later floor of START + 5000 cannot raise it.
it('tracks the oldest 256 lost envelopes by id and folds the rest into a floor time', async () => {
  ledger.note('tea', lost(300))
  expect(ledger.pending('tea')).toBe(256)
  expect(ledger.floorOf('tea')).toBe(START + 256)
  ledger.note('tea', [], START + 5000)
  expect(ledger.floorOf('tea')).toBe(START + 256)
  expect((await ledger.ask('tea', nothingCame)).floorMs).toBe(START / 1000)
})

it('requests lost envelopes in rotating batches, from every stream of their days', async () => {
  ledger.note('tea', [...lost(5), { id: 'late', ts: START + DAY }])
  const { dd, floorMs } = await ledger.ask('tea', nothingCame)
  expect(floorMs).toBe(0)
  expect(dd).toHaveLength(7)
  expect(dd[0]).toEqual({
    st: 'membership',
    d: '2024-05-01',
    ids: ['e000', 'e001', 'e002', 'e003'],
  })
  // `e000` is closed as found, and the least asked come first: `e004` and `late`, then `e001` and
  // `e002` fill the batch of four.
  const next = await ledger.ask('tea', async () => ['e000'])
  expect(next.dd).toHaveLength(14)
  expect(next.dd[0]!.ids).toEqual(['e001', 'e002', 'e004'])
  expect(next.dd[7]).toEqual({ st: 'membership', d: '2024-05-02', ids: ['late'] })
  expect(ledger.close('tea', ['late', 'stranger'], 'an answer')).toBe(1)
  expect(ledger.pending('tea')).toBe(4)
})

it('gives up after three responses, counting empty ones but not cool-down refusals', async () => {
  ledger.note('tea', lost(1), START)
  const ask = async (rid: string) => {
    const { dd, floorMs } = await ledger.ask('tea', nothingCame)
    ledger.asked('tea', rid)
    return Boolean(dd.length || floorMs)
  }
  for (const rid of ['1', '2', '3']) {
    expect(await ask(rid)).toBe(true)
    ledger.answered('tea', rid, 'cool')
    ledger.answered('tea', 'other')
    // This one counts and clears the remembered id, so the repeat after it matches nothing. It
    // also ends the floor, which leaves rounds two and three to ask by id alone.
    ledger.answered('tea', rid, 'nothing')
    ledger.answered('tea', rid)
    expect(ledger.floorOf('tea')).toBe(0)
  }
  expect(await ask('4')).toBe(false)
})

it('gives up after twenty unanswered requests', async () => {
  ledger.note('tea', lost(1), START)
  for (let round = 0; round < 20; round++)
    expect((await ledger.ask('tea', nothingCame)).dd).toHaveLength(7)
  // Both counters stand at 20 now, so the 21st `ask` drops the envelope and the floor together.
  expect(await ledger.ask('tea', nothingCame)).toEqual({ dd: [], floorMs: 0 })
  expect([ledger.pending('tea'), ledger.floorOf('tea')]).toEqual([0, 0])
})
