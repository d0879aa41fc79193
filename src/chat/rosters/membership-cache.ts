import { type ShallowRef, shallowRef } from 'vue'
import { Listeners } from '@/base/listeners'
import type { ChatDatabase } from '@/storage/database'
import { cacheUntilTablesChange } from '@/storage/db/watch-table'
import type { SeatRow } from '@/storage/schema'
import type { EventStore, ParticipantInvited } from '../event-store'
import { type AvatarPictures, avatarPictures } from './pictures'
import { ChatRoster, type RosterEntry, type RosterExit, type RosterMember } from './roster'
import { introductionRecord } from '../membership/introduction-record'

/**
 * A batch is read from at most this many chats, and fewer if they have more seats: enough to keep the
 * database busy, but few enough rows not to block the page when they arrive.
 */
const READ_AT_ONCE = { chats: 10, seats: 150 }

/** Cached, because each start of the services asks, and the index is read key by key. */
const chatsWithSeats = cacheUntilTablesChange(
  ['chatIntroductions'],
  async ({ chatIntroductions }: ChatDatabase) =>
    // Safe: the index keys are chat ids.
    (await chatIntroductions.orderBy('chatId').uniqueKeys()) as string[],
)

/** Called with the id of the changed chat, or with no argument if any chat may have changed. */
export type RosterListener = (chatId?: string) => void

export type ListedMember = RosterEntry & {
  isFormer?: boolean
  leftAt?: Date | undefined
  leftReason?: RosterExit['reason'] | undefined
  removedBy?: string | undefined
}

/**
 * The rosters of all chats. Its versions are reactive, so a component that reads one re-renders
 * when it changes.
 */
