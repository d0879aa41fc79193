/*
 * Checks row by row when the join card shows and when it loads; a completed invite keeps the card
 * only for a join begun on this page.
 */
import { expect, it } from 'vitest'
import type { InviteStep } from './invite-flow'
import { joinCardState } from './join-card-state'

it.each<
  [onJoinRoute: boolean, InviteStep, joiningFromHere: boolean, show: boolean, loading: boolean]
>([
  [true, 'idle', false, true, true],
  [false, 'idle', false, false, false],
  [true, 'parsing', false, true, true],
  [false, 'ready', false, true, false],
  [true, 'error', false, true, false],
  [false, 'joining', true, true, true],
  [false, 'completed', true, true, true],
  [false, 'completed', false, false, true],
])(
  'computes show and loading (join route: %s, step: "%s", joining: %s)',
  (onJoinRoute, step, joiningFromHere, ...shown) => {
    // Derived the same way as the flow's `isActive`, so no row can pair a step with an
    // `inviteActive` that contradicts it.
    const inviteActive = step !== 'idle' && step !== 'completed'
    const { show, loading } = joinCardState({ onJoinRoute, step, inviteActive, joiningFromHere })
    expect([show, loading]).toEqual(shown)
  },
)
