import { compareStrings } from '@/base/values'
import { DEFAULT_MEMBER_ROLE } from '@/protocol/trust/roles'
import { roleLevel } from '@/protocol/trust/rules'
import type { MessageView } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import { orderKeyOf } from '@/storage/messages/order'
import type { OwnSeat } from '@/sync/participation'
import type { MembershipCache } from './membership-cache'
import { unacceptedJoins } from './unaccepted-joins'

// Seats record who is in a chat now. Periods, derived from the timeline's join and exit rows,
// record who was in it at any given time. All times are in microseconds on the relays' clock.

export interface MembershipEvent {
  id: string
  /** Genesis, join, leave or removal. */
  type: 'G' | 'J' | 'L' | 'R'
  ts: number
  /** Set for a join that a closed chat had refused at first: when it was sent. */
  refusedAt?: number
  /** The sender's DID. All users in this file are identified by DID. */
  sender: string
  /** The DID of the removed member or, in the genesis of a direct chat, of the other person. */
  subject?: string
  inviterDid?: string
  name?: string
  /** Set if the signature covers the timestamp. */
  bound?: true
}

/** One continuous period of membership, from a join to an exit. */
export interface MembershipPeriod {
  did: string
  name: string
  from: number
  /** Set if a closed chat had refused the member at first: when they first tried to join. */
  waitedSince?: number
  /** Undefined while the member is still in the chat. */
  to?: number
  inviterDid?: string
  isCreator: boolean
  leftReason?: 'left' | 'removed'
  removedBy?: string
}

const EVENT_TYPES: ReadonlyMap<string, MembershipEvent['type']> = new Map([
  ['avatar_introduction', 'J'],
  ['genesis', 'G'],
  ['leave', 'L'],
  ['participant_removed', 'R'],
])

/** The timeline row types from which periods are derived. */
export const MEMBERSHIP_VIEW_TYPES: readonly string[] = [...EVENT_TYPES.keys()]

/** Returns the DID of the person who joins, is invited, leaves or is removed with such a row. */
export const memberNamedIn = ({
  technicalData,
  senderAvatarId,
}: Pick<MessageView, 'technicalData' | 'senderAvatarId'>): string =>
  technicalData?.participantDid ?? technicalData?.avatarDid ?? senderAvatarId

/**
 * Converts a timeline row to a membership event. Returns undefined for other row types, or if it
 * names no member.
 */
export function membershipEventFromMessage(message: MessageView): MembershipEvent | undefined {
  const { id, ts, createdAt, clockOffset, orderKey, senderAvatarId, technicalData } = message
  const { avatarDid, participantDid, removedBy, inviterDid, avatarName, targetDid, bound } =
    technicalData ?? {}
  const type = EVENT_TYPES.get(message.type)
  if (!type) return undefined
  const named = { G: avatarDid, J: avatarDid, L: participantDid, R: removedBy }[type]
  const sender = named || senderAvatarId
  if (!sender || (type === 'R' && !participantDid)) return undefined
  return {
    id,
    type,
    ts: orderKeyOf({ ts, createdAt, clockOffset, orderKey }),
    sender,
    ...(type === 'J' &&
      orderKey !== undefined && { refusedAt: orderKeyOf({ ts, createdAt, clockOffset }) }),
    ...(type === 'R' && participantDid && { subject: participantDid }),
    ...(type === 'G' && targetDid && { subject: targetDid }),
    ...(inviterDid && { inviterDid }),
    ...(avatarName && { name: avatarName }),
    ...(bound && { bound: true }),
  }
}

interface Clocked {
  id: string
  ts: number
}

const compareByClock = (a: Clocked, b: Clocked): number => a.ts - b.ts || compareStrings(a.id, b.id)

