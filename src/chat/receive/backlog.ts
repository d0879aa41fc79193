import { Dexie } from 'dexie'
import type { ChatDatabase } from '@/storage/database'
import type { BacklogOptions, ChatContext } from '../context'
import { restoreKeyEpochs } from '../rotation/epochs'
import { applySlices } from './history'
import { inPieces, SYNC_SLICE_SIZE } from './slices'

/** Applies what waits in a chat's log, and says how many events there were. */
export async function materializeBacklog(
  context: ChatContext,
  chatId: string,
  { whenBusy }: BacklogOptions = {},
): Promise<number> {
  const { db, backlogSweeping, backlogRerun } = context
  await restoreKeyEpochs(context, chatId).catch(
    failure(`[ChatService] Размотка эпох не удалась для ${chatId}:`),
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
    await applySlices(context, chatId, [ids.membership, ...inPieces(ids.others, SYNC_SLICE_SIZE)])
    return count
  } finally {
    backlogSweeping.delete(chatId)
    if (backlogRerun.delete(chatId)) sweepAgain(context, chatId)
  }
}

/**
 * What waits in a chat's log, the oldest first. Only the ids: a log may hold more envelopes than
 * fit into memory.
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

function sweepAgain({ seatWaits }: ChatContext, chatId: string): void {
  seatWaits.noteLogWaiting(chatId)
  seatWaits
    .wake(chatId)
    .catch(failure(`[ChatService] Пробуждение ждущих места не удалось для ${chatId}:`))
}

const sweptAtStart = new WeakSet<ChatContext>()

/** Once in the page's life. */
export async function sweepBacklogAtStart(context: ChatContext): Promise<void> {
  if (sweptAtStart.has(context)) return
  sweptAtStart.add(context)
  const chatIds = await context.db.chatsWithPendingEvents()
  for (const chatId of chatIds)
    await context
      .materializeBacklog(chatId)
      .catch(failure(`[ChatService] Добивка при старте не удалась для ${chatId}:`))
  if (chatIds.size) console.log(`[ChatService] Добивка при старте: ${chatIds.size} чатов`)
}

/** Applies the newest events that wait before a known one, and says how many that were. */
export async function materializeChunkBefore(
  context: ChatContext,
  chatId: string,
  before: string,
  limit: number,
): Promise<number> {
  const { materializeChunk } = await import('./pages')
  return materializeChunk(context, chatId, before, limit)
}

const failure =
  (words: string) =>
  (error: unknown): void =>
    console.error(words, error)
