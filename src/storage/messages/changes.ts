import { omitNullish } from '@/base/values'
import { safeMessageFormat } from '@/protocol/codes'
import { isRecord } from '@/protocol/encoding'
import { decodePayload, mergeEnvelope, readEvent } from '@/protocol/events/envelope'
import { DEFAULT_MEMBER_ROLE } from '@/protocol/trust/roles'
import { resolveDeleteRight } from '@/protocol/trust/rules'
import type { MessageView } from '@/protocol/types'
import { localAvatars, type LocalAvatars } from '../user/local-avatars'
import { seatsOf } from '../user/identities'
import { databasePorts } from '../ports'
import type { ParkedChange, RawEventRow, SeatRow } from '../schema'
import type { ChatTables } from '../db/tables'
import { orderKeyOf, sentAtOf } from './order'

/**
 * The message types that hold user content. Their author can edit and delete them, and they count
 * as unread.
 */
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
  /** Id of the edit or delete event. */
  id: string
  chatId: string
  targetId: string
  change: ParkedChange
}

/**
 * Extracts the edits, then the deletions, from a batch of messages. Must not run inside a
 * transaction, because it checks the senders' permissions asynchronously.
 */
export async function extractChanges(
  db: ChatTables,
  messages: readonly MessageView[],
): Promise<MessageChange[]> {
  const edits = messages.filter(({ type }) => type === 'message_edit')
  const deletions = messages.filter(({ type }) => type === 'message_delete')
  const changes = [...edits, ...deletions].filter(({ targetMessageId }) => targetMessageId)
  if (!changes.length) return []

  const didOf = createDidResolver(await localAvatars(db))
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
  message: MessageView,
  sender: string,
): Promise<ParkedChange> {
  const { type, chatId, createdAt: at, clockOffset, content, format, undecrypted } = message
  if (type === 'message_edit')
    return {
      kind: 'edit',
      sender,
      at,
      content,
      ...omitNullish({ clockOffset, format, undecrypted }),
    }
  const any = await mayDeleteAny(db, chatId, sender, orderKeyOf(message))
  return { kind: 'delete', sender, at, any, ...omitNullish({ clockOffset }) }
}

/** Whether the member was allowed to delete other members' messages at that time (µs). */
async function mayDeleteAny(
  db: ChatTables,
  chatId: string,
  did: string,
  at: number,
): Promise<boolean> {
  const chat = await db.chats.get(chatId)
  if (!chat) return false
  const port = databasePorts(db).mayDeleteAny
  if (port) return port(chat, did, at)
  const [seat] = await seatsOf(db, chatId, did)
  const actorRoles = seat && (seat.roles?.length ? seat.roles : [DEFAULT_MEMBER_ROLE])
  return resolveDeleteRight({ actorDid: did, actorRoles, authorDid: '' }).allowed
}

/**
 * Returns a function that maps a sender id to a DID. Messages written on this device store an
 * avatar id rather than a DID.
 */
export const createDidResolver =
  (avatars: LocalAvatars): DidResolver =>
  (person) =>
    avatars.get(person)?.did ?? person

export type DidResolver = (person: string) => string

export const sameAuthor = (a: string | undefined, b: string, didOf: DidResolver): boolean =>
  Boolean(a && b) && didOf(a!) !== '' && didOf(a!) === didOf(b)

/** What is needed to decide who may edit or delete messages in a chat. */
export interface ModificationContext {
  didOf: DidResolver
  creatorDid: string | undefined
  /** Returns when a former member's seat was closed, and undefined for a current member. */
  leftAtOf: (did: string) => Date | undefined
}

/** Loads the seats of those who sent deletions. Must run in the caller's transaction. */
export async function loadSenderSeats(
  db: ChatTables,
  changes: readonly (ParkedChange | undefined)[],
): Promise<SeatRow[]> {
  const senders = new Set(
    changes.flatMap((change) => (change?.kind === 'delete' ? change.sender : [])),
  )
  const seatsOf = (avatarDid: string) => db.chatIntroductions.where({ avatarDid }).toArray()
  return (await Promise.all([...senders].map(seatsOf))).flat()
}

export function modificationAllowed(
  row: MessageView,
  { kind, sender, any }: ParkedChange,
  { didOf, creatorDid, leftAtOf }: ModificationContext,
): boolean {
  if (!OWN_MESSAGE_TYPES.has(row.type)) return false
  if (sameAuthor(row.senderAvatarId, sender, didOf)) return true
  // A former member can backdate a deletion, so it must not reach messages written after her exit.
  if (Math.floor(orderKeyOf(row) / 1000) > Number(leftAtOf(sender))) return false
  return kind === 'delete' && (any === true || sameAuthor(creatorDid, sender, didOf))
}

/**
 * Returns the row with an already authorized edit or deletion applied. Returns the same object if
 * the change is outdated.
 */
