import type { InviteStep } from './invite-flow'

/** Whether the join card is on screen, and whether it is still finding something out. */
export function joinCardState({
  onJoinRoute,
  step,
  inviteActive,
  joiningFromHere,
}: {
  onJoinRoute: boolean
  step: InviteStep
  inviteActive: boolean
  /** This page's own join runs, and what follows it. */
  joiningFromHere: boolean
}): { show: boolean; loading: boolean } {
  const isAwaited = onJoinRoute && step === 'idle'
  return {
    show: inviteActive || isAwaited || (joiningFromHere && step === 'completed'),
    loading: isAwaited || ['parsing', 'joining', 'completed'].includes(step),
  }
}
