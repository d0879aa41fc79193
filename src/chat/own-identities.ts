import type { HotKeyAccess } from '@/keys/identity/key-access'
import type { AvatarRow } from '@/keys/rows'
import type { ChatDatabase } from '@/storage/database'
import type { ChatRow } from '@/storage/schema'
import type { LocalAvatars } from '@/storage/user/local-avatars'
import { findSeatedIdentity } from './membership/seated-identity'
import type { ChatPorts, OwnIdentity } from './ports'
import type { MembershipCache } from './rosters/membership-cache'

interface OwnIdentitiesDeps {
  readonly db: ChatDatabase
  readonly keys: { readonly hotKeys: HotKeyAccess }
  readonly ports: Pick<ChatPorts, 'identity'>
  readonly state: { readonly membershipCache: MembershipCache }
}

/**
 * Tells who the user is: which identity is selected on screen, which others exist on this device, and
 * which of them speaks in a chat. The user can switch at any time, so ask again instead of keeping an
 * answer.
 */
export class OwnIdentities {
  /**
   * The avatars table as last read, for callers that cannot wait. Each start of the services and each
   * search for a sender reads it again.
   */
  #known: LocalAvatars = new Map()

  constructor(private readonly deps: OwnIdentitiesDeps) {}

  /** Returns the identity selected on screen, or null if there is none yet. */
  current = (): OwnIdentity | null => this.deps.ports.identity.current()
  /** Calls the listener when another identity has been selected. Returns an unsubscribe function. */
  onChanged = (listener: () => void): (() => void) => this.deps.ports.identity.onChanged(listener)

  byId(id: string): OwnIdentity | undefined {
    const current = this.current()
    return this.#known.get(id) ?? (current?.id === id ? current : undefined)
  }

  /** Returns the identities read so far, always including the current one. */
  all(): OwnIdentity[] {
    const current = this.current()
    const others = [...this.#known.values()].filter(({ id }) => id !== current?.id)
    return current ? [current, ...others] : others
  }

  /** Reads the identities from the table. They are cached until it changes. */
  load = async (): Promise<LocalAvatars> => (this.#known = await this.deps.db.localAvatars())

  // ── The identity that acts in a chat ──

  /** Returns the identity that speaks in a chat: the one with a seat there, or else the current one. */
  speakerIn = (chatId: string): OwnIdentity | null => this.#seatedIn(chatId) ?? this.current()

  /** Returns the DID with which the user signs in a chat, or the avatar id of an identity without one. */
  speakerDidIn = (chatId: string): string => {
    const speaker = this.speakerIn(chatId)
    return speaker ? didOrAvatarId(speaker) : ''
  }

  /** Like `speakerIn`, but before there is a seat, returns the identity that is going to take it. */
  async findSpeaker(chatId: string): Promise<AvatarRow | undefined> {
    const seated = this.#seatedIn(chatId)
    return seated ? this.findSender(seated.id) : this.seatIdentityOf(chatId)
  }

  /**
   * Returns the identity whose chat list holds a chat, falling back to the current one. It joins, leaves
   * and mutes the chat, even while it has no seat there.
   */
  async seatIdentityOf(chatId: string): Promise<AvatarRow | undefined> {
    return this.findSender((await this.deps.db.chats.get(chatId))?.participantAvatarId)
  }

  /** Returns the identity that a chat's row names, or the current one if it names none. */
  async participantOf(chat: ChatRow | undefined): Promise<OwnIdentity | undefined> {
    const id = chat?.participantAvatarId || this.current()?.id
    if (!id) return undefined
    const identity = this.byId(id) ?? (await this.load()).get(id)
    return identity?.did ? identity : undefined
  }

  // ── Senders and signers ──

  /** Finds the identity with this avatar id or DID, falling back to the current one. */
  findSender = async (idOrDid?: string): Promise<AvatarRow | undefined> =>
    this.pickSender(await this.load(), idOrDid)

  /** Like `findSender`, but searches rows that the caller has read. */
  pickSender = (people: LocalAvatars, idOrDid = ''): AvatarRow | undefined =>
    people.get(idOrDid) ??
    [...people.values()].find(({ did }) => did && did === idOrDid) ??
    people.get(this.current()?.id ?? '')

  /** Like `findSender`, but throws unless the identity has a DID. */
  async requireSender(idOrDid?: string): Promise<AvatarRow> {
    const avatar = await this.findSender(idOrDid)
    if (!avatar?.did) throw new Error('No avatar with DID')
    return avatar
  }

  /** Like `findSender`, but returns undefined if the identity's hot key is not available for signing. */
  async findSigner(idOrDid?: string): Promise<AvatarRow | undefined> {
    const sender = await this.findSender(idOrDid)
    const { hotKeys } = this.deps.keys
    return sender && (await hotKeys.status(sender.id)) === 'present' ? sender : undefined
  }

  #seatedIn = (chatId: string): OwnIdentity | undefined =>
    findSeatedIdentity(this.deps.state.membershipCache.get(chatId), this.all())
}

/** The sender id that an identity signs with: its DID, or its avatar id if it has none. */
export const didOrAvatarId = ({ did, id }: Pick<AvatarRow, 'did' | 'id'>): string => did || id
