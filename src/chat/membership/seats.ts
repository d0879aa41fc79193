import { omitNullish } from '@/base/values'
import { roleLevel } from '@/protocol/trust/rules'
import { microsToDate } from '@/protocol/time'
import type { MessageView } from '@/protocol/types'
import { orderKeyOf } from '@/storage/messages/order'
import type { SeatRow } from '@/storage/schema'

// Rules for merging membership events into a seat. Every device must reach the same seat in any
// arrival order. A "bound" event, whose signature covers its timestamp, wins over one that a relay
// could have redated.

/** A member's seat in a chat, as stored in the database. */
export type Seat = SeatRow

/**
 * Returns when an event opens or closes a seat. Seats follow the relays' clock, because the clocks
 * of a member and of the one who removes her may be hours apart.
 */
export const seatTimeOf = (message: MessageView): Date => microsToDate(orderKeyOf(message))

/** Changes to a seat. A field set to undefined is cleared. */
export type SeatPatch = { [Field in keyof Seat]?: Seat[Field] | undefined }

/** The member data carried by a join or invite event. */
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
  /** When the hot key was announced, on its owner's clock. Defaults to `at`. */
  hotKeyAt?: Date | undefined
  /** Whether the member has replaced the hot key since. */
  isKeyReplaced?: boolean | undefined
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
    if (isSame) return 'duplicate'
    // It ended an earlier stay.
    if (exit.at < seat.introducedAt) return 'stale'
    return exit.bound && replacesExit(exit, seat) ? 'apply' : 'not_member'
  }
  return exit.at < seat.introducedAt || (seat.periodBound && !exit.bound) ? 'stale' : 'apply'
}

/**
 * Whether an exit ends the stay instead of one that arrived before. The earlier one does, but somebody who was removed
 * must not turn that into a departure of their own by dating one back.
 */
export function replacesExit(
  { at, reason }: Pick<SeatExit, 'at' | 'reason'>,
  { leftAt, leftReason }: Pick<SeatPatch, 'leftAt' | 'leftReason'>,
): boolean {
  const mayPrecede = reason === 'removed' || leftReason === 'left'
  return mayPrecede && Number(at) < Number(leftAt)
}

export interface SeatEntryOptions {
  /** The role for a member who joins, and for a seat that has no roles. */
  defaultRole: string
  /** Whether the entry may set roles. An invite can; a join cannot. */
  roleAuthority?: boolean | undefined
}

export interface FoldedEntry {
  patch: SeatPatch
  /**
   * True if the entry predates the seat's closing. The seat stays closed; it takes the entry's
   * keys, and its profile only if it has no name yet.
   */
  stale: boolean
  returning: boolean
}

export function foldEntry(seat: Seat, entry: SeatEntry, options: SeatEntryOptions): FoldedEntry {
  const returning = !seat.isActive && reopens(seat, entry)
  const stale = !seat.isActive && !returning
  const { coldPublicKey, hotPublicKey, mailboxPublicKey, inviterDid, mutedUntil } = entry
  // A former member can backdate a join at will, to show her messages under another name.
  const isFrozen = stale && seat.avatarName && seat.hotPublicKey
  const known: SeatPatch = {
    ...omitNullish({ coldPublicKey, mailboxPublicKey }),
    ...(!isFrozen && foldProfile(seat, entry)),
    ...foldHotKey(seat, entry),
    ...foldRoles(seat, entry, returning, options),
  }
  if (stale) return { patch: known, stale, returning }

  const seated: SeatPatch = {
    ...known,
    ...omitNullish({ inviterDid }),
    isActive: true,
    ...(entry.bound && { periodBound: true }),
    // Only a join has a hot key. One from before the exit may arrive late.
    ...(seat.awaitedSince &&
      hotPublicKey &&
      entry.at > seat.awaitedSince && { awaitedSince: undefined }),
  }
  if (!returning) return { patch: seated, stale, returning }

  const newStay: SeatPatch = {
    introducedAt: entry.at,
    leftAt: undefined,
    leftReason: undefined,
    removedBy: undefined,
    // An invite says nothing of it. The join that follows takes the mute from the seat.
    mutedUntil: mutedUntil ?? ((!hotPublicKey && seat.mutedUntil) || 0),
    muteAt: entry.at,
    awaitedSince: hotPublicKey ? undefined : seat.leftAt,
  }
  return { patch: { ...seated, ...newStay }, stale, returning }
}

