import type { GuardValue } from './types'

/** Returns the guard's state for display. "silent" is a direct subscription whose keeper is down. */
export const guardStateOf = ({ state, reason }: GuardValue) =>
  state === 'direct' && reason === 'silent' ? 'silent' : state