/** Builds a chat's membership periods from its events, ordered by start time. */
export function foldMembershipPeriods(events: readonly MembershipEvent[]): MembershipPeriod[] {
  const periods: MembershipPeriod[] = []
  const open = new Map<string, MembershipPeriod>()
  // An event with a signed timestamp (bound) wins over one that a relay could have redated.
  const boundPeriods = new Set<MembershipPeriod>()
  const boundExits = new Set<string>()
  let creatorDid: string | undefined
  let guestDid: string | undefined

  const join = (event: MembershipEvent) => {
    const { sender: did, name, ts: from, refusedAt, inviterDid, bound } = event
    let period = open.get(did)
    if (!period) {
      if (boundExits.has(did) && !bound) return
      const invited = inviterDid && inviterDid !== did
      period = { did, name: did, from, isCreator: false, ...(invited && { inviterDid }) }
      periods.push(period)
      open.set(did, period)
    }
    if (name) period.name = name
    if (refusedAt !== undefined) period.waitedSince ??= refusedAt
    if (bound) boundPeriods.add(period)
  }

  const exit = (did: string, { ts, bound }: MembershipEvent, how: Partial<MembershipPeriod>) => {
    const period = open.get(did)
    if (!period || (boundPeriods.has(period) && !bound)) return
    Object.assign(period, { to: ts, ...how })
    open.delete(did)
    if (bound) boundExits.add(did)
    else boundExits.delete(did)
  }

  for (const event of [...events].sort(compareByClock)) {
    const { type, sender, subject = sender } = event
    if (type === 'J') join(event)
    else if (type === 'L') exit(sender, event, { leftReason: 'left' })
    else if (type === 'R') exit(subject, event, { leftReason: 'removed', removedBy: sender })
    else if (creatorDid === undefined) {
      creatorDid = sender
      guestDid = subject
      delete open.get(sender)?.inviterDid
    }
  }
  for (const period of periods) {
    period.isCreator = period.did === creatorDid
    // The other person of a direct chat joins without an invite token, which would name the inviter.
    if (creatorDid && !period.isCreator && period.did === guestDid) period.inviterDid ??= creatorDid
  }
  return periods
}

const covers = ({ from, to }: MembershipPeriod, ts: number): boolean =>
  from <= ts && (to === undefined || ts < to)

export const periodAt = (
  periods: readonly MembershipPeriod[],
  did: string | undefined,
  ts: number,
): MembershipPeriod | undefined => periods.find((each) => each.did === did && covers(each, ts))

export const wasMemberAt = (
  periods: readonly MembershipPeriod[],
  did: string,
  ts: number,
): boolean => periodAt(periods, did, ts) !== undefined

/** Groups periods by DID, earliest first. */
function periodsByDid(periods: readonly MembershipPeriod[]): Map<string, MembershipPeriod[]> {
  const stays = new Map<string, MembershipPeriod[]>()
  for (const period of [...periods].sort((a, b) => a.from - b.from)) {
    const earlier = stays.get(period.did)
    if (earlier) earlier.push(period)
    else stays.set(period.did, [period])
  }
  return stays
}

// ── Who invited whom ──

export interface MembershipTreeNode {
  period: MembershipPeriod
  /** The members invited during this period, earliest first. */
  children: MembershipTreeNode[]
}

export interface MembershipTree {
  /** The creator's first period. */
  root?: MembershipTreeNode
  /** Periods whose inviter is not known to have been a member at the time. */
  orphans: MembershipTreeNode[]
}

export function buildMembershipTree(periods: readonly MembershipPeriod[]): MembershipTree {
  const nodes = new Map<MembershipPeriod, MembershipTreeNode>(
    periods.map((period) => [period, { period, children: [] }]),
  )
  const stays = periodsByDid(periods)
  const first = periods.find(({ isCreator, inviterDid }) => isCreator && !inviterDid)
  const root = first && nodes.get(first)
  const orphans: MembershipTreeNode[] = []
  // Iterate in time order, so that every list of children ends up sorted.
  for (const node of [...nodes.values()].sort((a, b) => a.period.from - b.period.from)) {
    if (node === root) continue
    const { inviterDid = '', from, isCreator } = node.period
    // The creator needs no invite to come back.
    const isOwnReturn = isCreator && !inviterDid
    const inviter = isOwnReturn ? first : periodAt(stays.get(inviterDid) ?? [], inviterDid, from)
    const isKnown = inviter && inviter !== node.period
    const siblings = isKnown ? nodes.get(inviter)!.children : orphans
    siblings.push(node)
  }
  return { ...(root && { root }), orphans }
}

