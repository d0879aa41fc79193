/*
 * Decides whether a text satisfies a parsed query and finds where its words occur. The matchers
 * share one rule for combining clauses and differ in how they test a single clause: from ordered
 * terms, from a set of terms, or from a set backed by a scan of the text. The set is the cheap
 * first test, and word order is looked at only for phrases. For highlighting, token spans become
 * ranges, which are merged and then cut into parts that cover the whole text.
 */
import type { QueryClause, SearchQuery } from './query'
import { scanTokens, tokenizeSpans, uniqueTerms } from '@/text/terms'
import type { TokenSpan } from '@/text/terms'

/** A range in a string, in UTF-16 offsets. */
export interface TextRange {
  start: number
  end: number
}

export interface SnippetPart {
  text: string
  hit: boolean
}

/** Whether a text matches the query, given its terms both in order and as a set. */
export const matchesTokens = (
  terms: readonly string[],
  unique: ReadonlySet<string>,
  query: SearchQuery,
): boolean => fits(query, (clause) => clauseMatches(terms, unique, clause))

/**
 * Whether a text matches the query, given the set of its terms. The text itself is scanned only for
 * phrases.
 */
export const matchesText = (
  text: string,
  unique: ReadonlySet<string>,
  query: SearchQuery,
): boolean =>
  fits(
    query,
    (clause) => inSet(unique, clause) && (clause.tokens.length === 1 || clauseInText(text, clause)),
  )

/** Whether a set of terms matches the query. Phrases never match, because the order is unknown. */
export const matchesTerms = (unique: ReadonlySet<string>, query: SearchQuery): boolean =>
  fits(query, (clause) => clause.tokens.length === 1 && inSet(unique, clause))

export const matchesQuery = (text: string, query: SearchQuery): boolean =>
  spansMatch(tokenizeSpans(text), query)

/**
 * Tests the set first, so that the ordered terms are walked only for a phrase whose words are all
 * present.
 */
export const clauseMatches = (
  terms: readonly string[],
  unique: ReadonlySet<string>,
  clause: QueryClause,
): boolean =>
  inSet(unique, clause) && (clause.tokens.length === 1 || clauseContiguous(terms, clause))

export const clauseContiguous = (terms: readonly string[], clause: QueryClause): boolean =>
  terms.some((_, index) => matchesAt(terms, index, clause))

/**
 * Slides a window as long as the phrase over the tokens and stops at the first match. For "a a b"
 * in "a a a b" the full windows are [a, a, a] and then [a, a, b], so a repeated first word does
 * not hide the match.
 */
export function clauseInText(text: string, clause: QueryClause): boolean {
  const latest: string[] = []
  let found = false
  scanTokens(text, (token) => {
    latest.push(token)
    if (latest.length > clause.tokens.length) latest.shift()
    // While the window is still filling, its missing last term equals no token, so a partial
    // phrase cannot match.
    found = matchesAt(latest, 0, clause)
    return !found
  })
  return found
}

/**
 * Gives one range per occurrence, from the start of the first token to the end of the last.
 * Occurrences may overlap, as `mergedRanges` expects.
 */
export function clauseRanges(spans: readonly TokenSpan[], clause: QueryClause): TextRange[] {
  const terms = spans.map((span) => span.token)
  return spans.flatMap((first, index) =>
    matchesAt(terms, index, clause)
      ? [{ start: first.start, end: spans[index + clause.tokens.length - 1]!.end }]
      : [],
  )
}

/** Returns the ranges where the query's words occur, even if the text as a whole does not match. */
export const matchRanges = (text: string, query: SearchQuery): TextRange[] =>
  mergedRanges(tokenizeSpans(text), query)

export function matchRangesIfMatches(text: string, query: SearchQuery): TextRange[] {
  if (query.isEmpty) return []
  const spans = tokenizeSpans(text)
  return spansMatch(spans, query) ? mergedRanges(spans, query) : []
}

/**
 * Expects ranges in ascending order without overlap, as `mergedRanges` returns them; otherwise
 * pieces of the text would be repeated. No empty part is made when a range touches the start or
 * end of the text.
 */
export function snippetParts(snippet: { text: string; ranges: TextRange[] }): SnippetPart[] {
  const parts: SnippetPart[] = []
  let at = 0
  for (const { start, end } of snippet.ranges) {
    if (start > at) parts.push({ text: snippet.text.slice(at, start), hit: false })
    parts.push({ text: snippet.text.slice(start, end), hit: true })
    at = end
  }
  if (at < snippet.text.length) parts.push({ text: snippet.text.slice(at), hit: false })
  return parts
}

/**
 * The check for an empty query is needed because `every` holds for an empty list, which would make
 * such a query match any text.
 */
const fits = (query: SearchQuery, holds: (clause: QueryClause) => boolean): boolean =>
  !query.isEmpty && query.include.every(holds) && !query.exclude.some(holds)

function spansMatch(spans: readonly TokenSpan[], query: SearchQuery): boolean {
  const terms = spans.map((span) => span.token)
  return matchesTokens(terms, uniqueTerms(terms), query)
}

/**
 * Tells whether the clause's words are all present, not whether they are adjacent, so a phrase
 * needs a further check. Only the last token may be a prefix, and the whole set is walked only if
 * the exact lookup has failed.
 */
function inSet(unique: ReadonlySet<string>, { tokens, prefix }: QueryClause): boolean {
  if (tokens.every((token) => unique.has(token))) return true
  if (!prefix || !tokens.slice(0, -1).every((token) => unique.has(token))) return false
  const beginning = tokens.at(-1)!
  for (const term of unique) if (term.startsWith(beginning)) return true
  return false
}

const matchesAt = (terms: readonly string[], index: number, { tokens, prefix }: QueryClause) =>
  tokens.every((token, offset) => {
    const term = terms[index + offset]
    // Past the end of the terms `term` is undefined, which neither equals a token nor starts with
    // one.
    return term === token || (prefix && offset === tokens.length - 1 && !!term?.startsWith(token))
  })

function mergedRanges(spans: readonly TokenSpan[], query: SearchQuery): TextRange[] {
  const merged: TextRange[] = []
  const ranges = query.include.flatMap((clause) => clauseRanges(spans, clause))
  // Once sorted by start, a range can only overlap the last merged one. Touching ranges are joined
  // too.
  for (const range of ranges.sort((a, b) => a.start - b.start || a.end - b.end)) {
    const before = merged.at(-1)
    // `Math.max` keeps the longer end when a range lies inside the one before: 3–16 followed by
    // 7–10 stays 3–16.
    if (before && range.start <= before.end) before.end = Math.max(before.end, range.end)
    else merged.push(range)
  }
  return merged
}
