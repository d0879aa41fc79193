import { VAULT_FILE } from '@/account/snapshot/vault-snapshot'
import { groupBy } from '@/base/group-by'
import { ConcurrencyLimiter } from '@/base/limiter'
import { visitInSteps } from '@/base/steps'
import {
  requestPersistentStorage,
  storageEstimate,
  type StorageEstimateBytes,
  storagePersisted,
} from '@/platform/native/storage'
import type { ChatDatabase } from '@/storage/database'
import { isAnnouncedHere } from '@/files/service/file-rows'
import { whileFreeing } from '@/files/service/other-holders'
import { MediaStorageUsage } from '@/files/space/media-storage-usage'
import { readAllFiles } from '@/files/space/read-all-files'
import { recountFiles } from '@/files/space/recount-files'
import type { ChatSpaceUsage, ReclaimOptions } from '@/files/space/types'
import type { ChunkTotal } from '@/storage/chunk-store'
import type { ChatRow, FileMetadataRow } from '@/storage/schema'
import {
  CHAT_CLASS_DIRECT,
  CHAT_CLASS_GROUP,
  CHAT_CLASS_UNKNOWN,
  type ChatClass,
  type ChatPolicy,
  type ChunkInChats,
  chunkSpaceClass,
  classOfMembership,
  type Eviction,
  pickEvictionCandidates,
  type ChatPolicyLookup,
} from '@/files/space/eviction'
import { chatIsLeft } from '@/storage/log/events'
import { isPublicChannel } from '@/storage/is-public-channel'

export interface ChatSpaceDeps {
  db: Pick<ChatDatabase, 'name' | 'fileMetadata' | 'chats' | 'fileChunks' | 'dropUnverifiedEvents'>
  /** Returns a chat's member count, or 0 if it is unknown. */
  membersOf: (chatId: string) => number
  /** Makes the member counts of all chats known. */
  loadMembers?: () => Promise<unknown>
  /** Whether the user has left the chat or was removed, so that its members send them none of its files. */
  hasLostAccess?: (chat: ChatRow) => Promise<boolean>
  /** Returns true if everybody else has left the chat, so that no other device can send its files again. */
  isDeserted?: (chatId: string) => boolean
  /** Returns the user's storage limit in bytes, if they set one. */
  budget?: () => number | null | undefined | Promise<number | null | undefined>
  /** Returns true for chunks that must never be evicted. */
  pinned?: (hash: string) => boolean
  /** Asks the other devices, and returns those of the files that need not be kept here. */
  heldElsewhere: (fileIds: readonly string[]) => Promise<ReadonlySet<string>>
  now?: () => number
}

export interface SpaceFacts {
  readAt: Date
  rows: ChunkInChats[]
  policy: ChatPolicyLookup
  /** The files that use a chunk, by its hash. */
  owners: Map<string, ChunkOwner[]>
}

interface ChunkOwner {
  file: string
  chat: string
  /** Whether this device sent the file. */
  isOwn: boolean
  /** Whether another device has announced or fetched the file, and can be counted on to keep it. */
  isElsewhere: boolean
  /** Whether other devices were asked about the file, and none had it. */
  isDenied: boolean
  /** Whether the user is no longer in the chat. Its members do not tell what they hold any more, nor send it. */
  isLeft: boolean
}

export interface SpaceReport {
  chunks: ChunkTotal
  byClass: Record<ChatClass, ChunkTotal>
  quota: StorageEstimateBytes | undefined
  persistent: boolean
  budget: number | undefined
}

/** After too little could be freed, further attempts are skipped for this long. */
const NO_ROOM_MS = 60_000

/** Each question may take seconds, so every further one covers this many times as much. */
const PORTION_GROWTH = 4

