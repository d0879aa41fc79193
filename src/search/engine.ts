import type { MessageView } from '@/protocol/types'
import { db, type ChatDatabase } from '@/storage/database'
import { searchableTextOf } from '@/storage/db/row-rules'
import type { FileMetadataRow, MessageSearchRow } from '@/storage/schema'
import { clauseRanges, matchesText } from './match'
import { parseQuery, type SearchQuery } from './query'
import { buildSnippet, type Snippet } from './snippet'
import { tokenizeSpans } from '@/text/terms'

export const SEARCH_DEFAULT_LIMIT = 30
const SEARCH_CANDIDATE_CAP = 2000
const SEARCH_POSTING_CAP = 20_000
const PLACES_AT_ONCE = 1000
/** So many rows can be read in one go in the time of a single read. */
const NEARBY = 5
/** The page can breathe after so many candidates. */
const SEARCH_YIELD_EVERY = 200
/** How much more a phrase counts than a word. */
const PHRASE_WEIGHT = 3

export interface SearchOptions {
  chatId?: string | undefined
  /** Any of these chats; all when empty. */
  chatIds?: readonly string[] | undefined
  /** The newest first, unless told otherwise. */
  sort?: 'date' | 'relevance' | undefined
  limit?: number | undefined
  offset?: number | undefined
  /** The last word is still being typed. */
  prefixLast?: boolean | undefined
  /** How many messages are read whole. */
  candidateCap?: number | undefined
  /** How many messages are taken for each word. */
  postingCap?: number | undefined
}

export interface SearchHit {
  messageId: string
  chatId: string
  /** Place in the chat's order, in microseconds. */
  ts: number
  createdAt: Date
  senderAvatarId: string
  type?: string
  snippet: Snippet
  /** 0 unless sorted by relevance. */
  score: number
}

export interface SearchResult {
  hits: SearchHit[]
  /** All that was found, not only the page of `hits`. */
  total: number
  /** There may be more than `total`. */
  truncated: boolean
  query: SearchQuery
  /** How many were found in each chat. */
  perChat: Map<string, number>
}

/** Messages that hold a term, by their text or by the name of a file. */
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

/** Finds messages of the local database by their words. */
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
      // Side by side: one query for all of them would wait for each.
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

  /** Messages that hold all words of the query, in any order. */
  private async candidates({ include, exclude }: SearchQuery, cap: number) {
    const postings: Posting[] = []
    const isCut = () => postings.some(({ truncated }) => truncated)
    for (const { tokens, prefix } of include)
      for (const [at, token] of tokens.entries()) {
        const posting = await this.postings(token, prefix && at === tokens.length - 1, cap)
        if (!posting.ids.size) return { ids: [], truncated: isCut() }
        postings.push(posting)
      }

    let ids = inAll(postings)
    for (const { tokens, prefix } of exclude) {
      // A phrase is ruled out by the text alone.
      if (!ids.length || tokens.length > 1) continue
      const posting = await this.postings(tokens[0]!, prefix, cap)
      ids = ids.filter((id) => !posting.ids.has(id))
      postings.push(posting)
    }
    return { ids, truncated: isCut() }
  }

  private async newestFirst(ids: string[], { chatId, chatIds }: SearchOptions) {
    const chats = chatIds?.length ? new Set(chatIds) : undefined
    return (await this.placesOf(ids))
      .filter((place) => (!chatId || place.chatId === chatId) && (chats?.has(place.chatId) ?? true))
      .sort(byTime)
  }

  /**
   * Where the messages stand. Those of a common word lie close together in the store: to read all
   * that lies between them takes far less time than single reads.
   */
  private async placesOf(ids: readonly string[]): Promise<MessageSearchRow[]> {
    const { messageSearch } = this.db
    const wanted = new Set(ids)
    const rest = ids.toSorted()
    const places: MessageSearchRow[] = []
    while (rest.length >= PLACES_AT_ONCE) {
      const first = rest[0]!
      const last = rest[PLACES_AT_ONCE - 1]!
      const between = messageSearch.where('id').between(first, last, true, true)
      const near = await between.limit(PLACES_AT_ONCE * NEARBY).toArray()
      if (near.length === PLACES_AT_ONCE * NEARBY) break
      for (const place of near) if (wanted.has(place.id)) places.push(place)
      rest.splice(0, PLACES_AT_ONCE)
    }
    const single = await messageSearch.bulkGet(rest)
    return [...places, ...single.filter((place) => !!place)]
  }

  /** Reads the candidates and keeps those that really fit. */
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
        const attached = message.fileRefs?.flatMap((id) => files.get(id) ?? []) ?? []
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

/** A list that was cut says nothing of the ids it lacks: it only counts when there is no whole one. */
function inAll(postings: readonly Posting[]): string[] {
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
  createdAt: message.createdAt,
  senderAvatarId: message.senderAvatarId,
  type: message.type,
  snippet: buildSnippet(text, query),
  score,
})

/** The page's own. */
export const messageSearchEngine = new MessageSearchEngine(db)
