import { type ShallowRef, shallowRef } from 'vue'
import type { ChatDatabase } from '@/storage/database'
import type { SeatRow } from '@/storage/schema'
import type { EventStore, ParticipantInvited } from '../events'
import { type AvatarPictures, avatarPictures } from './pictures'
import { ChatRoster, type RosterExit, type RosterMember } from './roster'
import { introductionRecord } from '../membership/storage'

/** Chats. The page stays free between them, and the store is never idle. */
const READ_AT_ONCE = 10

/** Hears the chat that changed, or nothing when any may have changed. */
export type RosterListener = (chatId?: string) => void

/** The rosters of all chats. Drawing code that asks for a version draws again when it moves. */
export class MembershipCache {
  readonly #rosters = new Map<string, ChatRoster>()
  /** How often the rosters had been doubted when each was read. */
  readonly #loaded = new Map<string, number>()
  #doubts = 0
  readonly #loads = new Map<string, Promise<ChatRoster>>()
  readonly #listeners = new Set<RosterListener>()
  /** A person's picture is one text, in however many chats they are. By DID. */
  readonly #pictures = new Map<string, string>()
  #database: ChatDatabase | undefined

  #changes = 0
  /** How many changes there were when any, every or one certain chat last changed. */
  readonly #version = shallowRef(0)
  readonly #everyChat = shallowRef(0)
  readonly #chats = new Map<string, ShallowRef<number>>()

  /** Follows the participant events of the store. */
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

  /** Reads the chat's seats anew. All who ask meanwhile wait for the same reading. */
  loadFromDB(chatId: string, database: ChatDatabase): Promise<ChatRoster> {
    const running = this.#loads.get(chatId)
    if (running) return running
    const load = this.#load(chatId, database)
    this.#loads.set(chatId, load)
    return load
  }

  async ensureLoaded(chatId: string, database = this.#database): Promise<ChatRoster> {
    if (this.#loaded.get(chatId) === this.#doubts) return this.getOrCreate(chatId)
    if (database) return this.loadFromDB(chatId, database)
    console.warn('[MembershipCache] ensureLoaded called without database reference')
    return this.getOrCreate(chatId)
  }

  /** Any seat may have changed elsewhere: the next who needs a roster reads it anew. */
  doubt(): void {
    this.#doubts++
  }

  /** Takes in seats of a loaded chat, and says whether they tell anything new. */
  takeSeats(chatId: string, seats: readonly SeatRow[]): boolean {
    if (!this.#loaded.has(chatId)) return false
    const roster = this.getOrCreate(chatId)
    const before = [roster.getActive(), roster.getFormer()]
    this.#take(chatId, seats)
    const isSame = before[0] === roster.getActive() && before[1] === roster.getFormer()
    if (!isSame) this.touch(chatId)
    return !isSame
  }

  /** Loads every chat that is not loaded yet, a few at a time, and says how many. */
  async warmAll(database: ChatDatabase): Promise<number> {
    // The index holds nothing but texts.
    const all = (await database.chatIntroductions.orderBy('chatId').uniqueKeys()) as string[]
    const chatIds = all.filter((chatId) => !this.#loaded.has(chatId))
    if (!chatIds.length) return 0
    let seats = 0
    try {
      for (let at = 0; at < chatIds.length; at += READ_AT_ONCE) {
        const chats = chatIds.slice(at, at + READ_AT_ONCE)
        const counts = await Promise.all(chats.map((chatId) => this.#read(chatId, database)))
        for (const count of counts) seats += count
      }
    } finally {
      this.touch()
    }
    console.log(`[MembershipCache] Warmed ${chatIds.length} chats (${seats} introductions)`)
    return chatIds.length
  }

  /** By DID, or by the avatar id under which somebody wrote. */
  resolveMember(chatId: string, id: string): RosterMember | undefined {
    const roster = this.#rosters.get(chatId)
    return roster?.get(id) ?? roster?.findByAvatarId(id)
  }

  resolveName = (chatId: string, id: string): string | undefined =>
    this.resolveMember(chatId, id)?.name
  isFormerMember = (chatId: string, id: string): boolean =>
    this.resolveMember(chatId, id)?.isActive === false

  /** As base64. A picture file comes later, and then the drawing code is told. */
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
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Says that a chat changed, or that any may have. */
  touch(chatId?: string): void {
    const changes = ++this.#changes
    this.#version.value = changes
    if (chatId === undefined) this.#everyChat.value = changes
    else this.#versionIn(chatId).value = changes
    for (const listener of this.#listeners) {
      try {
        listener(chatId)
      } catch (error) {
        console.error('[MembershipCache] onChanged callback error:', error)
      }
    }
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

  /** Takes the seats over in the same turn in which they arrive, so no later write is undone. */
  async #read(chatId: string, database: ChatDatabase): Promise<number> {
    const doubts = this.#doubts
    const seats = await database.chatIntroductions.where({ chatId }).toArray()
    this.#take(chatId, seats)
    this.#loaded.set(chatId, doubts)
    return seats.length
  }

  #take(chatId: string, seats: readonly SeatRow[]): void {
    const records = seats.map(introductionRecord)
    for (const seat of records) this.#sharePicture(seat.avatarDid, seat)
    this.getOrCreate(chatId).loadFromIntroductions(records)
  }

  #sharePicture(did: string, holder: { avatarImage?: string }): void {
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

  /** A roster that was never loaded is not begun by somebody's leaving. */
  #exit(chatId: string, did: string, exit: RosterExit): void {
    if (!this.#rosters.get(chatId)?.deactivate(did, exit)) return
    this.touch(chatId)
    const what = exit.reason === 'left' ? 'left' : 'removed from'
    console.log(`[MembershipCache] Member ...${did.slice(-8)} ${what} chat ...${chatId.slice(-8)}`)
  }
}