/** Reports and frees the storage used by file chunks. */
export class ChatSpace {
  readonly media: MediaStorageUsage
  readonly #makingRoom = new ConcurrencyLimiter(1)
  /** The least storage that anything other than chunks was seen to take when room was needed. */
  #otherBytes = Infinity
  #reading: Promise<SpaceFacts> | undefined
  #noRoomUntil = 0

  constructor(private readonly deps: ChatSpaceDeps) {
    this.media = new MediaStorageUsage(deps.db)
  }

  askToPersist = (): Promise<boolean> => requestPersistentStorage()

  /**
   * Evicts chunks to free `bytes`. `upTo` is the last chat class that may be evicted. Unless that is
   * `CHAT_CLASS_UNKNOWN`, a file is only evicted if another device confirms now that it holds it.
   */
  reclaim(
    bytes: number,
    { upTo = CHAT_CLASS_GROUP }: { upTo?: ChatClass } = {},
  ): Promise<{ bytes: number; chunks: string[]; short: number }> {
    return whileFreeing(this.deps.db, async () => {
      const facts = await this.facts()
      const picked =
        upTo === CHAT_CLASS_UNKNOWN
          ? this.#pick(bytes, facts.rows, facts.policy, upTo).picked
          : await this.#pickHeldElsewhere(bytes, facts, upTo)
      const needed = await this.#neededSince(facts)
      // A download may have pinned some while the others were asked.
      const evicted = picked.filter(({ hash }) => !needed.has(hash) && !this.deps.pinned?.(hash))
      await this.#evict(evicted, facts)
      const freed = sizeOf(evicted)
      const short = Math.max(0, bytes - freed)
      if (short > 0)
        console.warn(
          `[ChatSpace] Не освободили ${short} байт: остальное дороже, чем вытеснять молча`,
        )
      return { bytes: freed, chunks: evicted.map(({ hash }) => hash), short }
    })
  }

  /**
   * Frees space for the user: what `report` counts as a group's, which includes files of direct chats that
   * another device has, and if they allow it, also what exists only here.
   */
  freeUp = (bytes: number, { includeOnlyHere }: ReclaimOptions = {}) =>
    this.reclaim(bytes, { upTo: includeOnlyHere ? CHAT_CLASS_UNKNOWN : CHAT_CLASS_DIRECT })

