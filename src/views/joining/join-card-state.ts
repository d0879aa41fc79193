import type { InviteStep } from './invite-flow'

/** Returns whether the join card is shown, and whether it is in its loading state. */
export function joinCardState({
  onJoinRoute,
  step,
  inviteActive,
  joiningFromHere,
}: {
  onJoinRoute: boolean
  step: InviteStep
  inviteActive: boolean
  /** True from the start of a join on this page until its chat is on screen. */
  joiningFromHere: boolean
}): { show: boolean; loading: boolean } {
  const isAwaited = onJoinRoute && step === 'idle'
  return {
    show: inviteActive || isAwaited || (joiningFromHere && step === 'completed'),
    loading: isAwaited || ['parsing', 'joining', 'completed'].includes(step),
  }
}
