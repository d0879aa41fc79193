import { Dexie } from 'dexie'
import { sleep } from '@/base/sleep'
import type { MessageView } from '@/protocol/types'
import { db, type ChatDatabase } from '@/storage/database'
import {
  dropFeedChanges,
  pendingFeedChanges,
  subscribeFeedChanges,
  takeFeedChanges,
} from '@/storage/db/search-feed'
import { fileSearchTerms, messageSearchTerms, searchEntryOf } from '@/storage/db/row-rules'
import type { MessageSearchRow } from '@/storage/schema'

/**
 * Increase this when the way search rows or message terms are computed changes; all chats are then
 * reindexed.
 */
const INDEX_VERSION = 2
const FILES_TERMS_VERSION = 1
const SEARCH_FLUSH_DELAY_MS = 30
const SEARCH_BATCH_ROWS = 200
const SWEEP_BATCH_IDS = 500
/** The number of chats that a sweep compares in one transaction, for which all other reads wait. */
const SWEEP_BATCH_CHATS = 5

export interface SweepStatistics {
  indexed: number
  removed: number
  /** Number of messages whose terms were out of date. */
  rebuilt: number
}

type FeedChange = ReturnType<typeof takeFeedChanges>[number]

/**
 * Maintains one search row per timeline message. It follows this page's writes as they happen, and
 * sweeps for any made while it was detached.
 */
export class MessageSearchIndex {
  private timer: ReturnType<typeof setTimeout> | null = null
  private flushing = Promise.resolve()
  private unsubscribe: (() => void) | null = null

  constructor(private readonly db: ChatDatabase) {}

  get pendingCount(): number {
    return pendingFeedChanges(this.db.name)
  }

  /**
   * Clears an index built by a different version, so that the next sweep rebuilds it. Returns
   * whether it did.
   */
  ensureVersion(): Promise<boolean> {
    const { messageSearch, searchMeta } = this.db
    return this.db.transaction('rw', messageSearch, searchMeta, async () => {
      if (await this.isMarked('indexer', INDEX_VERSION)) return false
      await messageSearch.clear()
      await searchMeta.where('key').startsWith('chat:').delete()
      await searchMeta.put({ key: 'indexer', version: INDEX_VERSION })
      return true
    })
  }

  /** Whether a sweep has gone through all chats since the index was cleared. */
  async isComplete(): Promise<boolean> {
    return (await this.db.searchMeta.get('indexer'))?.sweptAt !== undefined
  }

  attach(): void {
    if (this.unsubscribe) return
    this.unsubscribe = subscribeFeedChanges(this.db.name, () => this.schedule())
    if (this.pendingCount) this.schedule()
  }

  detach(): void {
    if (!this.unsubscribe) return
    this.unsubscribe()
    this.unsubscribe = null
    if (this.timer !== null) clearTimeout(this.timer)
    this.timer = null
    dropFeedChanges(this.db.name)
  }

  schedule(): void {
    this.timer ??= setTimeout(() => {
      this.timer = null
      void this.flush()
    }, SEARCH_FLUSH_DELAY_MS)
  }

  /** Indexes the pending changes from the feed. Concurrent flushes run in sequence. */
  flush(): Promise<void> {
    this.flushing = this.flushing
      .then(() => (this.unsubscribe ? this.indexChanges(takeFeedChanges(this.db.name)) : undefined))
      .catch((error: unknown) => console.warn('[search] Changes were not indexed:', error))
    return this.flushing
  }

  indexChanges(changes: readonly FeedChange[]): Promise<void> {
    return this.writeRows(
      changes.flatMap(({ row }) => row ?? []),
      changes.flatMap(({ id, row }) => (row ? [] : id)),
    )
  }

  indexViews(messages: readonly MessageView[]): Promise<void> {
    return this.writeRows(messages.map(searchEntryOf), [])
  }

