/*
 * Checks where a long text is cut while collapsed and how it is split into blocks. The cut is an
 * index into the raw text, but the limits count links as displayed, so the cut text is rendered
 * before it is compared.
 */
import { expect, it } from 'vitest'
import { splitLinks } from '@/text/links'
import { collapsedLength, splitIntoBlocks } from './long-text'

/** Returns the text shown while collapsed, or "whole" if the text is not collapsed. */
function head(text: string): string {
  const end = collapsedLength(text)
  if (end === undefined) return 'whole'
  return splitLinks(text.slice(0, end))
    .map((part) => (part.type === 'url' ? part.displayUrl : part.value))
    .join('')
}

const link = `https://a.example/${'b'.repeat(500)}`
/**
 * Is 50 characters long, so 41 links with a space each take 2091 of the 2100 characters. The 42nd
 * does not fit in the remaining 9 and is left out whole.
 */
const shown = `a.example/${'b'.repeat(37)}...`

it.each([
  ['2100 characters', 'a'.repeat(2100), 'whole'],
  ['2101 characters', 'a'.repeat(2101), 'a'.repeat(2100)],
  ['36 lines', 'a\n'.repeat(35), 'whole'],
  ['37 lines', 'a\n'.repeat(36), `${'a\n'.repeat(35)}a`],
  [
    'lines on both sides of a link',
    `${'\n'.repeat(20)}${link}${'\n'.repeat(16)}`,
    `${'\n'.repeat(20)}${shown}${'\n'.repeat(15)}`,
  ],
  ['41 shortened links', link.concat(' ').repeat(41), 'whole'],
  ['42 shortened links', link.concat(' ').repeat(42), `${shown} `.repeat(41)],
  ['an empty text', '', 'whole'],
])('collapses text only beyond the limits: %s (%#)', (_, text, expected) => {
  expect(head(text)).toBe(expected)
})

it('splits text into blocks without breaking a word or an emoji', () => {
  // The emoji take 12002 UTF-16 units without a space or line break, which is more than a block of
  // 10,000.
  const text = `${'word '.repeat(3000)}${'line\n'.repeat(3000)}${'😀'.repeat(6001)}`
  const blocks = splitIntoBlocks(text)
  expect(blocks.join('')).toBe(text)
  expect(blocks.length).toBeGreaterThan(3)
  expect(blocks.every((block) => /[\n ]$|😀$/u.test(block))).toBe(true)
})
