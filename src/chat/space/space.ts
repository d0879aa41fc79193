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
import { readAllFiles } from '@/files/space/read-all-files'
import { recountFiles } from '@/files/space/recount-files'
import type { ChatSpaceUsage } from '@/files/space/types'
import type { ChunkTotal } from '@/storage/chunk-store'
import type { ChatRow } from '@/storage/schema'
import {
  CHAT_CLASS_DIRECT,
  CHAT_CLASS_GROUP,
  CHAT_CLASS_UNKNOWN,
  type ChatClass,
  type ChatPolicy,
  type ChunkInChats,
  chunkSpaceClass,
  classOfMembership,
  pickEvictionCandidates,
  type ChatPolicyLookup,
} from '@/files/space/eviction'
import { isPublicChannel } from '../membership/is-public-channel'

export interface ChatSpaceDeps {
  db: Pick<ChatDatabase, 'name' | 'fileMetadata' | 'chats' | 'fileChunks' | 'dropUnverifiedEvents'>
  /** Returns a chat's member count, or 0 if it is unknown. */
  membersOf: (chatId: string) => number
  /** Makes the member counts of all chats known. */
  loadMembers?: () => Promise<unknown>
  /** Returns the user's storage limit in bytes, if they set one. */
  budget?: () => number | null | undefined | Promise<number | null | undefined>
  /** Returns true for chunks that must never be evicted. */
  pinned?: (hash: string) => boolean
  /** Asks the other devices, and returns those of the files that need not be kept here. */
  heldElsewhere: (fileIds: readonly string[]) => Promise<ReadonlySet<string>>
  now?: () => number
}

export interface SpaceFacts {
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
  /** Whether another member of the chat can be counted on to have the file. */
  isElsewhere: boolean
}

export interface SpaceReport {
  chunks: ChunkTotal
  byClass: Record<ChatClass, ChunkTotal>
  quota: StorageEstimateBytes | undefined
  persistent: boolean
  budget: number | undefined
}

/** How long to make no room after too little was found, so that a download does not ask all the time. */
const NO_ROOM_MS = 60_000

/** Reports and frees the storage used by file chunks. */
export class ChatSpace {
  readonly #makingRoom = new ConcurrencyLimiter(1)
  /** The least storage that anything other than chunks was seen to take when room was needed. */
  #otherBytes = Infinity
  #reading: Promise<SpaceFacts> | undefined
  #noRoomUntil = 0

  constructor(private readonly deps: ChatSpaceDeps) {}

  askToPersist = (): Promise<boolean> => requestPersistentStorage()

  /**
   * Evicts chunks to free `bytes`. `upTo` is the last chat class that may be evicted. By default, a file
   * is only evicted if another device confirms now that it holds it.
   */
  reclaim(
    bytes: number,
    { upTo }: { upTo?: ChatClass } = {},
  ): Promise<{ bytes: number; chunks: string[]; short: number }> {
    return whileFreeing(this.deps.db, async () => {
      const held = (upTo ?? CHAT_CLASS_GROUP) === CHAT_CLASS_GROUP && (await this.#heldElsewhere())
      // Read after the answers, because a file may have been forwarded meanwhile.
      const { rows, policy, owners } = await this.facts()
      const isHeld = ({ hash }: ChunkInChats) =>
        !held || owners.get(hash)?.every(({ file }) => held.has(file))
      const { picked, freed, short } = this.#pick(bytes, rows.filter(isHeld), policy, upTo)
      const chunks = picked.map(({ hash }) => hash)
      await this.#evict(chunks)
      if (short > 0)
        console.warn(
          `[ChatSpace] Не освободили ${short} байт: остальное дороже, чем вытеснять молча`,
        )
      return { bytes: freed, chunks, short }
    })
  }

  /** Returns those of the files that may be evicted of which another device has a copy. */
  async #heldElsewhere(): Promise<ReadonlySet<string>> {
    const { rows, policy, owners } = await this.facts()
    const { picked } = this.#pick(Infinity, rows, policy)
    const files = picked.flatMap(({ hash }) => owners.get(hash)?.map(({ file }) => file) ?? [])
    return this.deps.heldElsewhere([...new Set(files)])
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
    const { rows, policy } = await this.facts()
    const dropped = rows.filter(
      (row) =>
        onlyHereChatOf(row, policy) === chat &&
        row.chats.length === 1 &&
        !this.deps.pinned?.(row.hash),
    )
    await this.#evict(dropped.map(({ hash }) => hash))
    return dropped.reduce((bytes, { size }) => bytes + size, 0)
  }

  async #evict(chunks: string[]): Promise<void> {
    if (!chunks.length) return
    await this.deps.db.fileChunks.delete(chunks)
    // A read that began before the deletion must not serve later callers.
    this.#reading = undefined
    await recountFiles(this.deps.db, new Set(chunks))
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
      for (const total of [chunks, byClass[chunkSpaceClass(row, policy)]]) {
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
    return sharesOf(facts, (row) => onlyHereChatOf(row, facts.policy))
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
    const [files, chunks, chats] = await Promise.all([
      readAllFiles(db),
      db.fileChunks.facts?.() ?? [],
      db.chats.toArray(),
      this.deps.loadMembers?.(),
    ])
    const publicChats = new Set(chats.filter(isPublicChannel).map(({ id }) => id))
    const owners: SpaceFacts['owners'] = new Map()
    await visitInSteps(files, (row) => {
      const { id: file, chatId: chat, chunks: hashes, isDeleted } = row
      if (!chat || isDeleted) return
      const isOwn = isAnnouncedHere(row)
      // Readers come and go, so a public channel's author keeps its files.
      const isElsewhere = (!isOwn || Boolean(row.isHeldElsewhere)) && !publicChats.has(chat)
      const owner = { file, chat, isOwn, isElsewhere }
      for (const hash of hashes) {
        const known = owners.get(hash)
        if (known) known.push(owner)
        else owners.set(hash, [owner])
      }
    })
    const policies = new Map(chats.map((chat) => [chat.id, this.#policyOf(chat)]))
    const rows: ChunkInChats[] = []
    await visitInSteps(chunks, (chunk) => {
      const users = owners.get(chunk.hash) ?? []
      // The others never fetch a file that they already have from an earlier message of the chat.
      const isElsewhereIn = (chat: string) =>
        users.some((user) => user.chat === chat && user.isElsewhere)
      const isUnfetched = users.some(({ isOwn, chat }) => isOwn && !isElsewhereIn(chat))
      rows.push({ ...chunk, chats: [...new Set(users.map(({ chat }) => chat))], isUnfetched })
    })
    return { rows, policy: (chat) => policies.get(chat), owners }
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

/** Returns the first chat that uses a chunk, unless other members can supply the chunk again. */
const onlyHereChatOf = (row: ChunkInChats, policy: ChatPolicyLookup): string | undefined =>
  chunkSpaceClass(row, policy) === CHAT_CLASS_GROUP ? undefined : row.chats[0]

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