  /** Updates or deletes the search rows of these messages to match the timeline. */
  indexByIds(ids: readonly string[]): Promise<void> {
    const { messagesView, messageSearch } = this.db
    // Read and write in one transaction, or a message deleted in between would keep its search row.
    return this.db.transaction('rw', messagesView, messageSearch, async () => {
      const messages = (await messagesView.bulkGet([...ids])).filter((message) => !!message)
      const there = new Set(messages.map(({ id }) => id))
      await this.writeRows(
        messages.map(searchEntryOf),
        ids.filter((id) => !there.has(id)),
      )
    })
  }

  async writeRows(rows: readonly MessageSearchRow[], deleted: readonly string[]): Promise<void> {
    if (!rows.length && !deleted.length) return
    const { messageSearch } = this.db
    await this.db.transaction('rw', messageSearch, async () => {
      await messageSearch.bulkPut(rows)
      await messageSearch.bulkDelete([...deleted])
    })
  }

  /**
   * Repairs a chat's search rows, or rebuilds them if this index version has not indexed the chat
   * yet.
   */
  async sweepChat(chatId: string): Promise<SweepStatistics> {
    if (!(await this.isMarked(`chat:${chatId}`, INDEX_VERSION))) return this.rebuildChat(chatId)
    return { ...(await this.repairRows(chatId)), rebuilt: 0 }
  }

  /** Recomputes the terms and search rows of a whole chat. */
  async rebuildChat(chatId: string): Promise<SweepStatistics> {
    const statistics = { indexed: 0, removed: 0, rebuilt: 0 }
    const ids = await this.db.messagesView.where({ chatId }).primaryKeys()
    for (const batch of batchesOf(ids, SEARCH_BATCH_ROWS))
      add(statistics, await this.rebuildRows(batch))
    add(statistics, await this.repairRows(chatId))
    await this.mark(`chat:${chatId}`, INDEX_VERSION, new Date())
    return statistics
  }

  /** Sweeps all chats, most recently active first. */
  async sweepAll(): Promise<SweepStatistics> {
    const { chats, messagesView, messageSearch } = this.db
    const chatIds = new Set([
      ...(await chats.orderBy('lastActivity').reverse().primaryKeys()),
      ...((await messagesView.orderBy('chatId').uniqueKeys()) as string[]),
      ...((await messageSearch.orderBy('chatId').uniqueKeys()) as string[]),
    ])
    const marks = await this.db.searchMeta.toArray()
    const indexed = new Set(
      marks.flatMap(({ key, version }) => (version === INDEX_VERSION ? key : [])),
    )
    const statistics = { indexed: 0, removed: 0, rebuilt: 0 }
    let busyMs = 0
    for (const batch of batchesOf([...chatIds], SWEEP_BATCH_CHATS)) {
      // Leave the database to others for half of the time.
      if (busyMs) await sleep(busyMs)
      const startedAt = performance.now()
      const outdated = await this.outOfStep(batch)
      for (const chatId of batch)
        if (outdated.has(chatId) || !indexed.has(`chat:${chatId}`))
          add(statistics, await this.sweepChat(chatId))
      busyMs = performance.now() - startedAt
    }
    await this.mark('indexer', INDEX_VERSION, new Date())
    return statistics
  }

  /**
   * Backfills search terms for file metadata stored by older versions. Returns the number of files
   * updated.
   */
  async describeFiles(): Promise<number> {
    if (await this.isMarked('files', FILES_TERMS_VERSION)) return 0
    let described = 0
    const ids = await this.db.fileMetadata.toCollection().primaryKeys()
    for (const batch of batchesOf(ids, SEARCH_BATCH_ROWS)) described += await this.describe(batch)
    await this.mark('files', FILES_TERMS_VERSION)
    return described
  }

  private rebuildRows(ids: string[]): Promise<Partial<SweepStatistics>> {
    const { messagesView, messageSearch } = this.db
    return this.db.transaction('rw', messagesView, messageSearch, async () => {
      const messages = (await messagesView.bulkGet(ids)).filter((message) => !!message)
      const stale = messages.flatMap((message) => {
        const terms = messageSearchTerms(message)
        return sameTerms(terms, message.terms) ? [] : { key: message.id, changes: { terms } }
      })
      if (stale.length) await messagesView.bulkUpdate(stale)
      // Skip unchanged rows: reading a search row is much cheaper than writing it.
      const known = await messageSearch.bulkGet(messages.map(({ id }) => id))
      const places = messages.map(searchEntryOf)
      await messageSearch.bulkPut(places.filter((place, at) => !samePlace(place, known[at])))
      return { indexed: messages.length, rebuilt: stale.length }
    })
  }

