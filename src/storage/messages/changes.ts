import { safeMessageFormat } from '@/protocol/codes'
import { isRecord, omitNullish } from '@/protocol/encoding'
import { decodePayload, mergeEnvelope, readEvent } from '@/protocol/events/envelope'
import { DEFAULT_MEMBER_ROLE } from '@/protocol/trust/roles'
import { resolveDeleteRight } from '@/protocol/trust/rules'
import type { MessageView } from '@/protocol/types'
import { ownPeople, type OwnPeople } from '../user/own-people'
import { storagePorts } from '../ports'
import type { ParkedChange, RawEventRow } from '../schema'
import type { ChatTables } from '../db/tables'

/** What its author may edit and delete. These also count as unread. */
export const OWN_MESSAGE_TYPES: ReadonlySet<string> = new Set([
  'text',
  'image',
  'file',
  'voice',
  'forward',
  'sticker',
])

/** An edit or deletion of one message. */
export interface MessageChange {
  /** The event that made it. */
  id: string
  chatId: string
  targetId: string
  change: ParkedChange
}

/**
 * The edits, then the deletions among the messages. Asks others what a sender may do, so it must
 * not run in a transaction.
 */
export async function changesAmong(
  db: ChatTables,
  messages: readonly MessageView[],
): Promise<MessageChange[]> {
  const edits = messages.filter(({ type }) => type === 'message_edit')
  const deletions = messages.filter(({ type }) => type === 'message_delete')
  const changes = [...edits, ...deletions].filter(({ targetMessageId }) => targetMessageId)
  if (!changes.length) return []

  const didOf = didsOf(await ownPeople(db))
  return Promise.all(
    changes.map(async (message) => ({
      id: message.id,
      chatId: message.chatId,
      targetId: message.targetMessageId!,
      change: await changeOf(db, message, didOf(message.senderAvatarId)),
    })),
  )
}

async function changeOf(
  db: ChatTables,
  { type, chatId, createdAt: at, ts, content, format, undecrypted }: MessageView,
  sender: string,
): Promise<ParkedChange> {
  if (type === 'message_edit')
    return { kind: 'edit', sender, at, content, ...omitNullish({ format, undecrypted }) }
  const any = await mayDeleteAny(db, chatId, sender, ts ?? at.getTime() * 1000)
  return { kind: 'delete', sender, at, any }
}

/** Whether a person could delete the messages of others at that time (µs). */
async function mayDeleteAny(
  db: ChatTables,
  chatId: string,
  did: string,
  at: number,
): Promise<boolean> {
  const chat = await db.chats.get(chatId)
  if (!chat) return false
  const port = storagePorts(db).mayDeleteAny
  if (port) return port(chat, did, at)
  const seats = await db.chatIntroductions.where({ avatarDid: did }).toArray()
  const seat = seats.find((each) => each.chatId === chatId)
  const actorRoles = seat && (seat.roles?.length ? seat.roles : [DEFAULT_MEMBER_ROLE])
  return resolveDeleteRight({ actorDid: did, actorRoles, authorDid: '' }).allowed
}

/** Gives anybody's DID: own rows name their sender by the identity's id. */
export const didsOf =
  (people: OwnPeople): DidOf =>
  (person) =>
    people.get(person)?.did ?? person

export type DidOf = (person: string) => string

export const sameAuthor = (a: string | undefined, b: string, didOf: DidOf): boolean =>
  Boolean(a && b) && didOf(a!) !== '' && didOf(a!) === didOf(b)

/** The chat whose events are judged. */
export interface Judge {
  didOf: DidOf
  creatorDid: string | undefined
}

export function modificationAllowed(
  row: MessageView,
  { kind, sender, any }: ParkedChange,
  { didOf, creatorDid }: Judge,
): boolean {
  if (!OWN_MESSAGE_TYPES.has(row.type)) return false
  if (sameAuthor(row.senderAvatarId, sender, didOf)) return true
  return kind === 'delete' && (any === true || sameAuthor(creatorDid, sender, didOf))
}

/** The row after an allowed change; the same object when the change is older than what it shows. */
export function withChange(row: MessageView, change: ParkedChange): MessageView {
  const { at, sender, content = '', format, undecrypted } = change
  if (change.kind === 'delete')
    return row.isDeleted ? row : { ...row, isDeleted: true, deletedAt: at, deletedBy: sender }

  const distance = row.lastEditedAt ? at.getTime() - row.lastEditedAt.getTime() : 1
  if (distance < 0 || (distance === 0 && undecrypted)) return row
  const { format: _, undecrypted: __, ...kept } = row
  return {
    ...kept,
    content,
    ...omitNullish({ format, undecrypted }),
    isEdited: true,
    // The same edit again, when the time is the same.
    editCount: (row.editCount ?? 0) + (distance === 0 ? 0 : 1),
    lastEditedAt: at,
  }
}

