import { Dexie } from 'dexie'
import { omitNullish } from '@/base/values'
import {
  isJoinMessage,
  isMembershipMessage,
  isShownInTimeline,
} from '@/chat/receive/apply/apply-message'
import {
  foldMembershipPeriods,
  memberNamedIn,
  type MembershipPeriod,
  membershipEventFromMessage,
} from '@/chat/rosters/periods'
import { isFromUser, readOwnDids, unacceptedJoins } from '@/chat/rosters/unaccepted-joins'
import { ownRemovalFrom } from '@/storage/user/own-removal'
import { microsToDate } from '@/protocol/time'
import type { MessageView } from '@/protocol/types'
import { retentionCutoff } from '@/storage/cleanup/retention'
import type { ChatDatabase } from '@/storage/database'
import { applyClockOffset, orderKeyOf } from '@/storage/messages/order'
import { missingHistoryOf, onMissingHistoryChange } from '@/sync/missing-history'
import type { OlderEdge, TimelineRow, TimelineValue, ViewParams } from '../../contract/types'
import type { WindowSource } from '../deps'
import { watchError, requireChat, requireSource, type ViewWatcher } from './view-watcher'
import { watchQuery } from './database-changes'
import { callsBeyondReader, windowReader, windowReadPause } from './window-rows'

export const watchTimeline: ViewWatcher<'timeline'> = ({ timeline }, params, deliver) => {
  const source = requireSource(timeline, 'timeline')
  const chat = requireChat('timeline', params)
  refuseBadWindow(params)
  const onHurry = (hurry: () => void) => source.onLiveEvent?.(chat, hurry) ?? (() => {})
  const window = windowReader(source.db, params)
  const readers = {
    window: window.read,
    genesis: genesisReader(source.db, chat),
    callsBeyond: callsBeyondReader(source.db, chat),
  }
  const read = () => timelineViewOf(source, params, readers)
  const follow = () =>
    watchQuery('timeline', read, deliver, { ...windowReadPause(source, chat), onHurry })
  let stop = follow()
  // The missing-history mark is not in the database, so the live query cannot see it change.
  // Restarting the query also discards any read still in flight.
  const stopMarks = onMissingHistoryChange(chat, () => {
    stop()
    stop = follow()
  })
  return () => {
    stopMarks()
    stop()
    window.stop()
  }
}

function refuseBadWindow({ limit, around, aroundTs, win }: ViewParams['timeline']): void {
  if (!(limit > 0)) throw watchError('timeline', ' без размера окна')
  if (around && aroundTs !== undefined)
    throw watchError('timeline', ': around и aroundTs вместе — два якоря')
  if (win !== undefined && !(Number.isInteger(win) && win >= 0))
    throw watchError('timeline', `: номер намерения win=${win} — не целое неотрицательное`)
}

async function timelineViewOf(
  { db, stays }: WindowSource,
  params: ViewParams['timeline'],
  readers: {
    window: ReturnType<typeof windowReader>['read']
    genesis: GenesisReader
    callsBeyond: ReturnType<typeof callsBeyondReader>
  },
): Promise<TimelineValue> {
  const { chat, win } = params
  const window = await readers.window()
  const { hasOlder, hasNewer } = window
  const messages = await untilRemoval(db, chat, window.messages, await readOwnDids(db))
  const callsBeyond = await readers.callsBeyond(window)
  const genesis = await readers.genesis(messages)
  const olderEdge = hasOlder ? undefined : await olderEdgeOf(db, chat, messages[0])
  const unaccepted = await unacceptedJoins(db, messages)
  const accepted = messages.filter(({ id }) => !unaccepted.has(id))
  const hasEarlier = hasOlder && accepted.some(isJoinMessage)
  const repeated = repeatedJoins(accepted, hasEarlier ? await stays?.(chat) : undefined)
  return {
    chatId: chat,
    messages: messages.map((row) => timelineRow(row, genesis, { unaccepted, repeated })),
    hasOlder,
    hasNewer,
    ...(callsBeyond.length > 0 && { callsBeyond }),
    ...(olderEdge && { olderEdge }),
    ...(win !== undefined && { win }),
  }
}

