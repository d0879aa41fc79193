/*
 * These tests run real queries through `buildSnippet` and compare the excerpt, with brackets drawn
 * around each match and an ellipsis at each clipped edge.
 */
import { expect, test } from 'vitest'
import { parseQuery } from './query'
import { buildSnippet } from './snippet'

const query = parseQuery('hit')

test.each([
  ['keeps a short text whole', 'a hit and a hit', 'a [hit] and a [hit]'],
  [
    'starts at the beginning when nothing matches',
    'word '.repeat(40),
    `${'word '.repeat(36)}word…`,
  ],
  [
    'snaps both edges to word boundaries',
    `${'before '.repeat(30)}hit ${'behind '.repeat(30)}`,
    `…${'before '.repeat(6)}[hit] ${'behind '.repeat(20)}`.trim() + '…',
  ],
  [
    'cuts mid-word when no boundary is near, but never splits an emoji',
    `${'😀'.repeat(50)}x${'😀'.repeat(50)} hit ${'😀'.repeat(150)}`,
    `…${'😀'.repeat(20)} [hit] ${'😀'.repeat(68)}…`,
  ],
])('cutting a search snippet: %s', (_, text, shown) => {
  const snippet = buildSnippet(text, query)
  let marked = snippet.text
  // Brackets go in from the last range to the first, because each insertion shifts the offsets of
  // everything behind it.
  for (const { start, end } of snippet.ranges.toReversed())
    marked = `${marked.slice(0, start)}[${marked.slice(start, end)}]${marked.slice(end)}`
  expect((snippet.clippedStart ? '…' : '') + marked + (snippet.clippedEnd ? '…' : '')).toBe(shown)
})

test('includes the whole first match even if it exceeds the snippet length', () => {
  const phrase = 'one '.repeat(60).trim()
  // The phrase has 60 × 4 − 1 = 239 characters, more than the default 180, so the end of the match
  // decides where the excerpt ends.
  const { text, ranges } = buildSnippet(`${phrase} two`, parseQuery(`"${phrase}"`))
  expect(text).toBe(phrase)
  expect(ranges).toEqual([{ start: 0, end: phrase.length }])
})