/** A message written again keeps its deletion, its edit, and text that could be read. */
export function withKeptChanges(written: MessageView, before: MessageView): MessageView {
  if (written.undecrypted && !before.undecrypted) return before
  // Another tab may write what it knew of the message before it was sent.
  const row = before.status === 'sent' ? { ...written, status: before.status } : written
  const { isDeleted, deletedAt, deletedBy, content, format } = before
  const deletion = isDeleted ? omitNullish({ isDeleted, deletedAt, deletedBy }) : {}
  if (!before.isEdited || before.undecrypted) return { ...row, ...deletion }

  const { isEdited, editCount, lastEditedAt } = before
  const { format: _, ...own } = row
  const edit = omitNullish({ format, isEdited, editCount, lastEditedAt })
  return { ...own, ...deletion, content, ...edit }
}

// Changes that came before their message

/** Logged edits and deletions of these messages. */
export async function earlyChanges(db: ChatTables, ids: readonly string[]): Promise<RawEventRow[]> {
  // One cursor over all ids would wait for the store at each event that it meets.
  const events = await Promise.all(
    ids.map((targetMessageId) => db.rawEvents.where({ targetMessageId }).toArray()),
  )
  return events.flat().filter(({ envelopeType: code }) => code === 'E' || code === 'D')
}

/** The row after the one early change that counts: a deletion, else the newest edit. */
export function withEarlyChange(
  row: MessageView,
  events: readonly RawEventRow[],
  judge: Judge,
): MessageView {
  const allowed: ParkedChange[] = []
  for (const event of events) {
    const change = event.parked ?? openChange(row, event)
    if (!change) continue
    if (modificationAllowed(row, change, judge)) allowed.push(change)
    else {
      const what = change.kind === 'edit' ? 'правка' : 'удаление'
      console.warn(`[Database] ${what} отклонено:`, row.id, 'от', change.sender)
    }
  }
  const newestFirst = allowed.sort((a, b) => b.at.getTime() - a.at.getTime())
  const counting = newestFirst.find(({ kind }) => kind === 'delete') ?? newestFirst[0]
  return counting ? withChange(row, counting) : row
}

/** Reads a change from its envelope, which must be packed open. */
function openChange(row: MessageView, { envelope, wallClockTime }: RawEventRow) {
  try {
    const event = eventIn(JSON.parse(envelope))
    const sender = event?.S ?? ''
    if (event?.T === 'D') return { kind: 'delete', sender, at: wallClockTime } as const
    if (event?.T !== 'E') return null
    const content = typeof event.m === 'string' ? event.m : ''
    const format = omitNullish({ format: safeMessageFormat(event.mf) })
    return { kind: 'edit', sender, at: wallClockTime, content, ...format } as const
  } catch (error) {
    console.warn(`[database] Failed to apply pending modification for ${row.id}:`, error)
    return null
  }
}

function eventIn(envelope: unknown) {
  if (!isRecord(envelope) || typeof envelope.e !== 'string') return readEvent(envelope)
  const event = readEvent(decodePayload(envelope.e))
  const content = typeof envelope.p === 'string' ? decodePayload(envelope.p) : null
  return event && mergeEnvelope(event, isRecord(content) ? content : null)
}

/** Keeps opened changes on their log rows until their messages come. */
export async function parkChanges(
  db: ChatTables,
  changes: readonly MessageChange[],
): Promise<void> {
  if (!changes.length) return
  const events = await db.rawEvents.bulkGet(changes.map(({ id }) => id))
  const parked = changes.flatMap(({ chatId, targetId, change }, at) => {
    const event = events[at]
    return event?.chatId === chatId ? [{ ...event, targetMessageId: targetId, parked: change }] : []
  })
  await db.rawEvents.bulkPut(parked)
}

/** Takes the changes off their log rows: their messages are here. */
export async function unparkChanges(db: ChatTables, events: readonly RawEventRow[]): Promise<void> {
  const parked = events.filter((event) => event.parked)
  if (parked.length) await db.rawEvents.bulkPut(parked.map(withoutParked))
}

function withoutParked(event: RawEventRow): RawEventRow {
  const { parked: _, ...rest } = event
  return rest
}