  /**
   * Picks chunks of which another device has a copy. Asks about the files that are evicted first, and
   * about more of them only if too few are held elsewhere.
   */
  async #pickHeldElsewhere(
    bytes: number,
    { rows, policy, owners }: SpaceFacts,
    upTo: ChatClass,
  ): Promise<Eviction['picked']> {
    const spare: Eviction['picked'] = []
    let missing = bytes
    let unasked = rows.filter((row) => shownClassOf(row, policy) === CHAT_CLASS_GROUP)
    for (let portion = bytes; missing > 0; portion *= PORTION_GROWTH) {
      const { picked } = this.#pick(portion, unasked, policy, upTo)
      if (!picked.length) break
      const usersOf = ({ hash }: { hash: string }) =>
        (owners.get(hash) ?? []).filter(({ isLeft }) => !isLeft)
      const files = new Set(picked.flatMap(usersOf).map(({ file }) => file))
      const held = await this.#askAbout([...files])
      for (const chunk of picked) {
        const users = usersOf(chunk)
        if (missing <= 0 || !users.length || !users.every(({ file }) => held.has(file))) continue
        spare.push(chunk)
        missing -= chunk.size
      }
      const asked = new Set(picked.map(({ hash }) => hash))
      unasked = unasked.filter(({ hash }) => !asked.has(hash))
    }
    return spare
  }

  /** Returns the chunks of files that were added after the facts were read, such as forwarded ones. */
  async #neededSince({ readAt, owners }: SpaceFacts): Promise<ReadonlySet<string>> {
    const { fileMetadata } = this.deps.db
    const recent = await fileMetadata.where('createdAt').aboveOrEqual(readAt).toArray()
    const isNew = (id: string, hash: string) => !owners.get(hash)?.some(({ file }) => file === id)
    const needed = recent.filter(({ isDeleted }) => !isDeleted)
    return new Set(needed.flatMap(({ id, chunks }) => chunks.filter((hash) => isNew(id, hash))))
  }

  #pick(needBytes: number, rows: ChunkInChats[], policy: ChatPolicyLookup, upTo?: ChatClass) {
    const { pinned, now } = this.deps
    return pickEvictionCandidates({ needBytes, rows, policy, pinned, now: now?.(), upTo })
  }

  /**
   * Deletes the chunks that `onlyHereByChat` counts for a chat, except those that are pinned or that
   * another chat uses too. Returns the bytes freed.
   */
  async dropOnlyHere(chat: string): Promise<number> {
    const facts = await this.facts()
    const { rows, policy } = facts
    const dropped = rows.filter(
      (row) =>
        onlyHereChatOf(row, policy) === chat && isInOneChat(row) && !this.deps.pinned?.(row.hash),
    )
    await this.#evict(dropped, facts)
    return sizeOf(dropped)
  }

  async #evict(
    chunks: readonly { hash: string }[],
    { owners }: Pick<SpaceFacts, 'owners'>,
  ): Promise<void> {
    if (!chunks.length) return
    const hashes = chunks.map(({ hash }) => hash)
    await this.deps.db.fileChunks.delete(hashes)
    // A read that began before the deletion must not serve later callers.
    this.#reading = undefined
    await recountFiles(this.deps.db, new Set(hashes), filesWith(chunks, owners))
  }

  /** Evicts group chunks if `bytes` more would bring usage to the fraction `high` of the quota. */
  makeRoom(bytes: number, high = 0.9): Promise<void> {
    // One call at a time, so that two downloads do not both evict for the same shortage.
    return this.#makingRoom.run(async () => {
      if (Date.now() < this.#noRoomUntil) return
      const limits = await this.limits()
      if (!limits || limits.quota <= 0) return
      const ceiling = limits.quota * high
      if (limits.usage + bytes < ceiling) return
      const after = (await this.#correctedUsage(limits.usage)) + bytes
      if (after < ceiling) return
      // They may be made up, and the others can send them again.
      await this.deps.db.dropUnverifiedEvents()
      const { short } = await this.reclaim(Math.max(bytes, after - ceiling * 0.8))
      if (short > 0) this.#noRoomUntil = Date.now() + NO_ROOM_MS
    })
  }

  /** Returns the bytes in use and the quota, capped by the user's budget. */
  async limits(): Promise<StorageEstimateBytes | undefined> {
    const [room, budget] = await Promise.all([this.#room(), this.#budget()])
    return room && { usage: room.usage, quota: Math.min(room.quota, budget ?? Infinity) }
  }

  async report(): Promise<SpaceReport> {
    const [{ rows, policy }, quota, persistent, budget] = await Promise.all([
      this.facts(),
      this.limits(),
      storagePersisted(),
      this.#budget(),
    ])
    const byClass = {
      [CHAT_CLASS_UNKNOWN]: { bytes: 0, count: 0 },
      [CHAT_CLASS_GROUP]: { bytes: 0, count: 0 },
      [CHAT_CLASS_DIRECT]: { bytes: 0, count: 0 },
    }
    const chunks = { bytes: 0, count: 0 }
    await visitInSteps(rows, (row) => {
      const shown = shownClassOf(row, policy)
      for (const total of [chunks, ...(shown === undefined ? [] : [byClass[shown]])]) {
        total.bytes += row.size
        total.count++
      }
    })
    return { chunks, byClass, quota, persistent, budget }
  }

  /** Returns the storage used by each chat whose retention is "forever". */
  async heldForever(): Promise<ChatSpaceUsage[]> {
    const facts = await this.facts()
    return sharesOf(facts, ({ chats }) =>
      chats.find((chat) => facts.policy(chat)?.retention?.forever),
    )
  }

  /** Returns, by chat, the storage used by chunks that may have no copy elsewhere. */
  async onlyHereByChat(): Promise<ChatSpaceUsage[]> {
    const facts = await this.facts()
    const { rows, policy } = facts
    const shares = await sharesOf(facts, (row) => onlyHereChatOf(row, policy))
    const removable = new Set(rows.filter(isInOneChat).map((row) => onlyHereChatOf(row, policy)))
    return shares.map((share) => (removable.has(share.chat) ? share : { ...share, isShared: true }))
  }

  /**
   * Asks the other devices about the files that this one has sent and nobody is known to have fetched.
   * Members who have a forwarded file from elsewhere never fetch it from this device, which therefore
   * knows of no other copy once the original is deleted. Nor does it know whether the file can be freed
   * while only the members of its first chat are known to have it.
   */
  async findCopies(onFound: () => void): Promise<void> {
    const { rows, owners } = await this.facts()
    const lastCopies = rows.filter((row) => !row.isLeft && row.isLastCopy)
    const recoverable = lastCopies.filter((row) => row.isElsewhere)
    const promised = new Set(filesWith(recoverable, owners))
    const files = await this.deps.db.fileMetadata.bulkGet(filesWith(lastCopies, owners))
    const unfetched = files.flatMap((file) =>
      file && isAnnouncedHere(file) && !file.isHeldElsewhere ? file : [],
    )
    // Chat by chat, because a chat in which somebody is missing takes seconds.
    const asking = [...groupBy(unfetched, ({ chatId }) => chatId).values()].map(async (inChat) => {
      const held = await this.#askAbout(inChat.map(({ id }) => id))
      if (held.size || inChat.some(({ id }) => promised.has(id))) onFound()
    })
    await Promise.all(asking)
  }

  /** Returns those of the files that other devices have now, and records it for those sent from here. */
  async #askAbout(files: readonly string[]): Promise<ReadonlySet<string>> {
    const held = await this.deps.heldElsewhere(files)
    await this.deps.db.fileMetadata
      .where(':id')
      .anyOf(files)
      // A device that has fetched a file keeps its copy, even if it is offline now and so does not answer.
      .filter((row) => isAnnouncedHere(row) && !row.isHeldElsewhere)
      .filter((row) => row.isHeldElsewhere !== held.has(row.id))
      .modify((row) => void (row.isHeldElsewhere = held.has(row.id)))
    // A read that began before this change must not serve later callers.
    this.#reading = undefined
    return held
  }

  /**
   * Returns how many bytes no other device confirms to have now, of one chat or of all. Others may have freed
   * space since they told of their copies.
   */
  async unconfirmedBytes(chat?: string): Promise<number> {
    const { rows, owners } = await this.facts()
    const asked = chat ? rows.filter((row) => isInOneChat(row) && row.chats.includes(chat)) : rows
    const filesOf = ({ hash }: { hash: string }) =>
      (owners.get(hash) ?? []).flatMap(({ file, isLeft }) => (isLeft ? [] : file))
    const held = await this.deps.heldElsewhere([...new Set(asked.flatMap(filesOf))])
    return sizeOf(asked.filter((chunk) => !filesOf(chunk).some((file) => held.has(file))))
  }

  /**
   * Reads all files, chunks and chats. This is expensive, so call it only to free or display space.
   * Concurrent calls share one read.
   */
  facts(): Promise<SpaceFacts> {
    if (this.#reading) return this.#reading
    const reading = this.#readFacts().finally(() => {
      if (this.#reading === reading) this.#reading = undefined
    })
    return (this.#reading = reading)
  }

  async #readFacts(): Promise<SpaceFacts> {
    const { db } = this.deps
    const readAt = new Date()
    const [files, chunks, chats] = await Promise.all([
      readAllFiles(db),
      db.fileChunks.facts?.() ?? [],
      db.chats.toArray(),
      this.deps.loadMembers?.(),
    ])
    const publicChats = new Set(chats.filter(isPublicChannel).map(({ id }) => id))
    const isLost = await Promise.all(chats.map(async (chat) => this.deps.hasLostAccess?.(chat)))
    const lostChats = new Set(chats.filter((_, at) => isLost[at]).map(({ id }) => id))
    const leftChats = new Set([...lostChats, ...chats.filter(chatIsLeft).map(({ id }) => id)])
    const desertedChats = new Set(
      chats.map(({ id }) => id).filter((id) => this.deps.isDeserted?.(id)),
    )
    const latestSnapshot = latestReceivedSnapshot(files)
    const isDirect = (chat: string) =>
      classOfMembership(this.deps.membersOf(chat)) === CHAT_CLASS_DIRECT
    const owners: SpaceFacts['owners'] = new Map()
    await visitInSteps(files, (row) => {
      const { id: file, chatId: chat, chunks: hashes, isDeleted, eventId, isHeldElsewhere } = row
      if (!chat || isDeleted) return
      // Readers come and go, so a public channel's author keeps its files. A device that has sent a newer
      // snapshot of the account deletes the older ones, which the account's other devices keep.
      const isSuperseded = row.name === VAULT_FILE && eventId && row !== latestSnapshot
      const isKept =
        ![publicChats, desertedChats, lostChats].some((set) => set.has(chat)) && !isSuperseded
      const isElsewhere = Boolean(eventId || isHeldElsewhere) && isKept
      const isLeft = leftChats.has(chat)
      const isDenied = isHeldElsewhere === false
      const owner = { file, chat, isOwn: isAnnouncedHere(row), isElsewhere, isDenied, isLeft }
      for (const hash of hashes) {
        const known = owners.get(hash)
        if (known) known.push(owner)
        else owners.set(hash, [owner])
      }
    })
    const policies = new Map(chats.map((chat) => [chat.id, this.#policyOf(chat)]))
    const rows: ChunkInChats[] = []
    await visitInSteps(chunks, (chunk) => {
      const everywhere = owners.get(chunk.hash) ?? []
      const current = everywhere.filter(({ isLeft }) => !isLeft)
      const isLeft = everywhere.length > 0 && !current.length
      const users = isLeft ? everywhere : current
      // The others never fetch a file that they already have from an earlier message of the chat.
      const isElsewhereIn = (chat: string) =>
        users.some((user) => user.chat === chat && user.isElsewhere)
      const unfetched = users.filter(({ isOwn, chat }) => isOwn && !isElsewhereIn(chat))
      const isLastCopy = unfetched.length > 0 || users.some(({ chat }) => lostChats.has(chat))
      // In a chat where nobody else has a forwarded file, nobody could send it back. The other member of a
      // direct chat has not fetched it. In a group, somebody may have it from elsewhere, until all deny that.
      const alone = [
        ...users.filter(({ chat }) => desertedChats.has(chat)),
        ...unfetched.filter(({ chat, isDenied }) => isDenied || isDirect(chat)),
      ]
      // These chats come first, because reports name the first one. Those that the user has left come last: a
      // file stays while one of them keeps it for ever.
      const chats = [...new Set([...alone, ...users, ...everywhere].map(({ chat }) => chat))]
      const isElsewhere = !alone.length && users.some((user) => user.isElsewhere)
      rows.push({ ...chunk, chats, isLastCopy, isElsewhere, isLeft })
    })
    return { readAt, rows, policy: (chat) => policies.get(chat), owners }
  }

  #policyOf(chat: ChatRow): ChatPolicy {
    const { id, retention } = chat
    // A public channel's readers have no seats, so they cannot be counted.
    const chatClass = isPublicChannel(chat)
      ? CHAT_CLASS_GROUP
      : classOfMembership(this.deps.membersOf(id))
    return { class: chatClass, ...(retention && { retention }) }
  }

  /**
   * The browser's estimate keeps counting deleted chunks for a while. Trusting it would evict again
   * for a shortage that is already over, so the chunks are counted by their store instead.
   */
  async #correctedUsage(estimate: number): Promise<number> {
    const { bytes } = await this.deps.db.fileChunks.usage()
    this.#otherBytes = Math.min(this.#otherBytes, Math.max(0, estimate - bytes))
    return this.#otherBytes + bytes
  }

  async #budget(): Promise<number | undefined> {
    return (await this.deps.budget?.()) ?? undefined
  }

  async #room(): Promise<StorageEstimateBytes | undefined> {
    const { fileChunks } = this.deps.db
    if (!fileChunks.space) return storageEstimate()
    const [{ free }, { bytes: usage }] = await Promise.all([fileChunks.space(), fileChunks.usage()])
    return { usage, quota: usage + free }
  }
}

