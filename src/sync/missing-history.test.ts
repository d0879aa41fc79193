/*
 * Checks `set` by its return values and by the calls that listeners get. The throwing listener is
 * added first, so the calls to the second one show that a failure does not block those after it.
 */
import { expect, it, vi } from 'vitest'
import { MissingHistory } from './missing-history'

it('notifies a chat’s listeners once per change, even if one of them throws', () => {
  const error = vi.spyOn(console, 'error').mockReturnValue()
  const missing = new MissingHistory()
  const [heard, elsewhere] = [vi.fn(), vi.fn()]
  missing.onChange('tea', () => {
    throw new Error('no')
  })
  const stop = missing.onChange('tea', heard)
  missing.onChange('other', elsewhere)
  // The first null and both repeats change nothing, which leaves three changes.
  const changes = [null, '2024-05-01', '2024-05-01', '2024-05-02', null, null]
  expect(changes.map((day) => missing.set('tea', day))).toEqual([
    false,
    true,
    false,
    true,
    true,
    false,
  ])
  expect(missing.of('tea')).toBeUndefined()
  expect([heard, elsewhere, error].map(({ mock }) => mock.calls.length)).toEqual([3, 0, 3])
  stop()
  missing.set('tea', '2024-05-01')
  expect(heard).toHaveBeenCalledTimes(3)
  expect(missing.set('', '2024-05-01')).toBe(false)
})