// ── Roles at a point in time ──

/** An invite that assigns a role. */
export interface RoleGrant {
  id: string
  ts: number
  /** The inviter's DID. */
  by: string
  subject: string
  role?: string | undefined
}

export const roleLevelAt = (
  periods: readonly MembershipPeriod[],
  grants: readonly RoleGrant[],
  did: string,
  ts: number,
): number | undefined => createRoleLevelLookup(periods, grants)(did, ts)

/**
 * Builds a look-up for one chat that returns a member's role level at a time, or undefined if they
 * were not a member then.
 */
export function createRoleLevelLookup(
  periods: readonly MembershipPeriod[],
  grants: readonly RoleGrant[],
): (did: string, ts: number) => number | undefined {
  const stays = periodsByDid(periods)
  // The valid grants of each period, earliest first.
  const held = new Map<MembershipPeriod, RoleGrant[]>()

  const levelIn = (stay: MembershipPeriod, ts: number): number => {
    if (stay.isCreator) return roleLevel(['creator'])
    const grant = held.get(stay)?.findLast((each) => each.ts <= ts)
    return roleLevel([grant?.role ?? DEFAULT_MEMBER_ROLE])
  }
  const levelAt = (did: string, ts: number) => {
    const stay = periodAt(stays.get(did) ?? [], did, ts)
    return stay && levelIn(stay, ts)
  }

  for (const grant of [...grants].sort(compareByClock)) {
    const { subject, by, ts } = grant
    // A grant applies to the subject's membership period at that time. If they were not a member
    // then (the role came with an invite), it applies to their next period.
    const stay = stays.get(subject)?.find(({ to }) => to === undefined || ts < to)
    if (!stay) continue
    const earlier = held.get(stay) ?? []
    // The inviter chooses the role. After that, only someone who outranks the member can change it, even if
    // others date an invite back to before the member joined.
    const isInviter = stay.inviterDid === undefined || stay.inviterDid === by
    const isInvitation = isInviter && ts <= stay.from && earlier.length === 0
    if (!isInvitation && !(Number(levelAt(by, ts)) > levelIn(stay, ts))) continue
    held.set(stay, [...earlier, grant])
  }
  return levelAt
}

// ── The user's last join and leave ──

export function ownLeaveOf(
  events: readonly Pick<MembershipEvent, 'type' | 'sender' | 'ts'>[],
  did: string,
): OwnSeat | undefined {
  const latest = (type: MembershipEvent['type']) =>
    events
      .filter((event) => event.type === type && event.sender === did)
      .map(({ ts }) => Math.floor(ts / 1000))
      .sort((a, b) => a - b)
      .at(-1)
  const [joinedAt, leftAt] = [latest('J'), latest('L')]
  if (joinedAt === undefined && leftAt === undefined) return undefined
  return {
    leftByOwnLeave: leftAt !== undefined && leftAt >= (joinedAt ?? 0),
    ...(leftAt !== undefined && { leftAt }),
    ...(joinedAt !== undefined && { joinedAt }),
  }
}

// ── Cache ──

interface Build {
  /** The roster's version when the build started. */
  version: number
  building: Promise<readonly MembershipPeriod[]>
  periods?: readonly MembershipPeriod[]
}

/**
 * Caches the membership periods of each chat until its roster changes. Code that writes or deletes
 * a membership row must also call `invalidate` after the commit.
 */
export class MembershipPeriodsCache {
  readonly #builds = new Map<string, Build>()

  constructor(private readonly rosters: MembershipCache) {}

