/*
 * Describes the member list of one chat, with present and former members sharing one record type.
 * Arrivals come in as `RosterEntry`, departures as `RosterExit`, and lookups give back
 * `RosterMember`. The operations are function-valued fields, not prototype methods, and each
 * throws when called until another function is assigned to it.
 */
import type { Seat } from './seats'

/** A member of a chat, present or former. */
export interface RosterMember {
  did: string
  name: string
  avatarId: string
  hotPublicKey: string
  coldPublicKeyHash?: string
  coldPublicKey?: string
  mailboxPublicKey?: string
  avatarImage?: string
  avatarImageFile?: string
  /** Milliseconds. */
  mutedUntil?: number
  language?: string
  inviterDid?: string
  /** Start of the present stay, or of the last one. */
  joinedAt: Date
  isCreator: boolean
  roles: string[]
  isActive: boolean
  leftAt?: Date
  leftReason?: 'left' | 'removed'
  removedBy?: string
}

/**
 * `Partial` makes the inherited fields optional, and the two redeclared here stay required, so `{
 * did, joinedAt }` alone is a valid entry.
 */
export interface RosterEntry extends Partial<RosterMember> {
  did: string
  joinedAt: Date
}

export interface RosterExit {
  leftAt: Date
  reason: 'left' | 'removed'
  removedBy?: string
}

/**
 * Returning `never` and taking no parameters lets this one function fit every field signature
 * below without casts.
 */
const notBuilt = (): never => {
  throw new Error('[ChatRoster] Not built yet')
}

/** The members of one chat. */
export class ChatRoster {
  /** True for a new member. */
  addMember: (entry: RosterEntry) => boolean = notBuilt
  setMute: (did: string, until: number) => boolean = notBuilt
  deactivate: (did: string, exit: RosterExit) => boolean = notBuilt
  isActive: (did: string) => boolean = notBuilt
  has: (did: string) => boolean = notBuilt
  get: (did: string) => RosterMember | undefined = notBuilt
  /**
   * The `readonly` result type rejects in-place `sort` or `push`, so copy the array first.
   */
  getActive: () => readonly RosterMember[] = notBuilt
  getFormer: () => readonly RosterMember[] = notBuilt
  getAll: () => readonly RosterMember[] = notBuilt
  activeCount: () => number = notBuilt
  getActiveDids: () => string[] = notBuilt
  getCreator: () => string | undefined = notBuilt
  isCreator: (did: string) => boolean = notBuilt
  getInviter: (did: string) => string | undefined = notBuilt
  loadFromIntroductions: (seats: readonly Seat[]) => void = notBuilt
  findNameByAvatarId: (avatarId: string) => string | undefined = notBuilt
  findImageByAvatarId: (avatarId: string) => string | undefined = notBuilt
  clear: () => void = notBuilt
}
