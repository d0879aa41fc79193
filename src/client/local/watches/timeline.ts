import type { MessageView } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import { missingHistoryOf, onMissingHistoryChange } from '@/sync/missing'
import type { OlderEdge, TimelineRow, TimelineValue, ViewParams } from '../../contract/types'
import { refusedWatch, requireChat, sourceOf, type View } from './start'
import { followQuery } from './stored'
import { rowsInWindow } from './window'

export const watchTimeline: View<'timeline'> = ({ timeline }, params, deliver) => {
  const { db } = sourceOf(timeline, 'timeline')
  const chat = requireChat('timeline', params)
  refuseBadWindow(params)
  const follow = () => followQuery('timeline', () => timelineViewOf(db, params), deliver)
  let stop = follow()
  // The mark is no row, so no query hears of it. What the old one still reads is dropped with it.
  const stopMarks = onMissingHistoryChange(chat, () => {
    stop()
    stop = follow()
  })
  return () => {
    stopMarks()
    stop()
  }
}

function refuseBadWindow({ limit, around, aroundTs, win }: ViewParams['timeline']): void {
  if (!(limit > 0)) throw refusedWatch('timeline', ' без размера окна')
  if (around && aroundTs !== undefined)
    throw refusedWatch('timeline', ': around и aroundTs вместе — два якоря')
  if (win !== undefined && !(Number.isInteger(win) && win >= 0))
    throw refusedWatch('timeline', `: номер намерения win=${win} — не целое неотрицательное`)
}

async function timelineViewOf(
  db: ChatDatabase,
  params: ViewParams['timeline'],
): Promise<TimelineValue> {
  const { chat, win } = params
  const [{ messages, hasOlder, hasNewer }, foundedAt] = await Promise.all([
    rowsInWindow(db, params),
    foundingTime(db, chat),
  ])
  const olderEdge = hasOlder ? undefined : await olderEdgeOf(db, chat, messages[0])
  return {
    chatId: chat,
    messages: messages.map((row) => timelineRow(row, foundedAt)),
    hasOlder,
    hasNewer,
    ...(olderEdge && { olderEdge }),
    ...(win !== undefined && { win }),
  }
}

/** Microseconds; -Infinity while the chat's first event is not known. */
async function foundingTime(db: ChatDatabase, chat: string): Promise<number> {
  const rows = await db.messagesView.where('[chatId+type]').equals([chat, 'genesis']).toArray()
  return rows.find(({ ts }) => typeof ts === 'number')?.ts ?? -Infinity
}

function timelineRow(row: MessageView, foundedAt: number): TimelineRow {
  const { forwardedFrom, type, ts } = row
  const sentAt = forwardedFrom?.originalTimestamp
  return {
    ...row,
    // Older rows hold it as a text.
    ...(sentAt && { forwardedFrom: { ...forwardedFrom, originalTimestamp: new Date(sentAt) } }),
    ...(type !== 'genesis' && ts < foundedAt && { tsUntrusted: true }),
  }
}

/** Why a window shows nothing older than this row. */
async function olderEdgeOf(
  db: ChatDatabase,
  chat: string,
  oldest: MessageView | undefined,
): Promise<OlderEdge | undefined> {
  if (await isOlderEventWaiting(db, chat, oldest)) return 'not-materialized'
  const missingFrom = missingHistoryOf(chat)
  if (missingFrom && (!oldest || missingFrom <= dayOf(oldest))) return 'not-fetched'
  const record = await db.chats.get(chat)
  if ((record?.retentionErasedUntilMs ?? 0) > 0) return 'retention'
  return oldest?.type === 'genesis' ? 'end' : undefined
}

async function isOlderEventWaiting(
  db: ChatDatabase,
  chat: string,
  oldest: MessageView | undefined,
): Promise<boolean> {
  // 0 asks for any event.
  const before = oldest ? (await db.rawEvents.get(oldest.id))?.timestamp : 0
  if (typeof before !== 'number' || (oldest && before <= 0)) return false
  return (await db.pendingRawEventsBefore(chat, before, 1)).length > 0
}

/** UTC, as the marks of missing history. */
const dayOf = ({ ts, createdAt }: MessageView): string =>
  (ts > 0 ? new Date(ts / 1000) : createdAt).toISOString().slice(0, 10)
