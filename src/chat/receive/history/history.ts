import type { RawEventRow } from '@/storage/schema'
import { MAX_UNVERIFIED_EVENTS } from '@/sync/exchange/answer-trust'
import type { ChatContext } from '../../chat-context'
import type { Job } from '../../locks'
import { updateUnreadAfterHistory } from '../../signals/unread-after-history'
import { newestFirst, splitSyncSlices } from '../slices'
import { applySlice, type Batch, openArrived } from './apply-slice'

/**
 * Applies events that came from sync, the newest first, because the user is waiting for them. They
 * trigger no notifications and no ringing.
 */
export async function handleSyncedEvents(
  context: ChatContext,
  chatId: string,
  rows: readonly RawEventRow[],
): Promise<void> {
  const arrivals = context.db.arrivingEvents.arrivalsOf(rows.map(({ id }) => id))
  try {
    const slices = newestFirst(splitSyncSlices(rows))
    const received = new Map(rows.map((row) => [row.id, row]))
    await applyEventSlices(
      context,
      chatId,
      slices.map((slice) => slice.map(({ id }) => id)),
      received,
    )
  } finally {
    await context.db.finishArrivals(arrivals)
  }
}

/** Applies events by id. The chat's lock is released between slices to let live events in. */
export async function applyEventSlices(
  context: ChatContext,
  chatId: string,
  slices: readonly (readonly string[])[],
  received: Batch['received'] = new Map(),
): Promise<void> {
  const later: Job[] = []
  const batch: Batch = {
    context,
    chatId,
    received,
    later,
    receipts: [],
    foldTouched: 0,
    leftUnapplied: false,
  }
  const leave = context.state.historyBatches.enter(chatId)
  try {
    let opening = openArrived(batch, slices[0])
    for (const [at, ids] of slices.entries()) {
      const opened = await opening
      const apply = () => applySlice(batch, ids, opened)
      const applied = context.locks.withLiveChatLock(chatId, apply, { later })
      // The first slice may bring the keys and members that the others are checked against.
      const isMessage = (id: string) => received.get(id)?.envelopeType === 'M'
      if (at === 0 && !ids.every(isMessage)) await applied
      opening = openArrived(batch, slices[at + 1])
      await applied
    }
  } finally {
    leave()
    afterSyncedBatch(batch)
  }
}

/**
 * Starts a batch's follow-up jobs without awaiting them: they may need the network, or the lock
 * that the caller takes next.
 */
function afterSyncedBatch(batch: Batch): void {
  const { context, chatId, received, later, receipts, foldTouched, leftUnapplied } = batch
  if (leftUnapplied) context.seatWaits.noteLogWaiting(chatId)
  if (foldTouched) {
    later.push(() => context.membershipChanges.checkKeyDue(chatId))
    later.push(() => context.membershipChanges.followUp(chatId))
  }
  if (context.db.unverifiedEvents.readmit(chatId, MAX_UNVERIFIED_EVENTS / 2))
    later.push(async () => context.sync?.requestSync(chatId))
  // This job goes first, because the others may wait for the network.
  later.unshift(() => updateUnreadAfterHistory(context, chatId, received.values(), receipts))
  void context.locks.runJobs(chatId, later)
}

/**
 * Whether a chat's history is still being requested or applied, so a missing key may yet arrive.
 */
export const isCatchingUp = (context: ChatContext, chatId: string): boolean =>
  context.state.historyBatches.isRunning(chatId) ||
  context.sync?.sessionOf(chatId)?.hasOpenRequest === true
