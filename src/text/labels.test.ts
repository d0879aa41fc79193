/*
 * Checks the helpers that shorten a name or text to a label, an initial or one visible character,
 * mostly with emoji, invisible characters and scripts that simple string indexing would split or
 * misjudge.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { firstGrapheme } from './first-grapheme'
import { hasVisibleText } from '@/base/has-visible-text'
import { initialOf } from './initial-of'
import { shortLabel } from './short-label'

// Without this, the empty `Intl` stubbed below would leak into later tests.
afterEach(() => void vi.unstubAllGlobals())

// Sixteen emoji fit although they are 32 UTF-16 units, and a seventeenth leaves 15 and the
// ellipsis. The space before an ellipsis is dropped.
it.each([
  [' Work \n chats ', 'Work chats'],
  ['Neighbours and friends', 'Neighbours and…'],
  ['🙂'.repeat(16), '🙂'.repeat(16)],
  ['🙂'.repeat(17), `${'🙂'.repeat(15)}…`],
])('shortLabel(%j) returns "%s"', (text, label) => expect(shortLabel(text)).toBe(label))

it.each([
  ['\u202Eanna', 'A'],
  // Its capital would be shown as an empty box.
  ['მარიამი', 'მ'],
  ['\u200B', '?'],
])('initialOf(%j) returns "%s"', (name, initial) => expect(initialOf(name)).toBe(initial))

it('finds nothing to show in a text of zero-width characters, marks and fillers only', () => {
  const invisible = ['', ' \n', '\u200B\u200D\u2060', '\u202E\u200F', '\uFE0F', '\u3164', '\u2800']
  expect(invisible.filter(hasVisibleText)).toEqual([])
  const visible = ['👨‍👩‍👧', '❤️', '1️⃣', '\u200Fשלום\u200F', '\u200B.']
  expect(visible.filter(hasVisibleText)).toEqual(visible)
})

describe.each([true, false])('firstGrapheme, segmenter available: %s', (hasSegmenter) => {
  it.each([
    ['  ', undefined],
    [' tea', 't'],
    ['👨‍👩‍👧 family', '👨‍👩‍👧'],
    ['👍🏽👍', '👍🏽'],
    ['❤️x', '❤️'],
  ])('returns the first visible character of %j', (text, first) => {
    // An object without `Segmenter` sends `firstGrapheme` to its regular expression.
    if (!hasSegmenter) vi.stubGlobal('Intl', {})
    expect(firstGrapheme(text)).toBe(first)
  })
})
