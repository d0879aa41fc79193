import { countWork } from '@/base/counters'
import type { SyncContext } from '../sync-context'
import type { ChunkRequest, ChunkResponse, RefusalReason, SyncEvent } from '../wire/frames'

/** The number of events that fit in a frame which even a slow line delivers at once. */
export const QUICK_EVENTS = 8

/**
 * Keeps the first events, up to a message that was edited or deleted: until the change arrived, the
 * requester would read it as it was before. A newcomer gets only those about membership, which all else is
 * checked against. The newest messages are sent next, and old ones would seem to come right before them.
 */
export async function beginningOf(
  { storage }: SyncContext,
  response: ChunkResponse,
  isNewcomer: boolean,
): Promise<ChunkResponse & { events: SyncEvent[] }> {
  const { events = [] } = response
  const eligible = isNewcomer ? events.filter(({ st }) => st === 'membership') : events
  const first = eligible.slice(0, QUICK_EVENTS)
  const changed = await storage.getChangedMessages(first.map(({ id }) => id))
  const end = first.findIndex(({ id }) => changed.has(id))
  const beginning = { ...response, events: end < 0 ? first : first.slice(0, end) }
  delete beginning.more
  return beginning
}

/** Sends the first events ahead, so that the other members soon see that the request is answered. */
export async function sendQuickly(
  context: SyncContext,
  chatId: string,
  response: ChunkResponse,
  isNewcomer: boolean,
): Promise<void> {
  const { events = [], chunks, dd } = response
  if (chunks.length || dd || events.length <= 4 * QUICK_EVENTS)
    return send(context, chatId, response)
  const beginning = await beginningOf(context, response, isNewcomer)
  if (beginning.events.length) await send(context, chatId, beginning)
  const sent = new Set(beginning.events)
  await send(context, chatId, { ...response, events: events.filter((each) => !sent.has(each)) })
}

export async function refuse(
  context: SyncContext,
  chatId: string,
  { rid, mt }: ChunkRequest,
  why: RefusalReason,
  pauseMs = 0,
): Promise<void> {
  // Without a session tag, the requester could not tell that the refusal is meant for it.
  if (!mt) return
  countWork(`sync.crs.refused.${why}`)
  const pause = Math.ceil(pauseMs)
  const head = { T: 'CRS' as const, ...(await context.frameHeader(chatId)), rid, rt: mt }
  await context.sendSync({ ...head, chunks: [], why, ...(pause > 0 && { wait_ms: pause }) }, chatId)
}

export function send(context: SyncContext, chatId: string, response: ChunkResponse): Promise<void> {
  const count = countResponseEvents(response)
  countWork('sync.crs.sent')
  countWork('sync.crs.events.sent', count)
  console.log(`[SyncCoordinator] Sending ${count} events of ${chatId}`)
  return context.sendSync(response, chatId)
}

export const countResponseEvents = ({ chunks, events = [], dd = [] }: ChunkResponse): number =>
  [...chunks, ...dd].reduce((sum, part) => sum + part.events.length, events.length)
