import { Dexie } from 'dexie'
import { logError } from '@/base/errors'
import type { ChatDatabase } from '@/storage/database'
import { MAX_UNVERIFIED_EVENTS } from '@/sync/exchange/answer-trust'
import type { ChatContext } from '../chat-context'
import { restoreKeyEpochs } from '../rotation/epochs'
import { applyEventSlices } from './history/history'
import { splitIntoBatches, SYNC_SLICE_SIZE } from './slices'

interface BacklogOptions {
  /** If a sweep is already running, schedules one more after it. */
  whenBusy?: 'rerun'
}

/** Applies the pending events in a chat's log and returns how many there were. */
export async function materializeBacklog(
  context: ChatContext,
  chatId: string,
  { whenBusy }: BacklogOptions = {},
): Promise<number> {
  const { db, backlogSweeping, backlogRerun } = context
  await restoreKeyEpochs(context, chatId).catch(
    logError(`[ChatService] Размотка эпох не удалась для ${chatId}:`),
  )
  if (backlogSweeping.has(chatId)) {
    if (whenBusy === 'rerun') backlogRerun.add(chatId)
    return 0
  }
  backlogSweeping.add(chatId)
  try {
    const ids = await pendingIds(db, chatId)
    const count = ids.membership.length + ids.others.length
    if (!count) return 0
    console.log(`[ChatService] Materializing backlog: ${count} events for ${chatId}`)
    await applyEventSlices(context, chatId, [
      ids.membership,
      ...splitIntoBatches(ids.others, SYNC_SLICE_SIZE),
    ])
    return count
  } finally {
    backlogSweeping.delete(chatId)
    if (backlogRerun.delete(chatId)) void context.seatWaits.applyLog(chatId)
  }
}

/**
 * Returns the ids of a chat's pending events, oldest first. The rows are not loaded, because a log
 * may hold more envelopes than fit in memory.
 */
async function pendingIds(db: ChatDatabase, chatId: string) {
  const ids = await db.rawEvents
    .where('[chatId+pending+timestamp]')
    .between([chatId, 1, Dexie.minKey], [chatId, 1, Dexie.maxKey])
    .primaryKeys()
  const stream = db.rawEvents.where('[chatId+streamType]').equals([chatId, 'membership'])
  const members = new Set(ids.length ? await stream.primaryKeys() : [])
  return {
    membership: ids.filter((id) => members.has(id)),
    others: ids.filter((id) => !members.has(id)),
  }
}

const sweptAtStart = new WeakSet<ChatContext>()

/** How long an event is kept that cannot be verified. Until then, each start tries it again. */
const UNVERIFIED_KEPT_MS = 30 * 24 * 3600 * 1000

/** Applies the pending events of all chats. Runs once per context; later calls do nothing. */
export async function sweepBacklogAtStart(context: ChatContext): Promise<void> {
  if (sweptAtStart.has(context)) return
  sweptAtStart.add(context)
  const chatIds = await sweepBacklog(context)
  const since = Date.now() - UNVERIFIED_KEPT_MS
  await context.db.dropUnverifiedEvents({ keep: MAX_UNVERIFIED_EVENTS, since })
  if (chatIds.size) console.log(`[ChatService] Добивка при старте: ${chatIds.size} чатов`)
}

/** Applies what closed pages have received but not applied. Returns the ids of the chats that had any. */
export async function sweepBacklog(context: ChatContext): Promise<ReadonlySet<string>> {
  await context.db.logLeftArrivals()
  const chatIds = await context.db.chatsWithPendingEvents()
  for (const chatId of chatIds)
    await materializeBacklog(context, chatId).catch(
      logError(`[ChatService] Добивка не удалась для ${chatId}:`),
    )
  return chatIds
}

/**
 * Applies up to `limit` pending events just before the event `before`. Returns how many were
 * applied.
 */
export async function materializeChunkBefore(
  context: ChatContext,
  chatId: string,
  before: string,
  limit: number,
): Promise<number> {
  const { materializeChunk } = await import('./apply/materialize-chunk')
  return materializeChunk(context, chatId, before, limit)
}