  /**
   * Returns those of the chats that do not have as many search rows as messages, with the same newest
   * one. A write that the index has missed was made just before the page closed, so it shows in one of
   * the two.
   */
  private async outOfStep(chatIds: readonly string[]): Promise<ReadonlySet<string>> {
    const { messagesView, messageSearch } = this.db
    const sides = [messagesView.where('[chatId+pos]'), messageSearch.where('[chatId+ts]')]
    const isInStep = async (chatId: string) => {
      const [messages, rows] = await Promise.all(
        sides.map((places) => {
          const here = () => places.between([chatId, Dexie.minKey], [chatId, Dexie.maxKey])
          return Promise.all([here().count(), here().reverse().limit(1).primaryKeys()])
        }),
      )
      return messages![0] === rows![0] && messages![1][0] === rows![1][0]
    }
    const inStep = await this.db.transaction('r', messagesView, messageSearch, () =>
      Promise.all(chatIds.map(isInStep)),
    )
    return new Set(chatIds.filter((_, at) => !inStep[at]))
  }

  /** Adds missing search rows, and removes those without a message. */
  private async repairRows(chatId: string): Promise<Omit<SweepStatistics, 'rebuilt'>> {
    if (!(await this.outOfStep([chatId])).size) return { indexed: 0, removed: 0 }
    const { messagesView, messageSearch } = this.db
    const [messages, rows] = await this.db.transaction('r', messagesView, messageSearch, () =>
      Promise.all([
        messagesView.where({ chatId }).primaryKeys(),
        messageSearch.where({ chatId }).primaryKeys(),
      ]),
    )
    const missing = without(messages, rows)
    const leftOver = without(rows, messages)
    for (const batch of batchesOf([...missing, ...leftOver], SWEEP_BATCH_IDS))
      await this.indexByIds(batch)
    return { indexed: missing.length, removed: leftOver.length }
  }

  private describe(ids: string[]): Promise<number> {
    const { fileMetadata } = this.db
    return this.db.transaction('rw', fileMetadata, async () => {
      const files = await fileMetadata.bulkGet(ids)
      const bare = files.flatMap((file) =>
        file && !file.terms ? { key: file.id, changes: { terms: fileSearchTerms(file) } } : [],
      )
      if (bare.length) await fileMetadata.bulkUpdate(bare)
      return bare.length
    })
  }

  private async isMarked(key: string, version: number): Promise<boolean> {
    return (await this.db.searchMeta.get(key))?.version === version
  }

  private async mark(key: string, version: number, sweptAt?: Date): Promise<void> {
    await this.db.searchMeta.put({ key, version, ...(sweptAt && { sweptAt }) })
  }
}

function* batchesOf(ids: string[], size: number): Generator<string[]> {
  for (let start = 0; start < ids.length; start += size) yield ids.slice(start, start + size)
}

function add(sum: SweepStatistics, more: Partial<SweepStatistics>): void {
  for (const [name, count] of Object.entries(more)) sum[name as keyof SweepStatistics] += count
}

const sameTerms = (terms: readonly string[], stored: readonly string[] | undefined): boolean =>
  terms.length === stored?.length && terms.every((term, at) => term === stored[at])

const samePlace = (place: MessageSearchRow, stored: MessageSearchRow | undefined): boolean =>
  place.chatId === stored?.chatId && place.ts === stored.ts

function without(ids: readonly string[], others: readonly string[]): string[] {
  const known = new Set(others)
  return ids.filter((id) => !known.has(id))
}

/** The search index for the page's database. */
export const messageSearchIndex = new MessageSearchIndex(db)
