import { logError } from '@/base/errors'
import type { ChatContext } from '../../chat-context'
import type { MembershipPeriod } from '../../rosters/periods'
import { periodsWith, placeRefusedJoins } from '../../rosters/place-joins'
import { closeNoticesOfDeleted } from '../../signals/notices'
import { getsTimelineRow, isJoinMessage, isMembershipMessage } from '../apply/apply-message'
import { withStorageFullWarning } from '../event-log'
import type { SyncBatchSide } from './prepare-event'

/**
 * Performs the bulk writes collected for one part of a synced batch. Returns the ids of the events
 * that could not be written.
 */
export async function writeSide(
  context: ChatContext,
  chatId: string,
  side: SyncBatchSide,
  erased: readonly MembershipPeriod[],
): Promise<string[]> {
  const { db, readReceiptService } = context
  const lines = await selectTimelineMessages(context, chatId, side, erased)
  const write = async (some: typeof lines) =>
    closeNoticesOfDeleted(
      context,
      await withStorageFullWarning(() => db.persistMessages(some, { source: 'sync' })),
    )
  const lost = await writeAll(lines, write)
  const lostReactions = await writeAll(side.reactions, (some) => db.persistReactions(some))
  await readReceiptService.handleIncomingBatch(side.receiptItems)
  await db.markEventsMaterialized(side.done)

  const members = lines.flatMap(({ message }) => (isMembershipMessage(message) ? message : []))
  if (members.length) await placeRefusedJoins(context, chatId, members)
  return [...lost.map(({ logged }) => logged.id), ...lostReactions.map(({ eventId }) => eventId)]
}

/** Returns the messages that belong in the timeline, and adds the ids of the others to `done`. */
async function selectTimelineMessages(
  context: ChatContext,
  chatId: string,
  { messages, done }: SyncBatchSide,
  erased: readonly MembershipPeriod[],
): Promise<SyncBatchSide['messages']> {
  const stays = [...erased]
  if (messages.some(({ message }) => isJoinMessage(message))) {
    const added = messages.map(({ message }) => message)
    stays.push(...(await periodsWith(context.db, chatId, added)))
  }
  const lines = messages.filter(({ message }) => getsTimelineRow(context, message, stays))
  const shown = new Set(lines)
  for (const each of messages) if (!shown.has(each)) done.push(each.logged.id)
  return lines
}

/**
 * Writes the items in bulk. If that fails, retries them one by one and returns those that still
 * fail.
 */
async function writeAll<Item>(
  items: Item[],
  write: (items: Item[]) => Promise<unknown>,
): Promise<Item[]> {
  if (!items.length) return []
  try {
    await write(items)
    return []
  } catch (error) {
    if (items.length === 1) {
      logError('[ChatService] Synced event not written:')(error)
      return items
    }
  }
  const failed: Item[] = []
  for (const item of items) failed.push(...(await writeAll([item], write)))
  return failed
}
