import { expect, it } from 'vitest'
import { splitLinks } from '@/text/links'
import { longTextHead, textBlocks } from './long-text'

/** The beginning as it is shown; "whole" for a text that is not long. */
function head(text: string): string {
  const end = longTextHead(text)
  if (end === undefined) return 'whole'
  return splitLinks(text.slice(0, end))
    .map((part) => (part.type === 'url' ? part.displayUrl : part.value))
    .join('')
}

const link = `https://a.example/${'b'.repeat(500)}`
const shown = `a.example/${'b'.repeat(37)}...`

it.each([
  ['2100 characters', 'a'.repeat(2100), 'whole'],
  ['one more', 'a'.repeat(2101), 'a'.repeat(2100)],
  ['36 lines', 'a\n'.repeat(35), 'whole'],
  ['one more', 'a\n'.repeat(36), `${'a\n'.repeat(35)}a`],
  [
    'lines on both sides of a link',
    `${'\n'.repeat(20)}${link}${'\n'.repeat(16)}`,
    `${'\n'.repeat(20)}${shown}${'\n'.repeat(15)}`,
  ],
  ['42 links that are shown short', link.concat(' ').repeat(41), 'whole'],
  ['one more', link.concat(' ').repeat(42), `${shown} `.repeat(41)],
  ['nothing', '', 'whole'],
])('shows of %s (%#) what fits', (_, text, expected) => {
  expect(head(text)).toBe(expected)
})

it('cuts a text into blocks that break no word, link or emoji', () => {
  const text = `${'word '.repeat(3000)}${'line\n'.repeat(3000)}${'😀'.repeat(6001)}`
  const blocks = textBlocks(text)
  expect(blocks.join('')).toBe(text)
  expect(blocks.length).toBeGreaterThan(3)
  expect(blocks.every((block) => /[\n ]$|😀$/u.test(block))).toBe(true)
})