/**
 * Leaves out who has come and gone since the user's removal from the chat, except for their own requests to
 * return. A removed member's device still learns who joins by an older link. If the user saw that line, all that
 * they have missed above it would count as read once they are back.
 */
async function untilRemoval(
  db: ChatDatabase,
  chat: string,
  messages: readonly MessageView[],
  own: ReadonlySet<string>,
): Promise<readonly MessageView[]> {
  const end = await ownRemovalFrom(db, chat, own)
  if (!end) return messages
  const isHidden = (row: MessageView) =>
    isMembershipMessage(row) && microsToDate(orderKeyOf(row)) > end && !isFromUser(own, row)
  return messages.filter((row) => !isHidden(row))
}

/** The creator joins right after founding the chat, but others can claim to have been earlier. */
const FIRST_ROWS = 10

type GenesisReader = (messages: readonly MessageView[]) => Promise<MessageView | undefined>

/**
 * Returns a function that gives the chat's genesis row, or undefined if it is not known yet. What has been
 * found is not read again. How wrong the creator's clock was is told only by their join, which is looked
 * for once any of the `messages` seems to be older than the chat.
 */
function genesisReader(db: ChatDatabase, chat: string): GenesisReader {
  let genesis: MessageView | undefined
  let isCorrected = false
  return async (messages) => {
    genesis ??= await findGenesis(db, chat)
    if (!genesis || isCorrected) return genesis
    const founding = genesis
    const isDoubtful = messages.some((row) => predates(row, founding))
    const join = isDoubtful && (await findJoinOfCreator(db, founding))
    if (!join) return genesis
    isCorrected = true
    return (genesis = { ...genesis, ...omitNullish({ clockOffset: join.clockOffset }) })
  }
}

async function findGenesis(db: ChatDatabase, chat: string): Promise<MessageView | undefined> {
  const rows = await db.messagesView.where('[chatId+type]').equals([chat, 'genesis']).toArray()
  return rows.find(({ ts }) => typeof ts === 'number')
}

async function findJoinOfCreator(
  db: ChatDatabase,
  { chatId, senderAvatarId }: MessageView,
): Promise<MessageView | undefined> {
  const first = await db.messagesView
    .where('[chatId+pos]')
    .between([chatId, Dexie.minKey], [chatId, Dexie.maxKey])
    .limit(FIRST_ROWS)
    .toArray()
  return first.find((row) => isJoinMessage(row) && row.technicalData?.avatarDid === senderAvatarId)
}

/** Whether a message seems to be older than its chat, by the times that are shown. */
const predates = ({ ts, clockOffset }: MessageView, genesis: MessageView): boolean =>
  applyClockOffset(ts, clockOffset) < applyClockOffset(genesis.ts, genesis.clockOffset)

function timelineRow(
  row: MessageView,
  genesis: MessageView | undefined,
  joins: { unaccepted: ReadonlySet<string>; repeated: ReadonlySet<string> },
): TimelineRow {
  // Only the engine needs to know when a relay accepted a message, and the rows of a node would lack it.
  const { acceptedAt: _, ...shown } = row
  const { forwardedFrom, type } = row
  const sentAt = forwardedFrom?.originalTimestamp
  return {
    ...shown,
    // Older rows store the timestamp as a string.
    ...(sentAt && { forwardedFrom: { ...forwardedFrom, originalTimestamp: new Date(sentAt) } }),
    ...(type !== 'genesis' && genesis && predates(row, genesis) && { tsUntrusted: true }),
    ...(joins.unaccepted.has(row.id) && { unaccepted: true }),
    ...(joins.repeated.has(row.id) && { repeated: true }),
  }
}

