/*
 * Covers how typed text becomes include and exclude clauses, and how these clauses are then
 * matched against a text. Tables of short inputs run through the parser and three ways of
 * matching. Single tests cover the term-only check, the merging of ranges for highlighting and the
 * one-query cache.
 */
import { expect, test } from 'vitest'
import {
  matchRanges,
  matchRangesIfMatches,
  matchesQuery,
  matchesTerms,
  matchesText,
  snippetParts,
} from './match'
import { parseQuery, parseQueryCached, singleWordQuery } from './query'
import { tokenize, uniqueTerms } from '@/text/terms'

/**
 * Writes a parsed query as one string: `+` joins the tokens of a clause, `*` marks a prefix and
 * `-` an exclusion. Included clauses come first, wherever they stood in the input.
 */
const shown = (text: string, prefixLast = false) => {
  const query = parseQuery(text, { prefixLast })
  const words = (sign: string, clauses: typeof query.include) =>
    clauses.map(({ tokens, prefix }) => sign + tokens.join('+') + (prefix ? '*' : ''))
  return [...words('', query.include), ...words('-', query.exclude)].join(' ')
}

test.each([
  ['one -two', 'one -two'],
  ['one - two', 'one two'],
  ['"one two" three', 'one+two three'],
  ['-"one two', '-one+two'],
  ['one"two"three', 'one two three'],
  ['well-known', 'well+known'],
  ['sun* -rain*', 'sun* -rain*'],
  ['!!! one', 'one'],
  ['""', ''],
])('parses the query %s', (text, clauses) => {
  expect(shown(text)).toBe(clauses)
})

// A following space, closing quote or punctuation mark finishes the word, and an excluded word is
// not extended either.
test.each([
  ['one two', 'one two*'],
  ['one two ', 'one two'],
  ['one "two"', 'one two'],
  ['one -two', 'one -two'],
  ['one !', 'one'],
])('with prefixLast, treats only an unfinished last word of %s as a prefix', (text, clauses) => {
  expect(shown(text, true)).toBe(clauses)
})

// Punctuation between two words does not break a phrase, and a query with nothing but exclusions
// matches no text.
test.each([
  ['well-known', 'well, known', true],
  ['well-known', 'known, well', false],
  ['well-kno*', 'a well known', true],
  ['"a a b"', 'a a a b', true],
  ['cat -dog', 'cat', true],
  ['cat -dog', 'dog cat', false],
  ['cat -"big dog"', 'dog big cat', true],
  ['cat -"big dog"', 'cat big dog', false],
  ['-dog', 'cat', false],
  ['елка', 'Ёлка', true],
])('decides whether the query %s matches the text "%s"', (words, text, matches) => {
  const query = parseQuery(words)
  // The ordered terms, the term set with a text scan, and the highlight ranges must agree on each
  // row.
  expect(matchesQuery(text, query)).toBe(matches)
  expect(matchesText(text, uniqueTerms(tokenize(text)), query)).toBe(matches)
  expect(matchRangesIfMatches(text, query).length > 0).toBe(matches)
})

test('matchesTerms matches single words but never a phrase', () => {
  const terms = new Set(['well', 'known'])
  expect(matchesTerms(terms, parseQuery('known well'))).toBe(true)
  expect(matchesTerms(terms, parseQuery('well-known'))).toBe(false)
  expect(singleWordQuery(parseQuery('known -"well known"'))).toBe(false)
})

test('merges overlapping match ranges and splits the text into parts', () => {
  const text = '🎈 one two three, one'
  // The emoji takes two UTF-16 units, so the phrases cover 3–10 and 7–16, which merge into 3–16,
  // and `on*` adds 18–21.
  const query = parseQuery('"one two" "two three" on*')
  const ranges = matchRanges(text, query)
  expect(ranges.map(({ start, end }) => text.slice(start, end))).toEqual(['one two three', 'one'])
  expect(snippetParts({ text, ranges })).toEqual([
    { text: '🎈 ', hit: false },
    { text: 'one two three', hit: true },
    { text: ', ', hit: false },
    { text: 'one', hit: true },
  ])
})

test('parseQueryCached reuses the last parsed query', () => {
  const query = parseQueryCached('one', { prefixLast: true })
  expect(parseQueryCached('one', { prefixLast: true })).toBe(query)
  expect(parseQueryCached('one').include[0]?.prefix).toBe(false)
})
