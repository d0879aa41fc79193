import { groupBy } from '@/base/group-by'
import type {
  CollectionDeclaration,
  CollectionDescription,
  ParsedRecord,
} from '@/protocol/events/collection-events'
import { checkDescription, type CollectionRejection } from './checks'
import { builtinDescription, isBuiltinCollection, isCollectionName } from './kinds'
import { compareRecords, isTooFarAhead } from './records'

export const ADMIN_LEVEL = 100
export const MEMBER_LEVEL = 10

/** Returns a member's role level at a time on the relays' clock, or undefined without a seat. */
export type RoleLookup = (did: string, ts: number) => number | undefined

export interface CollectionState {
  exists: boolean
  description?: CollectionDescription
  title?: string
}

/** What a collection's declarations amount to. */
export interface CollectionFold {
  owner: string
  name: string
  current: CollectionState
  hasOwnerDeclaration: boolean
  /** The time of the last deletion, or 0. Older records are void. */
  cutoff: number
  descriptionAt(ts: number): CollectionDescription | undefined
  /** Like `descriptionAt`, but the first description also covers all earlier times. */
  governingDescription(ts: number): CollectionDescription | undefined
  declaredAt(ts: number): number
}

export type WriteVerdict =
  | { verdict: 'pending' }
  | { verdict: 'reject'; reason: CollectionRejection }
  | { verdict: 'apply'; description: CollectionDescription }

/** Returns why a declaration is invalid, or undefined. */
export function checkDeclaration(
  { sender, o: owner, c: name, sat, seatTs, d, del }: Omit<CollectionDeclaration, 'id'>,
  roleAt: RoleLookup,
): string | undefined {
  if (sat === undefined || !Number.isFinite(sat)) return 'no_sat'
  if (!isCollectionName(name)) return 'bad_name'
  const fault = del ? undefined : d ? checkDescription(d) : 'no_description'
  if (fault) return fault
  const level = roleAt(sender, seatTs ?? sat)
  // The app never declares a built-in collection again, so nobody could undo an admin's change.
  const mayChange = sender === owner || (Number(level) >= ADMIN_LEVEL && !isBuiltinCollection(name))
  return level !== undefined && mayChange ? undefined : 'not_allowed'
}

/** How many of a collection's declarations are kept of each sender, besides the last deletion. */
export const KEPT_DECLARATIONS = 50

/** Returns the declarations that later ones of the same sender have made superfluous. */
export function supersededDeclarations(
  declarations: readonly CollectionDeclaration[],
): CollectionDeclaration[] {
  const bySender = groupBy(declarations, ({ sender }) => sender)
  return [...bySender.values()].flatMap((own) => {
    if (own.length <= KEPT_DECLARATIONS) return []
    const sorted = own.map((each) => ({ ...each, ts: each.sat ?? 0 })).sort(compareRecords)
    const lastDeletion = sorted.findLast(({ del }) => del)
    return sorted.slice(0, -KEPT_DECLARATIONS).filter((each) => each !== lastDeletion)
  })
}

export function foldDeclarations(
  owner: string,
  name: string,
  declarations: readonly CollectionDeclaration[],
  roleAt: RoleLookup,
  now: number,
): CollectionFold {
  const valid = declarations
    .filter((each) => each.o === owner && each.c === name && !checkDeclaration(each, roleAt))
    // Otherwise an admin could delete a collection for good by dating that at the end of time.
    .filter(({ sender, sat }) => sender === owner || !isTooFarAhead(sat!, now))
    .map((each) => ({ ...each, ts: each.sat! }))
    .sort(compareRecords)
  const builtin = builtinDescription(name)
  let current: CollectionState = builtin
    ? { exists: true, description: builtin }
    : { exists: false }
  const states = [{ at: 0, ...current }]
  let cutoff = 0
  let hasOwnerDeclaration = false
  for (const { sender, ts, del, d, n: title } of valid) {
    if (del) {
      current = { exists: false }
      cutoff = ts
    } else if (sender === owner || current.exists) {
      current = { exists: true, description: d!, ...(title !== undefined && { title }) }
      hasOwnerDeclaration ||= sender === owner
    } else continue
    states.push({ at: ts, ...current })
  }
  const stateAt = (ts: number) => states.findLast(({ at }) => at <= ts)
  const first = states.find(({ exists }) => exists)
  return {
    owner,
    name,
    current,
    hasOwnerDeclaration,
    cutoff,
    descriptionAt: (ts) => stateAt(ts)?.description,
    governingDescription: (ts) => (first && ts < first.at ? first : stateAt(ts))?.description,
    declaredAt: (ts) => stateAt(ts)?.at ?? 0,
  }
}

export function writeVerdict(
  fold: CollectionFold,
  { author, ts, seatTs = ts }: Pick<ParsedRecord, 'author' | 'ts' | 'seatTs'>,
  roleAt: RoleLookup,
): WriteVerdict {
  if (!fold.hasOwnerDeclaration && !fold.current.description && !fold.cutoff)
    return { verdict: 'pending' }
  if (ts < fold.cutoff) return reject('before_cutoff')
  const description = fold.governingDescription(ts)
  if (!description) return reject('no_collection_at_ts')
  const level = roleAt(author, seatTs)
  if (level === undefined) return reject('no_seat')
  const needed = { a: ADMIN_LEVEL, m: MEMBER_LEVEL }[description.w] ?? Infinity
  const isAllowed = author === fold.owner || level >= needed
  return isAllowed ? { verdict: 'apply', description } : reject('not_allowed')
}

const reject = (reason: CollectionRejection): WriteVerdict => ({ verdict: 'reject', reason })