const reopens = ({ leftAt, periodBound }: Seat, { at, bound }: SeatEntry): boolean =>
  !(leftAt && at <= leftAt) && !(periodBound && !bound)

function foldRoles(
  seat: Seat,
  { at, roles }: SeatEntry,
  returning: boolean,
  { defaultRole, roleAuthority }: SeatEntryOptions,
): SeatPatch {
  // The creator role comes only from the creator's join, and wins even if someone invited them
  // first.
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

/**
 * Whether a role change replaces the seat's current roles. On equal timestamps the higher role
 * wins.
 */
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

function foldHotKey(seat: Seat, entry: SeatEntry): SeatPatch {
  const { hotPublicKey, bound, hotKeyAt: at = entry.at, didProofSignature } = entry
  if (!hotPublicKey) return {}
  const isLatest =
    Boolean(bound) === Boolean(seat.hotKeyBound)
      ? at >= (seat.hotKeyAt ?? seat.introducedAt)
      : bound
  // A key that the member has replaced may be stolen, so it must not become the current one again.
  const takes = isLatest && !(entry.isKeyReplaced && seat.hotPublicKey)
  // The proof covers the key, so the two change together.
  const proof = omitNullish({ didProofSignature })
  if (!takes) return seat.didProofSignature ? {} : proof
  return { hotPublicKey, hotKeyAt: at, ...proof, ...(bound && { hotKeyBound: true }) }
}

/**
 * Merges what members say about themselves in a join. An invite may only name somebody who has not
 * joined yet.
 */
export function foldProfile(seat: Partial<Seat>, entry: SeatEntry): SeatPatch {
  const { at, avatarName = '', hotPublicKey } = entry
  if (!hotPublicKey) return avatarName && !seat.hotPublicKey ? { avatarName } : {}
  const isLatest = isNewer(at, avatarName, seat.profileAt, seat.avatarName)
  return {
    // Older rows have one time for the name and the mute.
    ...(isLatest && { profileAt: at, muteAt: seat.muteAt ?? seat.profileAt }),
    ...(isLatest && avatarName && { avatarName }),
    ...foldMute(seat, entry),
    ...foldPicture(seat, entry),
    ...mergeSeatLanguage(seat, entry),
  }
}

/** The later value wins. At equal times the greater one does, so that all devices agree. */
const isNewer = (at: Date, value: string, heldAt: Date | undefined, held = ''): boolean =>
  !heldAt || at > heldAt || (Number(at) === Number(heldAt) && value > held)

/** The member may have changed the mute on a device without a connection, and their name on another one since. */
function foldMute(seat: Partial<Seat>, { at, mutedUntil }: SeatEntry): SeatPatch {
  if (mutedUntil === undefined) return {}
  const heldAt = seat.muteAt ?? seat.profileAt
  const isLatest = isNewer(at, String(mutedUntil), heldAt, String(seat.mutedUntil))
  return isLatest ? { mutedUntil, muteAt: at } : {}
}

/**
 * A seat holds either inline image data or a picture file, so setting one clears the other. An
 * empty file id withdraws the picture.
 */
function foldPicture(
  seat: Partial<Seat>,
  { at, avatarImage, avatarImageFile }: SeatEntry,
): SeatPatch {
  const picture = avatarImageFile || avatarImage || avatarImageFile
  const held = seat.avatarImageFile || seat.avatarImage
  if (picture === undefined || !isNewer(at, picture, seat.pictureAt, held)) return {}
  return avatarImage && !avatarImageFile
    ? { avatarImage, avatarImageFile: undefined, pictureAt: at }
    : { avatarImageFile, avatarImage: undefined, pictureAt: at }
}

export const mergeSeatLanguage = (
  seat: Pick<Seat, 'language' | 'languageAt'>,
  { language, at }: Pick<SeatEntry, 'language' | 'at'>,
): Pick<SeatPatch, 'language' | 'languageAt'> =>
  language && isNewer(at, language, seat.languageAt, seat.language)
    ? { language, languageAt: at }
    : {}
