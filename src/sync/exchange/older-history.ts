import type { SyncContext } from '../sync-context'
import type { SyncFrame } from '../wire/frames'
import { announceNothing, broadcastAnnounce, firstRecentDay, hasOlderClient } from './announcing'
import { MAX_PEERS_PER_CHAT } from './comparing'
import { peerKey } from './guards'
import { chunkDateWithinHorizon } from './planning'

// Members compare only their recent days. So a newcomer would never learn of the older days if the page
// closed in the middle of a long history, or if no member who has them was online at first. The chat is
// therefore marked until all its days have been compared with those of a member who has them all.

/** How long the usual exchange may take before we ask for all days. */
export const ASK_ALL_AFTER_MS = 10_000

/** Call for each frame of another device. If our history is incomplete, each one is asked once. */
export function noteVoice(context: SyncContext, chatId: string, { S, D }: SyncFrame): void {
  const { heard } = context.questions.get(chatId) ?? {}
  const device = peerKey(chatId, S, D)
  if (!heard || heard.has(device) || heard.size >= MAX_PEERS_PER_CHAT) return
  heard.add(device)
  askLater(context, chatId)
}

const askLater = (context: SyncContext, chatId: string): void =>
  context.allDaysTimers.arm(chatId, ASK_ALL_AFTER_MS, () => askForAllDays(context, chatId))

async function askForAllDays(context: SyncContext, chatId: string): Promise<void> {
  if (!(await context.storage.lacksHistory(chatId)) || !(await context.takesPart(chatId))) return
  if (context.flow.isArriving(chatId) || context.hasUnansweredRequests(chatId))
    return askLater(context, chatId)
  // An older client always names all its days, and would send them all to one who has none.
  await (hasOlderClient(context, chatId) ? broadcastAnnounce : announceNothing)(context, chatId)
}

/**
 * Call with the days that we lack (keyed "stream:day:0") before requesting them. The newest arrive
 * first, and once we have them, nothing would tell that the older ones never came.
 */
export async function noteMissingDays(
  { retentionCutoff, storage }: SyncContext,
  chatId: string,
  days: readonly string[],
): Promise<void> {
  const cutoff = retentionCutoff(chatId)
  const isOld = (key: string) => {
    const [stream, date = ''] = key.split(':')
    // The membership stream needs no mark: members announce all its days to each device they are new to.
    return (
      stream !== 'membership' && date < firstRecentDay() && chunkDateWithinHorizon(date, cutoff)
    )
  }
  if (days.some(isOld) && !(await storage.lacksHistory(chatId)))
    await storage.setLacksHistory(chatId, true)
}

/** Removes the mark once everything has arrived that the comparison of all days has led to. */
export async function noteIfComplete(context: SyncContext, chatId: string): Promise<void> {
  const { allCompared, deferredAsks, followUps, storage } = context
  if (!allCompared.has(chatId) || context.hasUnansweredRequests(chatId) || followUps.has(chatId))
    return
  if ([...deferredAsks.values()].some((deferred) => deferred.chatId === chatId)) return
  allCompared.delete(chatId)
  if (!(await storage.lacksHistory(chatId))) return
  // The member may have been away when the latest messages were written.
  if (!(await storage.lacksLatest(chatId))) await storage.setLacksHistory(chatId, false)
}
