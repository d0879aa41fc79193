import { afterEach, describe, expect, it, vi } from 'vitest'
import { firstGrapheme } from './first-grapheme'
import { shortLabel } from './short-label'

afterEach(() => void vi.unstubAllGlobals())

it.each([
  [' Work \n chats ', 'Work chats'],
  ['Neighbours and friends', 'Neighbours and…'],
  ['🙂'.repeat(16), '🙂'.repeat(16)],
  ['🙂'.repeat(17), `${'🙂'.repeat(15)}…`],
])('shortLabel(%j) returns "%s"', (text, label) => expect(shortLabel(text)).toBe(label))

describe.each([true, false])('firstGrapheme, segmenter available: %s', (hasSegmenter) => {
  it.each([
    ['  ', undefined],
    [' tea', 't'],
    ['👨‍👩‍👧 family', '👨‍👩‍👧'],
    ['👍🏽👍', '👍🏽'],
    ['❤️x', '❤️'],
  ])('returns the first visible character of %j', (text, first) => {
    if (!hasSegmenter) vi.stubGlobal('Intl', {})
    expect(firstGrapheme(text)).toBe(first)
  })
})
