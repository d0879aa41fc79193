import { logError } from '@/base/errors'
import type { ChatContext } from '../../chat-context'
import { restoreKeyEpochs } from '../../rotation/epochs'
import { handleSyncedEvents } from '../history/history'

/**
 * Applies one page of a chat's pending events when the user scrolls back to them. Returns how many
 * were applied.
 *
 * @param before id of the event that the page precedes; empty for the newest page
 */
export async function materializeChunk(
  context: ChatContext,
  chatId: string,
  before: string,
  size: number,
): Promise<number> {
  if (!chatId) throw new Error('дозаполнение: не назван чат')
  if (!(size > 0)) throw new Error('дозаполнение: не назван размер куска')
  const { db } = context
  const border = before ? await db.rawEvents.get(before) : undefined
  if (before && border?.chatId !== chatId) {
    console.warn(`[Лента] Кусок не дозаполнен: границы ${before} нет в журнале ${chatId}`)
    return 0
  }

  const rows = await db.pendingRawEventsBefore(chatId, border?.timestamp ?? 0, size)
  if (!rows.length) return 0
  await restoreKeyEpochs(context, chatId).catch(
    logError(`[Лента] Размотка эпох не удалась для ${chatId}:`),
  )
  await handleSyncedEvents(context, chatId, rows)
  const stored = await db.rawEvents.bulkGet(rows.map(({ id }) => id))
  const applied = stored.filter((row) => row?.materialized).length
  console.log(`[Лента] Кусок: прочитано ${rows.length}, выведено ${applied} (${chatId})`)
  return applied
}
