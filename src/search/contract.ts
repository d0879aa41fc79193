import { omitNullish } from '@/base/values'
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
  /** The screen that started the search. */
  surface?: string
}

export interface WireHit {
  chat: string
  message: string
  /** Only a local node tells the name. */
  author?: { id: string; name?: string }
  /** The message's timestamp in microseconds. */
  ts: number
  snippet: string
  /** Start and length of each match in `snippet`, in code points. */
  hits: [start: number, length: number][]
  clippedStart?: true
  clippedEnd?: true
}

/** Result of "search.messages", whether it ran in the page or on a local node. */
export interface WireSearchResult {
  hits: WireHit[]
  total: number
  truncated: boolean
  perChat: Record<string, number>
}

/** The part of the client contract that search needs. */
export interface SearchFacade {
  command(
    name: 'search.messages',
    params: SearchCommand,
  ): Promise<{ ok: true; value: WireSearchResult } | { ok: false; code: string; message: string }>
}

let getFacade: (() => SearchFacade) | undefined

/** Sets the function that returns the current client. It is called on every search. */
export function setSearchFacade(facade: () => SearchFacade): void {
  getFacade = facade
}

export interface MessageSearchOptions extends Omit<SearchOptions, 'candidateCap' | 'postingCap'> {
  surface?: string | undefined
}

/**
 * Searches messages through the client contract, so it works both in the page and with a local
 * node.
 */
export async function searchMessages(
  text: string,
  options: MessageSearchOptions = {},
): Promise<SearchResult> {
  const query = parseQuery(text, options)
  if (query.isEmpty) return { hits: [], total: 0, truncated: false, query, perChat: new Map() }
  if (!getFacade) throw new Error('[search] договор ещё не назван: искать не у кого')

  const { chatId, chatIds, sort, limit, offset, prefixLast, surface } = options
  const answer = await getFacade().command('search.messages', {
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

/** Implements "search.messages" with the in-page search engine. */
export const searchDepsOf = (engine: Pick<MessageSearchEngine, 'search'>) => ({
  async search({ query, chat, chats, ...rest }: SearchCommand): Promise<WireSearchResult> {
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
    ...(hit.author?.name && { senderName: hit.author.name }),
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

/** Returns the UTF-16 offset of each code point, followed by the text's length. */
function characterStarts(text: string): number[] {
  const starts = [0]
  for (const character of text) starts.push(starts.at(-1)! + character.length)
  return starts
}
