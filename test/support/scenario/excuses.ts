import type { Player } from './player'
import type { Snapshot } from './snapshot'

/**
 * Returns the guests who may end up unlike the others, because their inviter was removed. See the
 * known limits in SECURITY.md.
 */
export const findExcused = (all: readonly Snapshot[]): ReadonlySet<Player> =>
  new Set(
    all
      .map(({ player }) => player)
      .filter((player) => player.hasJoined)
      .filter((player) => isRefusedGuest(player, all) || isRemovedByRemoved(player, all)),
  )

/** Whether a member knows that the guest's inviter is removed, and has not seated the guest. */
function isRefusedGuest(
  { invitedBy, name, hasReturned }: Player,
  all: readonly Snapshot[],
  guests: readonly string[] = [],
): boolean {
  return all.some(({ player, seats }) => {
    if (player.removed || player.left || !player.hasJoined) return false
    // Two people who have both come back may have invited each other.
    const isOut = (inviter: Player) =>
      seats.some(({ who, leftReason }) => who === inviter.name && leftReason === 'removed') ||
      (!guests.includes(inviter.name) && isRefusedGuest(inviter, all, [...guests, name]))
    // A member who refuses somebody's return still has the closed seat of the stay before.
    const isSeated = seats.some(
      ({ who, hotPublicKey, isActive }) =>
        who === name && hotPublicKey && (isActive || !hasReturned),
    )
    return !isSeated && invitedBy.some(isOut)
  })
}

/**
 * Whether the guest was removed by his inviter, and a member who learned of the inviter's own
 * removal first has refused that: it cannot be told from a removal that she backdated.
 */
function isRemovedByRemoved({ inviter, remover, name }: Player, all: readonly Snapshot[]): boolean {
  if (!remover || remover !== inviter) return false
  return all.some(
    ({ player, seats }) =>
      !player.removed &&
      seats.some(({ who, leftReason }) => who === inviter.name && leftReason === 'removed') &&
      seats.some(({ who, isActive }) => who === name && isActive),
  )
}
