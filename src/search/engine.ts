import type { MessageView } from '@/protocol/types'
import { db, type ChatDatabase } from '@/storage/database'
import { searchableTextOf } from '@/storage/db/row-rules'
import { isAttachedTo } from '@/storage/messages/is-attached-to'
import { sentAtOf } from '@/storage/messages/order'
import type { FileMetadataRow, MessageSearchRow } from '@/storage/schema'
import { firstLocalUser } from '@/storage/user/local-user'
import { clauseRanges, matchesText } from './match'
import { parseQuery, type SearchQuery } from './query'
import { buildSnippet, type Snippet } from './snippet'
import { tokenizeSpans } from '@/text/terms'

export const SEARCH_DEFAULT_LIMIT = 30
const SEARCH_CANDIDATE_CAP = 2000
const SEARCH_POSTING_CAP = 20_000
const RANGE_READ_IDS = 1000
/** A range read fetches about this many rows in the time of one lookup by key. */
const RANGE_READ_ADVANTAGE = 5
/** Candidates are verified in batches of this size, so that the page stays responsive. */
const SEARCH_YIELD_EVERY = 200
/** How much more a phrase match scores than a word match. */
const PHRASE_WEIGHT = 3

export interface SearchOptions {
  chatId?: string | undefined
  /** Restricts the search to these chats. An empty list means all chats. */
  chatIds?: readonly string[] | undefined
  /** Defaults to "date", newest first. */
  sort?: 'date' | 'relevance' | undefined
  limit?: number | undefined
  offset?: number | undefined
  /** Treats the last word as a prefix, for searching while typing. */
  prefixLast?: boolean | undefined
  /** Maximum number of candidate messages to load and verify. */
  candidateCap?: number | undefined
  /** Maximum number of index entries to read per word. */
  postingCap?: number | undefined
}

export interface SearchHit {
  messageId: string
  chatId: string
  /** The message's sort timestamp, in microseconds. */
  ts: number
  createdAt: Date
  senderAvatarId: string
  /** The sender's name, for a chat whose members the page does not know. */
  senderName?: string
  type?: string
  snippet: Snippet
  /** Relevance score; 0 unless sorted by relevance. */
  score: number
}

export interface SearchResult {
  hits: SearchHit[]
  /** Total number of matches, not just those on this page of `hits`. */
  total: number
  /** True if a cap was reached, so there may be more matches than `total`. */
  truncated: boolean
  query: SearchQuery
  /** Number of matches by chat id. */
  perChat: Map<string, number>
}

/** The messages that contain a term, either in their text or in an attached file's name. */
interface Posting {
  ids: Set<string>
  truncated: boolean
}

interface Found {
  place: MessageSearchRow
  message: MessageView
  text: string
  score: number
}

/** Full-text search over the messages in the local database. */
export class MessageSearchEngine {
  constructor(private readonly db: ChatDatabase) {}

  async search(text: string, options: SearchOptions = {}): Promise<SearchResult> {
    const { sort, limit = SEARCH_DEFAULT_LIMIT, offset = 0 } = options
    const { candidateCap = SEARCH_CANDIDATE_CAP, postingCap = SEARCH_POSTING_CAP } = options
    const query = parseQuery(text, options)
    const { ids, truncated } = await this.candidates(query, postingCap)
    const places = await this.newestFirst(ids, options)
    const found = await this.verified(places.slice(0, candidateCap), query, sort === 'relevance')
    if (sort === 'relevance') found.sort((a, b) => b.score - a.score || byTime(a.place, b.place))

    const perChat = new Map<string, number>()
    for (const { place } of found) perChat.set(place.chatId, (perChat.get(place.chatId) ?? 0) + 1)
    return {
      hits: found.slice(offset, offset + limit).map((each) => hitOf(each, query)),
      total: found.length,
      truncated: truncated || places.length > candidateCap,
      query,
      perChat,
    }
  }

  async postings(term: string, prefix: boolean, cap: number): Promise<Posting> {
    const { messagesView, fileMetadata } = this.db
    const [inTexts, inFiles] = await Promise.all(
      [messagesView, fileMetadata].map((table) => {
        const terms = table.where('terms')
        const rows = prefix ? terms.startsWith(term) : terms.equals(term)
        return rows.limit(cap + 1).primaryKeys()
      }),
    )
    const ids = new Set(inTexts!.slice(0, cap))
    const files = inFiles!.slice(0, cap)
    if (files.length) {
      // Run the lookups in parallel; a single `anyOf` query would do them one by one.
      const named = await this.db.transaction('r', messagesView, () =>
        Promise.all(files.map((id) => messagesView.where('fileRefs').equals(id).primaryKeys())),
      )
      for (const id of named.flat()) ids.add(id)
    }
    return { ids, truncated: inTexts!.length > cap || inFiles!.length > cap }
  }

  async filesOf(messages: readonly MessageView[]): Promise<Map<string, FileMetadataRow>> {
    const ids = new Set(messages.flatMap(({ fileRefs }) => fileRefs ?? []))
    if (!ids.size) return new Map()
    const files = await this.db.fileMetadata.bulkGet([...ids])
    return new Map(files.flatMap((file) => (file ? [[file.id, file]] : [])))
  }

