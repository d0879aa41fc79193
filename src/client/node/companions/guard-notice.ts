import { guardStateOf } from '../../contract/guard-state'
import type { GuardValue } from '../../contract/types'

/**
 * Whether to tell the user that the guard no longer answers: once, and not if they have chosen to do
 * without one.
 */
export const guardNoticeDue = (before: GuardValue | undefined, now: GuardValue): boolean =>
  guardStateOf(now) === 'silent' &&
  now.background !== 'permanent' &&
  !(before && guardStateOf(before) === 'silent')