/** Returns the newest snapshot of the account that another of its devices has sent. */
function latestReceivedSnapshot(files: readonly FileMetadataRow[]): FileMetadataRow | undefined {
  const sentAt = ({ announcedAtMs, createdAt }: FileMetadataRow) => announcedAtMs ?? +createdAt
  return files
    .filter(({ name, eventId, isDeleted }) => name === VAULT_FILE && eventId && !isDeleted)
    .sort((a, b) => sentAt(b) - sentAt(a))[0]
}

/** Returns the ids of the files that use any of the chunks. */
const filesWith = (chunks: readonly { hash: string }[], owners: SpaceFacts['owners']): string[] => [
  ...new Set(chunks.flatMap(({ hash }) => owners.get(hash)?.map(({ file }) => file) ?? [])),
]

const sizeOf = (chunks: readonly { size: number }[]): number =>
  chunks.reduce((bytes, { size }) => bytes + size, 0)

/**
 * Returns the class under which a chunk is reported. One that another device has can come back like a
 * group's, although making room keeps it: there may be only one such device, or the file was forwarded
 * to a group that only this device can supply. Returns undefined for what is neither only here nor comes back
 * by itself, because the user has left a public channel or removed a sticker pack.
 */
function shownClassOf(row: ChunkInChats, policy: ChatPolicyLookup): ChatClass | undefined {
  const known = chunkSpaceClass(row, policy)
  if (row.isLeft && (row.isElsewhere || known === CHAT_CLASS_GROUP)) return undefined
  return known === CHAT_CLASS_DIRECT && row.isElsewhere ? CHAT_CLASS_GROUP : known
}

