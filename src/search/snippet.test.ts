import { expect, test } from 'vitest'
import { parseQuery } from './query'
import { buildSnippet } from './snippet'

const query = parseQuery('hit')

test.each([
  ['a short text stands whole', 'a hit and a hit', 'a [hit] and a [hit]'],
  [
    'without a hit the text is shown from its start',
    'word '.repeat(40),
    `${'word '.repeat(36)}word…`,
  ],
  [
    'edges move to the gap between words',
    `${'before '.repeat(30)}hit ${'behind '.repeat(30)}`,
    `…${'before '.repeat(6)}[hit] ${'behind '.repeat(20)}`.trim() + '…',
  ],
  [
    'and stay where no gap is near, but never inside a character',
    `${'😀'.repeat(50)}x${'😀'.repeat(50)} hit ${'😀'.repeat(150)}`,
    `…${'😀'.repeat(20)} [hit] ${'😀'.repeat(68)}…`,
  ],
])('%s', (_, text, shown) => {
  const snippet = buildSnippet(text, query)
  let marked = snippet.text
  for (const { start, end } of snippet.ranges.toReversed())
    marked = `${marked.slice(0, start)}[${marked.slice(start, end)}]${marked.slice(end)}`
  expect((snippet.clippedStart ? '…' : '') + marked + (snippet.clippedEnd ? '…' : '')).toBe(shown)
})

test('a first hit longer than the snippet is shown whole', () => {
  const phrase = 'one '.repeat(60).trim()
  const { text, ranges } = buildSnippet(`${phrase} two`, parseQuery(`"${phrase}"`))
  expect(text).toBe(phrase)
  expect(ranges).toEqual([{ start: 0, end: phrase.length }])
})
