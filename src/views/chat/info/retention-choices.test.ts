/*
 * Checks how stored retention rules map to the choices on offer, and how choices become command
 * parameters again.
 */
import { expect, it } from 'vitest'
import {
  historyChoicesFor,
  historyDaysOf,
  historyHintOf,
  retentionChoiceOf,
  retentionParams,
  retentionRuleOf,
} from './retention-choices'

it('shows the file choice nearest to a stored rule, and the longer one on a tie', () => {
  // 730 days lie 365 from both three years and one year, and the longer period is compared first,
  // so it stays. 200 days are 18 from `months6` but 165 from `year1`.
  const rules = [undefined, { days: 0 }, { forever: true, days: 5 }, { days: 730 }, { days: 200 }]
  expect(rules.map((rule) => retentionChoiceOf(rule))).toEqual([
    'default',
    'default',
    'forever',
    'years3',
    'months6',
  ])
})

it('offers a stored history horizon that is no preset as the second choice', () => {
  expect(historyChoicesFor(30)).not.toContain('exact')
  // 100 days match no preset, the closest being 91, so "exact" has to carry the stored number.
  expect(historyChoicesFor(100).slice(0, 3)).toEqual(['all', 'exact', 'year1'])
  expect(historyDaysOf('exact', 100)).toBe(100)
})

it('keeps the other half of a retention rule, and clears the rule when nothing is left', () => {
  expect(retentionParams(retentionRuleOf('default'), 30)).toEqual({ horizonDays: 30 })
  // The horizon inside the rule is ignored: only the second argument counts, and its zero leaves
  // the horizon out.
  expect(retentionParams({ days: 365, horizonDays: 400 }, 0)).toEqual({ days: 365 })
  expect(retentionParams({ horizonDays: 30 }, 0)).toEqual({ clear: true })
})

it('does not say that old history is erased if the files are kept forever, which keeps all of it', () => {
  expect(historyHintOf({ horizonDays: 30 })).toBe('days30')
  expect(historyHintOf({ horizonDays: 30, forever: true })).toBe('all')
})
