import { omitNullish } from '@/protocol/encoding'
import type { MessageSearchEngine, SearchHit, SearchOptions, SearchResult } from './engine'
import { parseQuery } from './query'

/** Parameters of the command "search.messages". */
export interface SearchCommand {
  query: string
  chat?: string
  chats?: string[]
  sort?: 'date' | 'relevance'
  limit?: number
  offset?: number
  prefixLast?: true
  /** Which screen asks. */
  surface?: string
}

export interface WireHit {
  chat: string
  message: string
  author?: { id: string }
  /** Microseconds. */
  ts: number
  snippet: string
  /** Start and length of each place found, in code points. */
  hits: [start: number, length: number][]
  clippedStart?: true
  clippedEnd?: true
}

/** What "search.messages" answers, in the page and by a local node. */
export interface SearchAnswer {
  hits: WireHit[]
  total: number
  truncated: boolean
  perChat: Record<string, number>
}

/** As much of the client contract as a search needs. */
export interface SearchFacade {
  command(
    name: 'search.messages',
    params: SearchCommand,
  ): Promise<{ ok: true; value: SearchAnswer } | { ok: false; code: string; message: string }>
}

let facadeNow: (() => SearchFacade) | undefined

/** Names who gives the contract object; it is asked at every search. */
export function setSearchFacade(facade: () => SearchFacade): void {
  facadeNow = facade
}

export interface MessageSearchOptions extends Omit<SearchOptions, 'candidateCap' | 'postingCap'> {
  surface?: string | undefined
}

/** Searches through the client contract, whoever answers it. */
export async function searchMessages(
  text: string,
  options: MessageSearchOptions = {},
): Promise<SearchResult> {
  const query = parseQuery(text, options)
  if (query.isEmpty) return { hits: [], total: 0, truncated: false, query, perChat: new Map() }
  if (!facadeNow) throw new Error('[search] договор ещё не назван: искать не у кого')

  const { chatId, chatIds, sort, limit, offset, prefixLast, surface } = options
  const answer = await facadeNow().command('search.messages', {
    query: text,
    ...omitNullish({
      chat: chatId,
      chats: chatIds?.length ? [...chatIds] : undefined,
      sort,
      limit,
      offset,
      prefixLast: prefixLast || undefined,
      surface,
    }),
  })
  if (!answer.ok) throw new Error(`поиск не ответил (${answer.code}): ${answer.message}`)
  const { hits, total, truncated, perChat } = answer.value
  return {
    hits: hits.map(fromWireHit),
    total,
    truncated,
    query,
    perChat: new Map(Object.entries(perChat)),
  }
}

/** Lets the page itself answer "search.messages". */
export const searchDepsOf = (engine: Pick<MessageSearchEngine, 'search'>) => ({
  async search({ query, chat, chats, ...rest }: SearchCommand): Promise<SearchAnswer> {
    const { sort, limit, offset, prefixLast } = rest
    const options = { chatId: chat, chatIds: chats, sort, limit, offset, prefixLast }
    const { hits, total, truncated, perChat } = await engine.search(query, options)
    return { hits: hits.map(toWireHit), total, truncated, perChat: Object.fromEntries(perChat) }
  },
})

export { searchDepsOf as messageSearchSource }

export function toWireHit({ chatId, messageId, senderAvatarId, ts, snippet }: SearchHit): WireHit {
  const starts = characterStarts(snippet.text)
  const indexOf = (offset: number) => starts.findLastIndex((start) => start <= offset)
  return {
    chat: chatId,
    message: messageId,
    ...(senderAvatarId && { author: { id: senderAvatarId } }),
    ts,
    snippet: snippet.text,
    hits: snippet.ranges.map(({ start, end }) => [indexOf(start), indexOf(end) - indexOf(start)]),
    ...(snippet.clippedStart && { clippedStart: true }),
    ...(snippet.clippedEnd && { clippedEnd: true }),
  }
}

export function fromWireHit(hit: WireHit): SearchHit {
  const starts = characterStarts(hit.snippet)
  const offsetOf = (index: number) => starts[index] ?? hit.snippet.length
  return {
    messageId: hit.message,
    chatId: hit.chat,
    ts: hit.ts,
    createdAt: new Date(Math.round(hit.ts / 1000)),
    senderAvatarId: hit.author?.id ?? '',
    snippet: {
      text: hit.snippet,
      ranges: hit.hits.map(([start, length]) => ({
        start: offsetOf(start),
        end: offsetOf(start + length),
      })),
      clippedStart: hit.clippedStart === true,
      clippedEnd: hit.clippedEnd === true,
    },
    score: 0,
  }
}

/** The UTF-16 offset of each code point, and that of the text's end. */
function characterStarts(text: string): number[] {
  const starts = [0]
  for (const character of text) starts.push(starts.at(-1)! + character.length)
  return starts
}
