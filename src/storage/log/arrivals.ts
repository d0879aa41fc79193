import { logError } from '@/base/errors'
import { inGroups } from '@/base/in-groups'
import type { RawEventRow } from '../schema'
import type { ChatTables } from '../db/tables'
import { addLogRows, getEventsInGroups, idsOf, keepNewEvents, logRawEventsIfAbsent } from './events'

// History sync brings thousands of messages at a time. To log each as pending, and to write it again
// once it is applied, takes twice as long as to write it once. So a response's new messages are first
// stored together in a few rows, the arrivals, which costs next to nothing. Each message is then logged
// in the transaction that adds it to the timeline, and the arrivals are deleted. If the page closes
// before that, the next start logs as pending what is left.

/**
 * Stores the events that are new, and returns all given events that still need to be applied. New
 * messages go into arrivals, other events into the log. Call `finishArrivals` once the events have
 * been applied.
 */
export async function receiveRawEvents(
  db: ChatTables,
  rows: readonly RawEventRow[],
): Promise<RawEventRow[]> {
  const arrivals = new Map<number, string[]>()
  const keep = async (fresh: RawEventRow[]) => {
    const others = fresh.filter((row) => !isMessage(row))
    if (others.length) await addLogRows(db, others)
    const { chatId } = fresh[0]!
    for (const events of inGroups(fresh.filter(isMessage), ARRIVAL_SIZE))
      arrivals.set(await db.arrivals.add({ chatId, events }), idsOf(events))
  }
  const findKnown = (offered: readonly RawEventRow[]) => findLikelyKnown(db, offered)
  const unapplied = await keepNewEvents(db, rows, { findKnown, keep })
  for (const [arrival, ids] of arrivals) db.arrivingEvents.add(arrival, ids)
  return unapplied
}

/** The page is blocked while a row is copied, so one that held thousands of messages would be felt. */
const ARRIVAL_SIZE = 500

/** A look-up by id takes as long as reading about this many ids from an index. */
const INDEX_READ_ADVANTAGE = 10

/**
 * Returns the logged events with the ids of these. Many messages are compared with the ids in their span
 * of time, which misses those that the log holds in another chat or at another time. Such a message
 * cannot be added to the log once more, and is then looked up by its id.
 */
async function findLikelyKnown(
  db: ChatTables,
  offered: readonly RawEventRow[],
): Promise<RawEventRow[]> {
  const messages = offered.filter(isMessage)
  const times = messages.map(({ wallClockTime }) => wallClockTime.getTime()).sort((a, b) => a - b)
  const { chatId } = offered[0]!
  const [from, to] = [times[0] ?? 0, times.at(-1) ?? 0].map((time) => [chatId, new Date(time)])
  const inSpan = db.rawEvents.where('[chatId+wallClockTime]').between(from, to, true, true)
  if ((await inSpan.count()) > INDEX_READ_ADVANTAGE * messages.length)
    return getEventsInGroups(db, idsOf(offered))
  const here = new Set(await inSpan.primaryKeys())
  const isLikely = (row: RawEventRow) => here.has(row.id) || !isMessage(row)
  return getEventsInGroups(db, idsOf(offered.filter(isLikely)))
}

const isMessage = ({ envelopeType }: RawEventRow): boolean => envelopeType === 'M'

/** Logs those of the events as pending that are still in an arrival only. */
export async function logArrived(db: ChatTables, rows: readonly RawEventRow[]): Promise<void> {
  const { arrivingEvents } = db
  const left = rows.filter(({ id }) => arrivingEvents.has(id))
  if (!left.length) return
  await db.transaction('rw', db.rawEvents, db.chunkCache, db.arrivals, async () => {
    // An arrival that is gone was logged by another tab, or deleted together with its chat.
    const stored = new Set(await storedArrivals(db, idsOf(left)))
    const isStored = ({ id }: RawEventRow) => stored.has(arrivingEvents.arrivalOf(id)!)
    await logRawEventsIfAbsent(db, left.filter(isStored))
  })
  arrivingEvents.delete(idsOf(left))
}

/**
 * Returns the ids of those arrivals of the events that nobody has deleted. They are few, and asking for each
 * takes one round trip, where `anyOf` takes two or more.
 */
async function storedArrivals(db: ChatTables, eventIds: readonly string[]): Promise<number[]> {
  const ids = db.arrivingEvents.arrivalsOf(eventIds)
  return (await Promise.all(ids.map((id) => db.arrivals.where({ id }).primaryKeys()))).flat()
}

/**
 * Rejects if an arrival of the events is gone. Call it in the transaction that logs them, because
 * another tab may have logged them or deleted their chat.
 */
export async function requireArrivals(db: ChatTables, eventIds: readonly string[]): Promise<void> {
  const stored = await storedArrivals(db, eventIds)
  if (stored.length < db.arrivingEvents.arrivalsOf(eventIds).length)
    throw new Error('The messages have been logged or deleted elsewhere')
}

/** Deletes arrivals, after logging as pending those of their messages that were not applied. */
export async function finishArrivals(db: ChatTables, arrivals: readonly number[]): Promise<void> {
  const { arrivingEvents } = db
  for (const id of arrivals) {
    const hasLeft = arrivingEvents.holds(id)
    arrivingEvents.forget(id)
    if (hasLeft) await logArrival(db, id)
    // The next response need not wait for this. If it fails, the next start finds the arrival.
    else db.arrivals.delete(id).catch(logError('[Database] Arrival not deleted:'))
  }
}

/** Logs as pending the messages that an earlier page received but did not get to apply. */
export async function logLeftArrivals(db: ChatTables): Promise<void> {
  for (const id of await db.arrivals.toCollection().primaryKeys())
    if (!db.arrivingEvents.holds(id)) await logArrival(db, id)
}

const logArrival = (db: ChatTables, id: number): Promise<void> =>
  db.transaction('rw', db.rawEvents, db.chunkCache, db.arrivals, async () => {
    const arrival = await db.arrivals.get(id)
    if (arrival) await logRawEventsIfAbsent(db, arrival.events)
    await db.arrivals.delete(id)
  })
