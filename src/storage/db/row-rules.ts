import { infoTagsOf } from '@/protocol/events/info-tags'
import type { MessageView } from '@/protocol/types'
import { indexTerms } from '@/text/terms'
import { orderKeyOf, type Ordered } from '../messages/order'
import type { FileMetadataRow, MessageSearchRow } from '../schema'

/** Kinds of timeline rows whose text can be searched. */
export const SEARCHABLE_TYPES: ReadonlySet<string> = new Set([
  'text',
  'forward',
  'image',
  'file',
  'voice',
  'support_request',
])

type Words = Pick<MessageView, 'type' | 'content' | 'isDeleted'>
type File = Pick<FileMetadataRow, 'name' | 'info' | 'isDeleted'>

export const isSearchable = (row: Words): boolean =>
  !row.isDeleted &&
  SEARCHABLE_TYPES.has(row.type) &&
  typeof row.content === 'string' &&
  row.content.trim() !== ''

export const messageSearchTerms = (row: Words): string[] =>
  isSearchable(row) ? indexTerms(row.content) : []

export const fileSearchTerms = (file: File | undefined): string[] =>
  indexTerms(fileNames(file).join('\n'))

/** All that a search may find of a message, a line each: its text, then the names of its files. */
export function searchableTextOf(row: Words, files: readonly (File | undefined)[]): string {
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

/** What the search index keeps of a timeline row: its place, in microseconds. */
export function searchEntryOf(row: MessageView): MessageSearchRow {
  const timed = orderFieldsOf(row)
  const places = [row.pos, orderKeyOf(timed), Number(timed.createdAt) * 1000, 0]
  return { id: row.id, chatId: row.chatId, ts: places.find(Number.isFinite)! }
}

type Timed = Omit<Ordered, 'id'>

export const rowOrderKey = (row: Timed & { pos?: number }): number =>
  typeof row.pos === 'number' ? row.pos : orderKeyOf(row)

/** The order key, past fields that hold no time; NaN when none does. */
export function sanitizedOrderKey(row: Timed): number {
  const timed = orderFieldsOf(row)
  const key = orderKeyOf(timed)
  if (Number.isFinite(key)) return key
  const ts = Number.isFinite(timed.ts) ? timed.ts : undefined
  return orderKeyOf({ ...timed, ts, orderKey: undefined })
}

/** Rows of older versions may hold anything as their date. */
const orderFieldsOf = ({ type, ts, clockOffset, createdAt, orderKey }: Timed): Timed => ({
  type,
  ts,
  clockOffset,
  createdAt: createdAt instanceof Date ? createdAt : undefined,
  orderKey,
})

/** The order key, or the time of receipt for a row that has none. */
export function orderKeyOrReceived(row: MessageView, receivedMicros: number): number {
  const key = sanitizedOrderKey(row)
  if (Number.isFinite(key)) return key
  const { id, chatId, type, ts, createdAt, orderKey } = row as MessageView & Ordered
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
