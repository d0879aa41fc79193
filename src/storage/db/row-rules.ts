import { infoTagsOf } from '@/protocol/events/info-tags'
import type { MessageView } from '@/protocol/types'
import { indexTerms } from '@/text/terms'
import { orderKeyOf, type OrderFields } from '../messages/order'
import type { FileMetadataRow, MessageSearchRow } from '../schema'

/** The message types whose text is searchable. */
export const SEARCHABLE_TYPES: ReadonlySet<string> = new Set([
  'text',
  'forward',
  'image',
  'file',
  'voice',
  'support_request',
])

type MessageText = Pick<MessageView, 'type' | 'content' | 'isDeleted'>
type File = Pick<FileMetadataRow, 'name' | 'info' | 'isDeleted'>

export const isSearchable = (row: MessageText): boolean =>
  !row.isDeleted &&
  SEARCHABLE_TYPES.has(row.type) &&
  typeof row.content === 'string' &&
  row.content.trim() !== ''

export const messageSearchTerms = (row: MessageText): string[] =>
  isSearchable(row) ? indexTerms(row.content) : []

export const fileSearchTerms = (file: File | undefined): string[] =>
  indexTerms(fileNames(file).join('\n'))

/** Returns a message's searchable text: its content, then its files' names, one per line. */
export function searchableTextOf(row: MessageText, files: readonly (File | undefined)[]): string {
  if (row.isDeleted || !SEARCHABLE_TYPES.has(row.type)) return ''
  return distinct([row.content, ...files.flatMap(fileNames)]).join('\n')
}

function fileNames(file: File | undefined): string[] {
  if (!file || file.isDeleted) return []
  const { title, artist } = infoTagsOf(file.info)
  return distinct([file.name, title, artist])
}

const distinct = (texts: readonly (string | undefined)[]): string[] => [
  ...new Set(texts.map((text) => text?.trim() ?? '').filter(Boolean)),
]

/** Returns the search index row for a message: its id, chat and order key (µs). */
export function searchEntryOf(row: MessageView): MessageSearchRow {
  const timed = orderFieldsOf(row)
  const places = [row.pos, orderKeyOf(timed), Number(timed.createdAt) * 1000, 0]
  return { id: row.id, chatId: row.chatId, ts: places.find(Number.isFinite)! }
}

type Timed = Omit<OrderFields, 'id'>

export const rowOrderKey = (row: Timed & { pos?: number }): number =>
  typeof row.pos === 'number' ? row.pos : orderKeyOf(row)

/**
 * Returns the row's order key, ignoring fields with invalid times. Returns NaN if none is valid.
 */
export function sanitizedOrderKey(row: Timed): number {
  const timed = orderFieldsOf(row)
  const key = orderKeyOf(timed)
  if (Number.isFinite(key)) return key
  const ts = Number.isFinite(timed.ts) ? timed.ts : undefined
  return orderKeyOf({ ...timed, ts, orderKey: undefined })
}

/**
 * Picks the fields used for ordering. In rows from older versions, `createdAt` may not be a Date.
 */
const orderFieldsOf = ({ type, ts, clockOffset, createdAt, orderKey }: Timed): Timed => ({
  type,
  ts,
  clockOffset,
  createdAt: createdAt instanceof Date ? createdAt : undefined,
  orderKey,
})

/** Returns the row's order key, or `receivedMicros` if it has no valid time. */
export function orderKeyOrReceived(row: MessageView, receivedMicros: number): number {
  const key = sanitizedOrderKey(row)
  if (Number.isFinite(key)) return key
  const { id, chatId, type, ts, createdAt, orderKey } = row as MessageView & OrderFields
  console.warn('[ChatDB] ключ порядка не считается, ставлю время приёма:', {
    id,
    chatId,
    type,
    ts,
    createdAt: String(createdAt),
    orderKey,
    receivedMicros,
  })
  return receivedMicros
}