  /** Returns the ids of the messages that contain all the query's words, in any order. */
  private async candidates({ include, exclude }: SearchQuery, cap: number) {
    const postings: Posting[] = []
    const isCut = () => postings.some(({ truncated }) => truncated)
    for (const { tokens, prefix } of include)
      for (const [at, token] of tokens.entries()) {
        const posting = await this.postings(token, prefix && at === tokens.length - 1, cap)
        if (!posting.ids.size) return { ids: [], truncated: isCut() }
        postings.push(posting)
      }

    let ids = intersectPostings(postings)
    for (const { tokens, prefix } of exclude) {
      // An excluded phrase cannot be checked in the index, only later against the text.
      if (!ids.length || tokens.length > 1) continue
      const posting = await this.postings(tokens[0]!, prefix, cap)
      ids = ids.filter((id) => !posting.ids.has(id))
      postings.push(posting)
    }
    return { ids, truncated: isCut() }
  }

  private async newestFirst(ids: string[], { chatId, chatIds }: SearchOptions) {
    const chats = chatIds?.length ? new Set(chatIds) : undefined
    const places = await this.loadSearchRows(ids)
    // The storage chat holds the account's data and cannot be opened.
    const storageChat = places.length && (await firstLocalUser(this.db))?.syncChatId
    return places
      .filter(({ chatId: id }) => id !== storageChat)
      .filter((place) => (!chatId || place.chatId === chatId) && (chats?.has(place.chatId) ?? true))
      .sort(byTime)
  }

  /**
   * Loads the search rows of these messages. Matches for a common word are dense in the table,
   * where range reads are much faster than individual lookups.
   */
  private async loadSearchRows(ids: readonly string[]): Promise<MessageSearchRow[]> {
    const { messageSearch } = this.db
    const wanted = new Set(ids)
    const rest = ids.toSorted()
    const places: MessageSearchRow[] = []
    while (rest.length >= RANGE_READ_IDS) {
      const first = rest[0]!
      const last = rest[RANGE_READ_IDS - 1]!
      const between = messageSearch.where('id').between(first, last, true, true)
      const near = await between.limit(RANGE_READ_IDS * RANGE_READ_ADVANTAGE).toArray()
      if (near.length === RANGE_READ_IDS * RANGE_READ_ADVANTAGE) break
      for (const place of near) if (wanted.has(place.id)) places.push(place)
      rest.splice(0, RANGE_READ_IDS)
    }
    const single = await messageSearch.bulkGet(rest)
    return [...places, ...single.filter((place) => !!place)]
  }

  /** Loads the candidate messages and keeps those that really match the query. */
  private async verified(
    places: readonly MessageSearchRow[],
    query: SearchQuery,
    isScored: boolean,
  ): Promise<Found[]> {
    const found: Found[] = []
    for (let start = 0; start < places.length; start += SEARCH_YIELD_EVERY) {
      const batch = places.slice(start, start + SEARCH_YIELD_EVERY)
      const messages = await this.db.messagesView.bulkGet(batch.map(({ id }) => id))
      const files = await this.filesOf(messages.filter((message) => !!message))
      for (const [at, message] of messages.entries()) {
        if (!message) continue
        const attached = (message.fileRefs ?? [])
          .flatMap((id) => files.get(id) ?? [])
          .filter((file) => isAttachedTo(message, file))
        const text = searchableTextOf(message, attached)
        const terms = new Set([message, ...attached].flatMap((row) => row.terms ?? []))
        if (!text || !matchesText(text, terms, query)) continue
        const score = isScored ? scoreOf(text, query) : 0
        found.push({ place: batch[at]!, message, text, score })
      }
    }
    return found
  }
}

const byTime = (a: MessageSearchRow, b: MessageSearchRow): number =>
  b.ts - a.ts || (a.id < b.id ? -1 : 1)

/**
 * Intersects the postings. A truncated posting may lack matching ids, so those are used only if
 * none is complete.
 */
function intersectPostings(postings: readonly Posting[]): string[] {
  const whole = postings.filter(({ truncated }) => !truncated)
  const [smallest, ...others] = (whole.length ? whole : postings)
    .map(({ ids }) => ids)
    .sort((a, b) => a.size - b.size)
  return [...(smallest ?? [])].filter((id) => others.every((ids) => ids.has(id)))
}

function scoreOf(text: string, { include }: SearchQuery): number {
  const spans = tokenizeSpans(text)
  return include.reduce(
    (score, clause) =>
      score + clauseRanges(spans, clause).length * (clause.tokens.length > 1 ? PHRASE_WEIGHT : 1),
    0,
  )
}

const hitOf = ({ place, message, text, score }: Found, query: SearchQuery): SearchHit => ({
  messageId: place.id,
  chatId: place.chatId,
  ts: place.ts,
  createdAt: sentAtOf(message),
  senderAvatarId: message.senderAvatarId,
  type: message.type,
  snippet: buildSnippet(text, query),
  score,
})

/** The search engine for the page's database. */
export const messageSearchEngine = new MessageSearchEngine(db)
