import type { Player } from './player'
import type { Round } from './round'
import type { Snapshot } from './snapshot'

/** The known limits under which a player may end up unlike the others. See SECURITY.md. */
export type Excuse = 'away during a removal' | 'guest of a removed inviter'

export function findExcuses(round: Round, all: readonly Snapshot[]): Map<Player, Excuse> {
  const excuses = new Map<Player, Excuse>()
  for (const snapshot of all) {
    const { player } = snapshot
    if (!player.hasJoined) continue
    const excuse =
      isRefusedGuest(player, all) || isRemovedByRemoved(player, all)
        ? 'guest of a removed inviter'
        : excuseForMissingKey(round, snapshot, all)
    if (excuse) excuses.set(player, excuse)
  }
  return excuses
}

/** Whether a member knows that the guest's inviter is removed, and has not seated the guest. */
function isRefusedGuest({ invitedBy, name }: Player, all: readonly Snapshot[]): boolean {
  return all.some(({ player, seats }) => {
    if (player.removed || player.left || !player.hasJoined) return false
    const isOut = (inviter: Player) =>
      seats.some(({ who, leftReason }) => who === inviter.name && leftReason === 'removed') ||
      isRefusedGuest(inviter, all)
    const isSeated = seats.some(({ who, hotPublicKey }) => who === name && hotPublicKey)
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

/**
 * Explains why a player lacks a chat key made during their stay, if a limit does. Sync cannot bring
 * the key, because the others now encrypt their frames under it.
 */
function excuseForMissingKey(
  round: Round,
  own: Snapshot,
  all: readonly Snapshot[],
): Excuse | undefined {
  const { player, keys } = own
  const [rotation] = all
    .flatMap(({ rotations, log }) => rotations.map((each) => ({ ...each, log })))
    .filter(({ version }) => !keys.some((key) => key.version === version))
    .sort((a, b) => a.at - b.at)
  const removal = round.removals.findLast(({ at }) => at <= (rotation?.at ?? 0))
  if (!rotation || !removal) return undefined
  if (removal.gone.includes(player)) return undefined

  // The rotation cannot be verified without the remover's join and newest hot key.
  const needed = rotation.log.filter(
    ({ id, envelopeType, timestamp }) =>
      id === rotation.id || (['J', 'K'].includes(envelopeType) && timestamp / 1000 <= rotation.at),
  )
  return needed.some(({ id }) => wasAwayFor(round, own, id)) ? 'away during a removal' : undefined
}

/** Whether the relay never handed over the event, or did so only as the page was closing. */
function wasAwayFor({ relay }: Round, { player, log }: Snapshot, eventId: string): boolean {
  if (log.some(({ id }) => id === eventId)) return false
  return relay.frames
    .filter(({ client, dir, id }) => client === player.name && dir === 'out' && id === eventId)
    .every(({ at }) => player.closedAt.some((closed) => Math.abs(closed - at) < 1000))
}
