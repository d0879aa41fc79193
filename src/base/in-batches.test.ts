/*
 * Checks how look-ups are grouped, and that a failed run rejects its callers without blocking
 * later ones.
 */
import { expect, it } from 'vitest'
import { inBatches } from './in-batches'

it('runs a lone look-up at once and shares the next run among those made meanwhile', async () => {
  const runs: number[][] = []
  const double = inBatches(async (numbers: number[]) => {
    runs.push(numbers)
    if (numbers.includes(9)) throw new Error('nine')
    return numbers.map((each) => each * 2)
  })
  // Key 1 starts a run synchronously, so 2 and 3 must wait for the next.
  expect(await Promise.all([1, 2, 3].map(double))).toEqual([2, 4, 6])
  expect(runs).toEqual([[1], [2, 3]])
  await expect(double(9)).rejects.toThrow('nine')
  expect(await double(4)).toBe(8)
})