/**
 * Members join again when their profile changes. Such an event is stored only if it has overtaken the
 * one that began the stay. That one may be older than these messages, so it is also looked for among all
 * `stays`.
 */
function repeatedJoins(
  messages: readonly MessageView[],
  stays: readonly MembershipPeriod[] = [],
): ReadonlySet<string> {
  const joins = messages.filter(isJoinMessage)
  if (joins.length < 2 && !stays.length) return new Set()
  const refused = refusedJoins(messages)
  const refusedAt = new Set(Array.from(refused, orderKeyOf))
  const others = messages.filter((row) => !refused.has(row))
  const staysHere = foldMembershipPeriods(
    others.flatMap((row) => membershipEventFromMessage(row) ?? []),
  )
  const staysAnywhere = stays.filter(({ from }) => !refusedAt.has(from))
  const isShown = (row: MessageView) =>
    !refused.has(row) && isShownInTimeline(row, staysHere) && isShownInTimeline(row, staysAnywhere)
  return new Set(joins.flatMap((row) => (isShown(row) ? [] : row.id)))
}

/**
 * Returns the joins that were refused because the chat was closed, if the guest has been invited or has
 * joined again since. They count as soon as the guest has a seat, but the stay did not begin with them.
 */
function refusedJoins(messages: readonly MessageView[]): ReadonlySet<MessageView> {
  const refused = new Set<MessageView>()
  /** By DID, the last join of those whom no member had invited, and whether the chat was closed then. */
  const joins = new Map<string, { row: MessageView; wasClosed: boolean | undefined }>()
  const invited = new Set<string>()
  /** Undefined until the first change, because the one before may be older than these messages. */
  let isClosed: boolean | undefined
  for (const row of messages) {
    const { type, technicalData: data = {} } = row
    const did = memberNamedIn(row)
    const isInvite = type === 'genesis' || type === 'invite'
    if (type === 'access_change') {
      isClosed = data.inviteMode === 'closed'
      for (const join of joins.values()) join.wasClosed ??= !isClosed
    } else if (type === 'leave' || type === 'participant_removed') {
      joins.delete(did)
      invited.delete(did)
    } else if (isInvite || isJoinMessage(row)) {
      const earlier = joins.get(did)
      if (earlier?.wasClosed) refused.add(earlier.row)
      if (isInvite) invited.add(did)
      else if (!invited.has(did)) joins.set(did, { row, wasClosed: isClosed })
    }
  }
  return refused
}

/** Determines why there is nothing to show before the `oldest` row. */
async function olderEdgeOf(
  db: ChatDatabase,
  chat: string,
  oldest: MessageView | undefined,
): Promise<OlderEdge | undefined> {
  if (await isOlderEventWaiting(db, chat, oldest)) return 'not-materialized'
  const missingFrom = missingHistoryOf(chat)
  if (missingFrom && (!oldest || missingFrom <= dayOf(oldest))) return 'not-fetched'
  const record = await db.chats.get(chat)
  // Once the rule has ended, the members may send again what it has erased.
  const isErasing = retentionCutoff(record?.retention, Date.now()) > 0
  if (isErasing && (record?.retentionErasedUntilMs ?? 0) > 0) return 'retention'
  return oldest?.type === 'genesis' ? 'end' : undefined
}

async function isOlderEventWaiting(
  db: ChatDatabase,
  chat: string,
  oldest: MessageView | undefined,
): Promise<boolean> {
  // A timestamp of 0 matches any event.
  const before = oldest ? (await db.rawEvents.get(oldest.id))?.timestamp : 0
  if (typeof before !== 'number' || (oldest && before <= 0)) return false
  return (await db.pendingRawEventsBefore(chat, before, 1)).length > 0
}

/** Returns the message's UTC date as YYYY-MM-DD, the format of missing-history marks. */
const dayOf = ({ ts, createdAt }: MessageView): string =>
  (ts > 0 ? new Date(ts / 1000) : createdAt).toISOString().slice(0, 10)
