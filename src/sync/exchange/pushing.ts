import { sha256Hex } from '@/protocol/encoding'
import type { RawEventRow } from '@/storage/schema'
import type { PeerState, SyncContext } from '../sync-context'
import {
  buildDrillDown,
  loadDayDigests,
  streamDaySpan,
  streamHourSpan,
} from '../chunks/day-digests'
import {
  type AnnounceDrillDown,
  type DrillDownAnswer,
  MAX_EVENTS_PER_CRS,
  type StreamDay,
} from '../wire/frames'
import { announceSoon } from './announcing'
import { KEY_SEPARATOR } from './guards'
import { differingHours } from './planning'
import { toSyncEvent } from '../wire/wire-chunks'
import { send } from './responses'

/**
 * Pushes the events that a peer's announce lacks, without waiting for a request. The peer may not
 * want old days, so repeated offers back off.
 */
export async function sendDirectCRSWithDrillDown(
  context: SyncContext,
  chatId: string,
  { key, did, chunkState }: Pick<PeerState, 'key' | 'did' | 'chunkState'>,
  drillDown: readonly AnnounceDrillDown[],
): Promise<void> {
  const { storage, serveGuard } = context
  const theirs = new Map(drillDown.map((day) => [`${day.st}:${day.d}`, day]))
  const direct = new DirectAnswers(context, chatId)
  const differing = (await loadDayDigests(context, chatId)).filter(
    ({ streamType, date, hash }) => chunkState[streamType]?.[`${date}:0`]?.h !== hash,
  )
  const first = firstKeptDay(drillDown)
  const days = differing.filter(
    ({ streamType, date }) => streamType === 'membership' || date >= first,
  )
  // The peer may have erased the older days. It can request those that it wants.
  if (days.length < differing.length) announceSoon(context, chatId, { first: '' })
  const isOffered = ({ st, d }: StreamDay, missing: readonly string[]) =>
    missing.length > 0 &&
    serveGuard.holdFor([key, st, d].join(KEY_SEPARATOR), sha256Hex(missing.join())) === 0

  for (const entry of inPushOrder(await buildDrillDown(context, chatId, days))) {
    const { st, d } = entry
    const peerDay = theirs.get(`${st}:${d}`)
    if (peerDay?.m === 'hours' || (!peerDay && entry.m === 'hours')) {
      const own = days.find(({ streamType, date }) => streamType === st && date === d)!.hours
      const hours = differingHours(own, peerDay?.m === 'hours' ? peerDay.data.hrs : {})
      const digests = hours.map((hour) => own[hour]!.h)
      if (st !== 'membership') hours.reverse()
      for (const hour of isOffered(entry, digests) ? hours : [])
        await direct.add(entry, await storage.getRawEventsIn(chatId, streamHourSpan(entry, hour)))
      continue
    }
    const held = new Set(peerDay?.data.ids)
    const [logged] =
      entry.m === 'ids'
        ? [entry.data]
        : await storage.readSpans(chatId, [streamDaySpan({ streamType: st, date: d })])
    const missing = logged!.ids.filter((id) => !held.has(id))
    if (isOffered(entry, missing))
      await direct.add(entry, await storage.getRawEventsByIds(chatId, missing))
  }
  if (!(await direct.finish())) console.log(`[SyncCoordinator] No missing events to send to ${did}`)
}

/** Returns the first day of which a peer has any event but those on the members. */
const firstKeptDay = (drillDown: readonly AnnounceDrillDown[]): string =>
  drillDown.reduce((first, { st, d }) => (st !== 'membership' && d < first ? d : first), '~')

/**
 * Membership goes first, because the rest is checked against it. Then come the newest days, which
 * the user is waiting for.
 */
const inPushOrder = (days: readonly AnnounceDrillDown[]): AnnounceDrillDown[] => [
  ...days.filter(({ st }) => st === 'membership'),
  ...days.filter(({ st }) => st !== 'membership').sort((a, b) => b.d.localeCompare(a.d)),
]

/** Batches unsolicited events into responses and sends each one when it is full. */
class DirectAnswers {
  #answers: DrillDownAnswer[] = []
  #events = 0
  #sent = 0

  constructor(
    private readonly context: SyncContext,
    private readonly chatId: string,
  ) {}

  async add({ st, d }: StreamDay, rows: readonly RawEventRow[]): Promise<void> {
    if (this.#events + rows.length > MAX_EVENTS_PER_CRS) await this.#flush()
    // Rows that fill several responses are sent from the newest end.
    for (let end = rows.length; end > 0; end -= MAX_EVENTS_PER_CRS) {
      if (end < rows.length) await this.#flush()
      const events = rows.slice(Math.max(0, end - MAX_EVENTS_PER_CRS), end).map(toSyncEvent)
      this.#answers.push({ st, d, events })
      this.#events += events.length
    }
  }

  /** Sends the remaining events. Returns true if any response was sent. */
  async finish(): Promise<boolean> {
    await this.#flush()
    return this.#sent > 0
  }

  async #flush(): Promise<void> {
    if (!this.#answers.length) return
    const { context, chatId } = this
    const dd = this.#answers
    this.#answers = []
    this.#events = 0
    this.#sent++
    await send(context, chatId, {
      T: 'CRS',
      ...(await context.frameHeader(chatId)),
      chunks: [],
      dd,
    })
  }
}
