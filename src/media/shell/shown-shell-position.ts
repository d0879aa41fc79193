/** A seek that the shell has not reached yet. */
export interface PendingSeek {
  targetMs: number
  /** Counts the positions reported since. */
  waited: number
}

const SEEK_SETTLE_MS = 1500
const SEEK_SETTLE_REPORTS = 40

/**
 * After a seek, a shell goes on reporting the old position for a while. Returns the target until the
 * reports come close to it, or until there have been too many.
 */
export function shownShellPosition(
  pending: PendingSeek | undefined,
  reportedMs: number,
): { showMs: number; pending?: PendingSeek } {
  if (!pending || Math.abs(reportedMs - pending.targetMs) <= SEEK_SETTLE_MS)
    return { showMs: reportedMs }
  const waited = pending.waited + 1
  if (waited >= SEEK_SETTLE_REPORTS) return { showMs: reportedMs }
  return { showMs: pending.targetMs, pending: { ...pending, waited } }
}
