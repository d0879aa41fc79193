/*
 * Checks that a notice is due when the guard turns silent, but not while it stays silent, after
 * the user gave it up, or when the network is gone.
 */
import { expect, it } from 'vitest'
import type { GuardValue } from '../../contract/types'
import { guardNoticeDue } from './guard-notice'

const silent: GuardValue = { state: 'direct', reason: 'silent' }

// The last row keeps the reason 'silent', so the offline state has to outweigh it.
it.each<[string, GuardValue | undefined, GuardValue, boolean]>([
  ['the guard falls silent', { state: 'guarded' }, silent, true],
  ['it is silent at the start', undefined, silent, true],
  ['it stays silent', silent, silent, false],
  ['the user wants no guard', { state: 'guarded' }, { ...silent, background: 'permanent' }, false],
  ['the network is gone', { state: 'guarded' }, { state: 'offline', reason: 'silent' }, false],
])('when %s, says whether to notify the user', (_, before, now, isDue) => {
  expect(guardNoticeDue(before, now)).toBe(isDue)
})
