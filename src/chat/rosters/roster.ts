import { withoutHiddenControls } from '@/base/without-hidden-controls'
import type { Seat } from '../membership/seats'

/** A current or former member of a chat. Immutable: an update replaces the whole record. */
export interface RosterMember {
  did: string
  name: string
  avatarId: string
  hotPublicKey: string
  coldPublicKeyHash: string | undefined
  coldPublicKey: string | undefined
  mailboxPublicKey: string | undefined
  /** Base64 image data. A member has either this or `avatarImageFile`. */
  avatarImage: string | undefined
  avatarImageFile: string | undefined
  /** Timestamp in milliseconds. */
  mutedUntil: number | undefined
  language: string | undefined
  inviterDid: string | undefined
  /** The start of the member's current or most recent membership period. */
  joinedAt: Date
  isCreator: boolean
  roles: readonly string[]
  isActive: boolean
  leftAt: Date | undefined
  leftReason: 'left' | 'removed' | undefined
  removedBy: string | undefined
}

/** An update to a member. Omitted fields keep their current value. */
export type RosterEntry = Pick<RosterMember, 'did' | 'joinedAt'> & {
  [Field in Exclude<keyof RosterMember, 'isActive' | 'leftAt' | 'leftReason' | 'removedBy'>]?:
    | RosterMember[Field]
    | undefined
}

export interface RosterExit {
  leftAt: Date
  reason: 'left' | 'removed'
  removedBy?: string | undefined
}

/** The members of one chat, in the order in which they joined. */
export class ChatRoster {
  readonly #members = new Map<string, RosterMember>()
  #creatorDid: string | undefined
  #active: readonly RosterMember[] | undefined
  #former: readonly RosterMember[] | undefined

  /** Adds or updates a member. Returns true if the member is new. */
  addMember(entry: RosterEntry): boolean {
    const known = this.#members.get(entry.did)
    this.#put(known ? mergeEntry(known, entry) : newMember(entry))
    return !known
  }

  setMute(did: string, until: number): boolean {
    const member = this.#members.get(did)
    if (!member) return false
    this.#put({ ...member, mutedUntil: until })
    return true
  }

  /**
   * Marks a member as gone. Returns false if they were not active or have rejoined since the exit.
   */
  deactivate(did: string, exit: RosterExit): boolean {
    const member = this.#members.get(did)
    const outside = member && exited(member, exit)
    if (!outside || outside === member) return false
    this.#put(outside)
    return true
  }

  /** Forgets a member who turns out never to have been one. */
  remove(did: string): void {
    this.#members.delete(did)
    this.#active = this.#former = undefined
  }

  isActive = (did: string): boolean => this.#members.get(did)?.isActive ?? false
  has = (did: string): boolean => this.#members.has(did)
  get = (did: string): RosterMember | undefined => this.#members.get(did)