export class MembershipCache {
  readonly #rosters = new Map<string, ChatRoster>()
  /** For each loaded chat, the value of `#generation` when it was read. */
  readonly #loaded = new Map<string, number>()
  #generation = 0
  readonly #loads = new Map<string, Promise<ChatRoster>>()
  readonly #listeners = new Listeners<Parameters<RosterListener>>(
    '[MembershipCache] onChanged callback error:',
  )
  /** Pictures by DID, so that all chats share one copy of each member's image string. */
  readonly #pictures = new Map<string, string>()
  #database: ChatDatabase | undefined

  #changes = 0
  /**
   * The value of `#changes` at the last change to any chat, to all chats at once, and to each
   * single chat.
   */
  readonly #version = shallowRef(0)
  readonly #everyChat = shallowRef(0)
  readonly #chats = new Map<string, ShallowRef<number>>()

  /** Subscribes to the store's participant events. */
  constructor(
    eventStore: EventStore,
    private readonly files: AvatarPictures = avatarPictures(),
  ) {
    eventStore.on('PARTICIPANT_INVITED', ({ aggregateId, payload }) =>
      this.#enter(aggregateId, payload),
    )
    eventStore.on('PARTICIPANT_LEFT', ({ aggregateId, payload }) => {
      const { participantDid, leftAt = new Date() } = payload
      this.#exit(aggregateId, participantDid, { leftAt, reason: 'left' })
    })
    eventStore.on('PARTICIPANT_REMOVED', ({ aggregateId, payload }) => {
      const { participantDid, removedBy, removedAt: leftAt = new Date() } = payload
      this.#exit(aggregateId, participantDid, { leftAt, reason: 'removed', removedBy })
    })
  }

  setDatabase(database: ChatDatabase): void {
    this.#database = database
  }

  get = (chatId: string): ChatRoster | undefined => this.#rosters.get(chatId)
  has = (chatId: string): boolean => this.#rosters.has(chatId)
  keys = (): string[] => [...this.#rosters.keys()]
  isLoaded = (chatId: string): boolean => this.#loaded.has(chatId)

  getOrCreate(chatId: string): ChatRoster {
    const roster = this.#rosters.get(chatId) ?? new ChatRoster()
    this.#rosters.set(chatId, roster)
    return roster
  }

  /** Reloads the chat's seats from the database. Concurrent calls share one read. */
  loadFromDB(chatId: string, database: ChatDatabase): Promise<ChatRoster> {
    const running = this.#loads.get(chatId)
    if (running) return running
    const load = this.#load(chatId, database)
    this.#loads.set(chatId, load)
    return load
  }

  async ensureLoaded(chatId: string, database = this.#database): Promise<ChatRoster> {
    if (this.#loaded.get(chatId) === this.#generation) return this.getOrCreate(chatId)
    if (database) return this.loadFromDB(chatId, database)
    console.warn('[MembershipCache] ensureLoaded called without database reference')
    return this.getOrCreate(chatId)
  }

  /** Marks all rosters as stale, so that the next `ensureLoaded` reads them again. */
  markAllStale(): void {
    this.#generation++
  }

  /** Merges seats into an already loaded roster. Returns whether anything changed. */
  mergeSeats(chatId: string, seats: readonly SeatRow[]): boolean {
    if (!this.#loaded.has(chatId)) return false
    const roster = this.getOrCreate(chatId)
    const before = [roster.getActive(), roster.getFormer()]
    this.#take(chatId, seats)
    const isSame = before[0] === roster.getActive() && before[1] === roster.getFormer()
    if (!isSame) this.touch(chatId)
    return !isSame
  }

  /** Replaces a roster with the members that a local node has listed. */
  showMembers(chatId: string, members: readonly ListedMember[]): void {
    const roster = this.getOrCreate(chatId)
    roster.clear()
    for (const member of members) {
      this.#sharePicture(member.did, member)
      roster.addMember(member)
      const { did, isFormer, leftAt = member.joinedAt, leftReason: reason = 'left' } = member
      if (isFormer) roster.deactivate(did, { leftAt, reason, removedBy: member.removedBy })
    }
    this.#loaded.set(chatId, this.#generation)
    this.touch(chatId)
  }

  /** Loads, in batches, every roster that is not loaded yet. Returns how many were loaded. */
  async warmAll(database: ChatDatabase): Promise<number> {
    const chatIds = (await chatsWithSeats(database)).filter((chatId) => !this.#loaded.has(chatId))
    if (!chatIds.length) return 0
    let seats = 0
    try {
      for (let at = 0, size = 1; at < chatIds.length;) {
        const chats = chatIds.slice(at, at + size)
        const counts = await database.transaction('r', database.chatIntroductions, () =>
          Promise.all(chats.map((chatId) => this.#read(chatId, database))),
        )
        for (const count of counts) seats += count
        at += chats.length
        // The chats so far tell how many seats to expect in the next ones.
        size = Math.min(READ_AT_ONCE.chats, Math.ceil((READ_AT_ONCE.seats * at) / seats))
      }
    } finally {
      this.touch()
    }
    console.log(`[MembershipCache] Warmed ${chatIds.length} chats (${seats} introductions)`)
    return chatIds.length
  }

  /** Finds a member by DID or by avatar id. */
  resolveMember(chatId: string, id: string): RosterMember | undefined {
    const roster = this.#rosters.get(chatId)
    return roster?.get(id) ?? roster?.findByAvatarId(id)
  }

  resolveName = (chatId: string, id: string): string | undefined =>
    this.resolveMember(chatId, id)?.name
  isFormerMember = (chatId: string, id: string): boolean =>
    this.resolveMember(chatId, id)?.isActive === false

  /**
   * Returns a member's picture as base64. A picture file loads in the background and then triggers
   * a re-render.
   */
  resolveImage(chatId: string, id: string): string | undefined {
    const { avatarImage, avatarImageFile } = this.resolveMember(chatId, id) ?? {}
    if (avatarImage || !avatarImageFile) return avatarImage
    this.files.trackAvatarPictures()
    return this.files.avatarPicture(chatId, avatarImageFile)
  }

  delete(chatId: string): boolean {
    const roster = this.#rosters.get(chatId)
    for (const { did } of roster?.getAll() ?? []) this.#pictures.delete(did)
    this.#rosters.delete(chatId)
    this.#loaded.delete(chatId)
    if (roster) this.touch(chatId)
    return Boolean(roster)
  }

  onChanged(listener: RosterListener): () => void {
    return this.#listeners.add(listener)
  }

  /** Signals that a chat changed, or, without an argument, that any chat may have. */
  touch(chatId?: string): void {
    const changes = ++this.#changes
    this.#version.value = changes
    if (chatId === undefined) this.#everyChat.value = changes
    else this.#versionIn(chatId).value = changes
    this.#listeners.emit(chatId)
  }

  version = (): number => this.#version.value
  trackVersion = (): void => void this.version()
  versionOf = (chatId: string): number =>
    Math.max(this.#everyChat.value, this.#versionIn(chatId).value)

  #versionIn(chatId: string): ShallowRef<number> {
    const version = this.#chats.get(chatId) ?? shallowRef(0)
    this.#chats.set(chatId, version)
    return version
  }

  async #load(chatId: string, database: ChatDatabase): Promise<ChatRoster> {
    try {
      await this.#read(chatId, database)
      const roster = this.getOrCreate(chatId)
      console.log(`[MembershipCache] Loaded ${roster.activeCount()} members for chat:`, chatId)
      return roster
    } finally {
      this.#loads.delete(chatId)
      this.touch(chatId)
    }
  }

  /**
   * Merges the seats as soon as they are read, with no await in between, so that a later write is
   * never overwritten.
   */
  async #read(chatId: string, database: ChatDatabase): Promise<number> {
    const generation = this.#generation
    const seats = await database.chatIntroductions.where({ chatId }).toArray()
    this.#take(chatId, seats)
    this.#loaded.set(chatId, generation)
    return seats.length
  }

  #take(chatId: string, seats: readonly SeatRow[]): void {
    const records = seats.map(introductionRecord)
    for (const seat of records) this.#sharePicture(seat.avatarDid, seat)
    this.getOrCreate(chatId).loadFromIntroductions(records)
  }

  #sharePicture(did: string, holder: { avatarImage?: string | undefined }): void {
    const { avatarImage } = holder
    if (!avatarImage) return
    const known = this.#pictures.get(did)
    if (known === avatarImage) holder.avatarImage = known
    else this.#pictures.set(did, avatarImage)
  }

  #enter(chatId: string, member: ParticipantInvited): void {
    const { participantDid: did, participantName: name, participantPublicKey, invitedAt } = member
    const entry = { ...member, did, name, hotPublicKey: participantPublicKey, joinedAt: invitedAt }
    this.#sharePicture(did, entry)
    this.getOrCreate(chatId).addMember(entry)
    this.touch(chatId)
    console.log(
      `[MembershipCache] Added member ${name || did.slice(-8)} to chat ${chatId.slice(-8)}`,
    )
  }

  /** Deactivates a member. An exit never creates a roster that is not cached yet. */
  #exit(chatId: string, did: string, exit: RosterExit): void {
    if (!this.#rosters.get(chatId)?.deactivate(did, exit)) return
    this.touch(chatId)
    const what = exit.reason === 'left' ? 'left' : 'removed from'
    console.log(`[MembershipCache] Member ...${did.slice(-8)} ${what} chat ...${chatId.slice(-8)}`)
  }
}