  getPeriods(chatId: string, database: ChatDatabase): Promise<readonly MembershipPeriod[]> {
    return (this.#present(chatId) ?? this.#build(chatId, database)).building
  }

  /** Returns the cached periods, or undefined if they are not built yet. */
  peek = (chatId: string): readonly MembershipPeriod[] | undefined => this.#present(chatId)?.periods

  /**
   * Whether the DID was a member at `ts`. A current member counts for any time, without a database
   * read.
   */
  async wasMemberAt(
    chatId: string,
    did: string,
    ts: number,
    database: ChatDatabase,
  ): Promise<boolean> {
    if (this.rosters.get(chatId)?.isActive(did)) return true
    return wasMemberAt(await this.getPeriods(chatId, database), did, ts)
  }

  /**
   * Whether the DID may have sent an event that is shown at `ts`. A former member's seat has the
   * last word, because a join dated after her removal leaves a period that never ends.
   */
  async seatedForEvent(
    chatId: string,
    did: string,
    ts: number,
    database: ChatDatabase,
  ): Promise<boolean> {
    const roster = this.rosters.get(chatId) ?? (await this.rosters.ensureLoaded(chatId, database))
    const { isActive, hotPublicKey, joinedAt, leftAt } = roster.get(did) ?? {}
    const ms = Math.floor(ts / 1000)
    // Without a key, a seat is only reserved. What a removed member went on writing before she was
    // invited again waits for her return.
    if (isActive && (hotPublicKey || ms >= Number(joinedAt))) return true
    if (ms > Number(leftAt)) return false
    // When she was let in or came back, the members accepted what she had written while she was out. So must
    // those who receive it only after she has gone: everything from her first join to her last exit counts.
    const periods = await this.getPeriods(chatId, database)
    const stays = periods.filter((stay) => stay.did === did)
    return (
      stays.some(({ from, waitedSince = from }) => waitedSince <= ts) &&
      stays.some(({ to = Infinity }) => ts < to)
    )
  }

  invalidate(chatId: string): void {
    this.#builds.delete(chatId)
  }

  #present(chatId: string): Build | undefined {
    const version = this.rosters.versionOf(chatId)
    const build = this.#builds.get(chatId)
    return build?.version === version ? build : undefined
  }

  #build(chatId: string, database: ChatDatabase): Build {
    const version = this.rosters.versionOf(chatId)
    const build: Build = { version, building: readPeriods(chatId, database) }
    this.#builds.set(chatId, build)
    build.building.then(
      (periods) => (build.periods = periods),
      // Drop the failed build, so that the next call retries.
      () => this.#builds.get(chatId) === build && this.#builds.delete(chatId),
    )
    return build
  }
}

const readPeriods = async (chatId: string, db: ChatDatabase): Promise<MembershipPeriod[]> =>
  foldMembershipPeriods(await readMembershipEvents(chatId, db))

/** Reads the chat's joins and exits from its timeline rows, without our own joins that still wait. */
export async function readMembershipEvents(
  chatId: string,
  db: ChatDatabase,
): Promise<MembershipEvent[]> {
  const rows = await db.transaction('r', db.messagesView, () =>
    Promise.all(
      MEMBERSHIP_VIEW_TYPES.map((type) =>
        db.messagesView.where('[chatId+type]').equals([chatId, type]).toArray(),
      ),
    ),
  )
  return acceptedMembershipEvents(db, rows.flat())
}

/**
 * Converts stored timeline rows to membership events. Leaves out our own joins that have not been accepted: no stay
 * begins with them, and the join that does begin it would seem to repeat them.
 */
export async function acceptedMembershipEvents(
  db: ChatDatabase,
  rows: readonly MessageView[],
): Promise<MembershipEvent[]> {
  const unaccepted = await unacceptedJoins(db, rows)
  return rows.flatMap((row) =>
    unaccepted.has(row.id) ? [] : (membershipEventFromMessage(row) ?? []),
  )
}
