import { omitNullish } from '@/protocol/encoding'
import { roleLevel } from '@/protocol/trust/rules'
import type { SeatRow } from '@/storage/schema'

// How news of a member change the seat. All devices must come to the same seat, in whatever order
// the news arrive. What was signed with its time ("bound") outweighs what a relay may have redated.

/** A member's seat in a chat, as the database keeps it. */
export type Seat = SeatRow

/** A field that holds nothing is to be emptied. */
export type SeatPatch = { [Field in keyof Seat]?: Seat[Field] | undefined }

/** What a join or an invite says of a member. */
export interface SeatEntry extends Pick<
  SeatPatch,
  | 'hotPublicKey'
  | 'coldPublicKey'
  | 'didProofSignature'
  | 'mailboxPublicKey'
  | 'avatarName'
  | 'avatarImage'
  | 'avatarImageFile'
  | 'language'
  | 'inviterDid'
  | 'roles'
  | 'mutedUntil'
> {
  at: Date
  bound?: boolean | undefined
}

/** A leave or a removal. */
export interface SeatExit {
  at: Date
  reason: 'left' | 'removed'
  removedBy?: string | undefined
  bound?: boolean | undefined
}

export type ExitVerdict = 'apply' | 'duplicate' | 'stale' | 'not_member'

export function decideExit(seat: Seat | undefined, exit: SeatExit): ExitVerdict {
  if (!seat) return 'not_member'
  if (!seat.isActive) {
    const isSame =
      Number(seat.leftAt) === Number(exit.at) &&
      seat.leftReason === exit.reason &&
      seat.removedBy === exit.removedBy
    return isSame ? 'duplicate' : 'not_member'
  }
  return exit.at < seat.introducedAt || (seat.periodBound && !exit.bound) ? 'stale' : 'apply'
}

export interface EntryOptions {
  /** Held by whoever joins, and by a seat that lists no roles. */
  defaultRole: string
  /** The entry may set the roles: an invite, not a join. */
  roleAuthority?: boolean | undefined
}

export interface FoldedEntry {
  patch: SeatPatch
  /** The seat was closed after this: it stays so, and only learns who its person is. */
  stale: boolean
  returning: boolean
}

export function foldEntry(seat: Seat, entry: SeatEntry, options: EntryOptions): FoldedEntry {
  const returning = !seat.isActive && reopens(seat, entry)
  const stale = !seat.isActive && !returning
  const { coldPublicKey, didProofSignature, mailboxPublicKey, inviterDid, mutedUntil } = entry
  const known: SeatPatch = {
    ...omitNullish({ coldPublicKey, didProofSignature, mailboxPublicKey }),
    ...(entry.avatarName && { avatarName: entry.avatarName }),
    ...foldHotKey(seat, entry),
    ...foldPicture(entry),
    ...mergeSeatLanguage(seat, entry),
    ...foldRoles(seat, entry, returning, options),
  }
  if (stale) return { patch: known, stale, returning }

  const seated: SeatPatch = {
    ...known,
    ...omitNullish({ inviterDid, mutedUntil }),
    isActive: true,
    ...(entry.bound && { periodBound: true }),
  }
  if (!returning) return { patch: seated, stale, returning }

  const newStay: SeatPatch = {
    introducedAt: entry.at,
    leftAt: undefined,
    leftReason: undefined,
    removedBy: undefined,
    mutedUntil: mutedUntil ?? 0,
  }
  return { patch: { ...seated, ...newStay }, stale, returning }
}

const reopens = ({ leftAt, periodBound }: Seat, { at, bound }: SeatEntry): boolean =>
  !(leftAt && at <= leftAt) && !(periodBound && !bound)

function foldRoles(
  seat: Seat,
  { at, roles }: SeatEntry,
  returning: boolean,
  { defaultRole, roleAuthority }: EntryOptions,
): SeatPatch {
  // Only the founder's own join brings it, also after somebody has invited them.
  if ([seat.roles, roles].some((held) => held?.includes('creator'))) return { roles: ['creator'] }
  const proposed = nonEmptyOr(roles, [defaultRole])
  if (roleAuthority)
    return rolesChangeIsNewer(seat, at, proposed)
      ? { roles: proposed, rolesAt: at }
      : { roles: nonEmptyOr(seat.roles, proposed) }
  return returning
    ? { roles: [defaultRole], rolesAt: at }
    : { roles: nonEmptyOr(seat.roles, proposed) }
}

/** Of two changes at the same time, the higher roles win. */
export function rolesChangeIsNewer(
  { roles, rolesAt }: Pick<Seat, 'roles' | 'rolesAt'>,
  at: Date,
  proposed: readonly string[],
): boolean {
  if (!rolesAt || !roles?.length) return true
  if (Number(at) !== Number(rolesAt)) return at > rolesAt
  return roleLevel(proposed) > roleLevel(roles)
}

export const nonEmptyOr = <Item>(list: Item[] | undefined, otherwise: Item[]): Item[] =>
  list?.length ? list : otherwise

function foldHotKey(seat: Seat, { hotPublicKey, at, bound }: SeatEntry): SeatPatch {
  if (!hotPublicKey) return {}
  const takes =
    Boolean(bound) === Boolean(seat.hotKeyBound)
      ? at >= (seat.hotKeyAt ?? seat.introducedAt)
      : bound
  return takes ? { hotPublicKey, hotKeyAt: at, ...(bound && { hotKeyBound: true }) } : {}
}

/** A seat holds one picture: bytes or a file. */
function foldPicture({ avatarImage, avatarImageFile }: SeatEntry): SeatPatch {
  if (avatarImageFile) return { avatarImageFile, avatarImage: undefined }
  return avatarImage ? { avatarImage, avatarImageFile: undefined } : {}
}

export function mergeSeatLanguage(
  seat: Pick<Seat, 'language' | 'languageAt'>,
  { language, at }: Pick<SeatEntry, 'language' | 'at'>,
): Pick<SeatPatch, 'language' | 'languageAt'> {
  if (!language) return {}
  const { language: held, languageAt } = seat
  const isNewer =
    !held ||
    !languageAt ||
    at > languageAt ||
    (Number(at) === Number(languageAt) && language > held)
  return isNewer ? { language, languageAt: at } : {}
}