/** Returns the first chat that uses a chunk, unless another device has the chunk. */
const onlyHereChatOf = (row: ChunkInChats, policy: ChatPolicyLookup): string | undefined =>
  [CHAT_CLASS_GROUP, undefined].includes(shownClassOf(row, policy)) ? undefined : row.chats[0]

const isInOneChat = ({ chats }: ChunkInChats): boolean => chats.length === 1

/** Sums chunk sizes by chat, largest first. Each chunk counts towards at most one chat. */
async function sharesOf(
  { rows, owners }: SpaceFacts,
  chatOf: (row: ChunkInChats) => string | undefined,
): Promise<ChatSpaceUsage[]> {
  const shares = new Map<string, { bytes: number; files: Set<string> }>()
  await visitInSteps(rows, (row) => {
    const chat = chatOf(row)
    if (!chat) return
    const share = shares.get(chat) ?? { bytes: 0, files: new Set() }
    shares.set(chat, share)
    share.bytes += row.size
    for (const owner of owners.get(row.hash) ?? [])
      if (owner.chat === chat) share.files.add(owner.file)
  })
  return Array.from(shares, ([chat, { bytes, files }]) => ({
    chat,
    bytes,
    count: files.size,
  })).sort((a, b) => b.bytes - a.bytes)
}