export function withChange(row: MessageView, change: ParkedChange): MessageView {
  const { at, clockOffset, sender, content = '', format, undecrypted } = change
  if (change.kind === 'delete') {
    const deletedAt = sentAtOf({ createdAt: at, clockOffset })
    return row.isDeleted ? row : { ...row, isDeleted: true, deletedAt, deletedBy: sender }
  }

  const distance = row.lastEditedAt ? at.getTime() - row.lastEditedAt.getTime() : 1
  // Two devices can edit at the same moment. All have to keep the same text, whichever comes first.
  const isBeaten = undecrypted || (!row.undecrypted && content < row.content)
  if (distance < 0 || (distance === 0 && isBeaten)) return row
  const { format: _, undecrypted: __, editClockOffset: ___, ...kept } = row
  return {
    ...kept,
    content,
    ...omitNullish({ format, undecrypted }),
    isEdited: true,
    // An identical timestamp usually means that the same edit was applied again, so it is not counted twice.
    editCount: (row.editCount ?? 0) + (distance === 0 ? 0 : 1),
    lastEditedAt: at,
    ...omitNullish({ editClockOffset: clockOffset }),
  }
}

/**
 * Merges a rewritten message with its stored row, preserving any deletion, edit and already
 * decrypted text.
 */
export function withKeptChanges(written: MessageView, before: MessageView): MessageView {
  if (written.undecrypted && !before.undecrypted) return before
  // A join that the members refused at first may have been moved to where they let its sender in.
  const row = { ...written, ...omitNullish({ orderKey: before.orderKey }) }
  // Never revert "sent": another tab may write a copy from before the message was sent.
  if (before.status === 'sent') row.status = before.status
  const { isDeleted, deletedAt, deletedBy, content, format } = before
  const deletion = isDeleted ? omitNullish({ isDeleted, deletedAt, deletedBy }) : {}
  if (!before.isEdited || before.undecrypted) return { ...row, ...deletion }

  const { isEdited, editCount, lastEditedAt, editClockOffset } = before
  const { format: _, ...own } = row
  const edit = omitNullish({ format, isEdited, editCount, lastEditedAt, editClockOffset })
  return { ...own, ...deletion, content, ...edit }
}

// Edits and deletions that arrived before their message

/** Returns the logged edit and delete events that target these messages. */
export async function loadEarlyChanges(
  db: ChatTables,
  ids: readonly string[],
): Promise<RawEventRow[]> {
  const events = (await readFewTargeting(db, ids)) ?? (await readEachTargeting(db, ids))
  return events.filter(({ envelopeType: code }) => code === 'E' || code === 'D')
}

/** Queries the ids in parallel; a single cursor would need a round trip for every event it finds. */
async function readEachTargeting(db: ChatTables, ids: readonly string[]): Promise<RawEventRow[]> {
  const events = ids.map((targetMessageId) => db.rawEvents.where({ targetMessageId }).toArray())
  return (await Promise.all(events)).flat()
}

/**
 * Reads all events that have a target, if the log has fewer of them than there are ids. Otherwise
 * returns undefined.
 */
async function readFewTargeting(
  db: ChatTables,
  ids: readonly string[],
): Promise<RawEventRow[] | undefined> {
  if (ids.length < 2) return undefined
  const targeting = db.rawEvents.orderBy('targetMessageId').limit(ids.length)
  const count = (await targeting.primaryKeys()).length
  if (count === ids.length) return undefined
  const wanted = new Set(ids)
  const events = count ? await targeting.toArray() : []
  return events.filter(({ targetMessageId = '' }) => wanted.has(targetMessageId))
}

/** Applies the changes that arrived before a message, the oldest first. */
export function withEarlyChange(
  row: MessageView,
  events: readonly RawEventRow[],
  context: ModificationContext,
): MessageView {
  const allowed: ParkedChange[] = []
  for (const event of events) {
    const change = event.parked ?? readUnencryptedChange(row, event)
    if (!change) continue
    if (modificationAllowed(row, change, context)) allowed.push(change)
    else {
      const what = change.kind === 'edit' ? 'правка' : 'удаление'
      console.warn(`[Database] ${what} отклонено:`, row.id, 'от', change.sender)
    }
  }
  return allowed.sort((a, b) => a.at.getTime() - b.at.getTime()).reduce(withChange, row)
}

/** Reads an edit or deletion from an unencrypted envelope. Returns null if it cannot. */
function readUnencryptedChange(row: MessageView, { envelope, wallClockTime }: RawEventRow) {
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

/** Stores decrypted changes on their log rows until their target messages arrive. */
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

/** Removes parked changes from their log rows once their target messages have arrived. */
export async function unparkChanges(db: ChatTables, events: readonly RawEventRow[]): Promise<void> {
  const parked = events.filter((event) => event.parked)
  if (parked.length) await db.rawEvents.bulkPut(parked.map(withoutParked))
}

function withoutParked(event: RawEventRow): RawEventRow {
  const { parked: _, ...rest } = event
  return rest
}
