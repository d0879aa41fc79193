/*
 * Checks the budget rules at their exact boundaries, with plain numbers and no store.
 */
import { expect, it } from 'vitest'
import { budgetChoices, budgetTight, overBudget, shouldAskBudget } from './space-budget'

const GIB = 1024 ** 3
const WEEK = 7 * 86_400_000
const postponed = { postponedAt: 0, postponedAtUsage: 9 * GIB }

it.each([
  ['at 8 GiB', { usage: 8 * GIB }, true],
  ['below 8 GiB', { usage: 8 * GIB - 1 }, false],
  ['after an answer', { asked: true }, false],
  ['with a budget', { budget: 16 * GIB }, false],
  ['soon after "Later"', { ...postponed, usage: 17 * GIB, now: WEEK - 1 }, false],
  ['a week after "Later"', { ...postponed, now: WEEK }, true],
  ['once the usage has doubled', { ...postponed, usage: 18 * GIB }, true],
])('decides whether to ask for a budget %s', (_, facts, isDue) => {
  // Due by default, so each row shows what its own facts change.
  const usual = { usage: 9 * GIB, budget: null, asked: false, now: 0 }
  expect(shouldAskBudget({ ...usual, ...facts })).toBe(isDue)
})

// The target is the usage plus a quarter of the free space. With 9 used and 60 free it is 24,
// equally far from 16 and 32, and the smaller wins. With 2 free, no option lies between 9 and 11,
// so the largest affordable one, 8, is left.
it.each([
  [9, 50, [16, 32], 16],
  [9, 60, [16, 32, 64], 16],
  [9, 80, [16, 32, 64], 32],
  [9, 2, [8], 8],
  [1, -3, [2], 2],
])('with %i GiB used and %i free, offers %j and recommends %i', (used, free, options, best) => {
  expect(budgetChoices(used * GIB, free * GIB)).toEqual({
    options: options.map((option) => option * GIB),
    recommended: best * GIB,
  })
})

// At 90 of 100, exactly a tenth is left, which is already tight; using all 100 is not yet over.
it('calls a budget tight in its last tenth, and exceeded beyond it', () => {
  expect([89, 90].map((usage) => budgetTight(usage, 100))).toEqual([false, true])
  expect([100, 101].map((usage) => overBudget(usage, 100))).toEqual([false, true])
  expect([budgetTight(1, null), overBudget(1, null)]).toEqual([false, false])
})
