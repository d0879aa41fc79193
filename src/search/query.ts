import { tokenize } from '@/text/terms'

/** A word or a phrase of a query. */
export interface QueryClause {
  tokens: string[]
  /** Whether the last token also matches as a word prefix. */
  prefix: boolean
  raw: string
}

export interface SearchQuery {
  include: QueryClause[]
  exclude: QueryClause[]
  /** True if the query has no words to look for. An empty query matches nothing. */
  isEmpty: boolean
  raw: string
}

export interface QueryOptions {
  /** Treats the last word as a prefix, for searching while typing. */
  prefixLast?: boolean | undefined
}

interface QueryWord {
  text: string
  negated: boolean
  quoted: boolean
  explicitPrefix: boolean
}

export function parseQuery(raw: string, { prefixLast = false }: QueryOptions = {}): SearchQuery {
  const words = queryWords(raw)
  const typed = prefixLast && /\S$/.test(raw) ? words.at(-1) : undefined
  const include: QueryClause[] = []
  const exclude: QueryClause[] = []
  for (const word of words) {
    const tokens = tokenize(word.text)
    if (!tokens.length) continue
    const prefix = word.explicitPrefix || (word === typed && !word.quoted && !word.negated)
    const clauses = word.negated ? exclude : include
    clauses.push({ tokens, prefix, raw: word.text })
  }
  return { include, exclude, isEmpty: !include.length, raw }
}

let last: { raw: string; prefixLast: boolean; query: SearchQuery } | undefined

/**
 * Like `parseQuery`, but caches the last result, because every visible message parses the same
 * query.
 */
export function parseQueryCached(raw: string, options: QueryOptions = {}): SearchQuery {
  const prefixLast = options.prefixLast === true
  if (last?.raw !== raw || last.prefixLast !== prefixLast)
    last = { raw, prefixLast, query: parseQuery(raw, options) }
  return last.query
}

export const singleWordQuery = (query: SearchQuery): boolean =>
  [...query.include, ...query.exclude].every((clause) => clause.tokens.length === 1)

// Matches a word or a quoted phrase, optionally negated with a leading minus.
const QUERY_WORD = /(-(?=\S))?(?:"([^"]*)"?|([^\s"]+))/g

function queryWords(raw: string): QueryWord[] {
  return Array.from(raw.matchAll(QUERY_WORD), ([, minus, phrase, word = '']) => {
    const explicitPrefix = word.endsWith('*')
    return {
      text: phrase ?? (explicitPrefix ? word.slice(0, -1) : word),
      negated: minus !== undefined,
      quoted: phrase !== undefined,
      explicitPrefix,
    }
  })
}