  /**
   * Returns the current members. Like `getFormer`, it returns the same array until the roster
   * changes.
   */
  getActive(): readonly RosterMember[] {
    return (this.#active ??= this.getAll().filter(({ isActive }) => isActive))
  }

  /** Returns the former members, most recent exit first. */
  getFormer(): readonly RosterMember[] {
    return (this.#former ??= this.getAll()
      .filter(({ isActive }) => !isActive)
      .sort((a, b) => Number(b.leftAt ?? 0) - Number(a.leftAt ?? 0)))
  }

  getAll = (): RosterMember[] => [...this.#members.values()]
  activeCount = (): number => this.getActive().length
  getActiveDids = (): string[] => this.getActive().map(({ did }) => did)
  /** Leaves out who was only invited: until they join, their seat has no key. */
  getJoinedDids = (): string[] =>
    this.getActive().flatMap(({ did, hotPublicKey }) => (hotPublicKey ? did : []))
  getCreator = (): string | undefined => this.#creatorDid
  isCreator = (did: string): boolean => did === this.#creatorDid
  getInviter = (did: string): string | undefined => this.#members.get(did)?.inviterDid

  /** Merges the chat's seats into the roster. Existing members keep their position. */
  loadFromIntroductions(seats: readonly Seat[]): void {
    for (const held of seatsByMember(seats)) {
      const base = held.find(({ isActive }) => isActive) ?? held[0]!
      const entry = entryOfSeat(base, held)
      const known = this.#members.get(entry.did)
      const member = known ? mergeEntry(known, entry) : newMember(entry)
      this.#put(base.isActive ? member : asFormerMember(member, held))
    }
  }

  findByAvatarId(avatarId: string): RosterMember | undefined {
    for (const member of this.#members.values()) if (member.avatarId === avatarId) return member
    return undefined
  }

  clear(): void {
    this.#members.clear()
    this.#creatorDid = this.#active = this.#former = undefined
  }

  #put(member: RosterMember): void {
    const known = this.#members.get(member.did)
    if (known && isSame(known, member)) return
    this.#members.set(member.did, member)
    if (member.isCreator && !known?.isCreator) this.#creatorDid = member.did
    this.#active = this.#former = undefined
  }
}

// Every record has the same fields in the same order, which keeps property access fast in
// JavaScript engines.
const newMember = (entry: RosterEntry): RosterMember => ({
  did: entry.did,
  name: withoutHiddenControls(entry.name ?? ''),
  avatarId: entry.avatarId ?? '',
  hotPublicKey: entry.hotPublicKey ?? '',
  coldPublicKeyHash: entry.coldPublicKeyHash,
  coldPublicKey: entry.coldPublicKey,
  mailboxPublicKey: entry.mailboxPublicKey,
  avatarImage: entry.avatarImageFile ? undefined : entry.avatarImage,
  avatarImageFile: entry.avatarImageFile || undefined,
  mutedUntil: entry.mutedUntil,
  language: entry.language,
  inviterDid: entry.inviterDid,
  joinedAt: entry.joinedAt,
  isCreator: entry.isCreator ?? false,
  roles: entry.roles ?? [],
  isActive: true,
  leftAt: undefined,
  leftReason: undefined,
  removedBy: undefined,
})

function mergeEntry(known: RosterMember, entry: RosterEntry): RosterMember {
  const member: RosterMember = {
    ...known,
    name: withoutHiddenControls(entry.name ?? '') || known.name,
    hotPublicKey: entry.hotPublicKey || known.hotPublicKey,
    coldPublicKeyHash: entry.coldPublicKeyHash || known.coldPublicKeyHash,
    coldPublicKey: entry.coldPublicKey || known.coldPublicKey,
    mailboxPublicKey: entry.mailboxPublicKey || known.mailboxPublicKey,
    ...seatPicture(entry),
    mutedUntil: entry.mutedUntil ?? known.mutedUntil,
    language: entry.language ?? known.language,
    roles: entry.roles?.length ? entry.roles : known.roles,
    isCreator: known.isCreator || Boolean(entry.isCreator),
  }
  if (known.leftAt && !known.isActive && entry.joinedAt <= known.leftAt) return member
  const seated = { ...member, inviterDid: entry.inviterDid || known.inviterDid }
  if (known.isActive) return seated
  return {
    ...seated,
    // An invite reopens the seat, but without a key the member does not count as joined yet.
    hotPublicKey: entry.hotPublicKey ?? '',
    joinedAt: entry.joinedAt,
    isActive: true,
    leftAt: undefined,
    leftReason: undefined,
    removedBy: undefined,
  }
}

/** Returns an update's picture fields, or undefined if it has none. An empty file id clears both. */
function seatPicture({
  avatarImage,
  avatarImageFile,
}: Partial<Pick<RosterMember, 'avatarImage' | 'avatarImageFile'>>) {
  if (avatarImageFile) return { avatarImage: undefined, avatarImageFile }
  if (avatarImage) return { avatarImage, avatarImageFile: undefined }
  return avatarImageFile === '' ? { avatarImage: undefined, avatarImageFile: undefined } : undefined
}

/** Groups seats by member, newest seat first. The groups are ordered by first join. */
function seatsByMember(seats: readonly Seat[]): Iterable<Seat[]> {
  const held = new Map<string, Seat[]>()
  for (const seat of [...seats].sort((a, b) => Number(a.introducedAt) - Number(b.introducedAt))) {
    const earlier = held.get(seat.avatarDid)
    if (earlier) earlier.unshift(seat)
    else held.set(seat.avatarDid, [seat])
  }
  return held.values()
}

const entryOfSeat = (seat: Seat, held: readonly Seat[]): RosterEntry => ({
  ...seat,
  did: seat.avatarDid,
  name: seat.avatarName,
  joinedAt: seat.introducedAt,
  ...(seat.awaitedSince && { hotPublicKey: '' }),
  isCreator: held.some(({ roles }) => roles?.includes('creator')),
})

/** Marks a member whose seats are all closed as gone, unless the roster knows of a later rejoin. */
function asFormerMember(member: RosterMember, held: readonly Seat[]): RosterMember {
  const last = held.find(({ leftAt }) => leftAt)
  if (last?.leftAt) {
    const { leftAt, leftReason: reason = 'left', removedBy } = last
    return exited(member, { leftAt, reason, removedBy })
  }
  return member.joinedAt <= held[0]!.introducedAt ? { ...member, isActive: false } : member
}

/** Applies an exit. Returns the same record if the member is already gone or has rejoined since. */
function exited(member: RosterMember, { leftAt, reason, removedBy }: RosterExit): RosterMember {
  if (!member.isActive || leftAt < member.joinedAt) return member
  return { ...member, isActive: false, leftAt, leftReason: reason, removedBy }
}

const isSame = (a: RosterMember, b: RosterMember): boolean =>
  (Object.keys(a) as (keyof RosterMember)[]).every((field) => {
    const [before, after] = [a[field], b[field]]
    // The only object values are dates and the roles array, so comparing JSON is enough.
    return (
      before === after ||
      (typeof before === 'object' && JSON.stringify(before) === JSON.stringify(after))
    )
  })
