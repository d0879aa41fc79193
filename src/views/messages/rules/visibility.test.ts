/*
 * Checks two pure rules by table: whether enough of a row is visible, and whether a row counts as
 * unread. The first table turns pixel ranges into the report an IntersectionObserver would give
 * for a viewport 700 px high. The second changes single facts of a row that would be highlighted.
 */
import { expect, test } from 'vitest'
import { isRowInView, qualifiesForUnreadHighlight, type UnreadHighlightInput } from './visibility'

const box = (top: number, bottom: number) =>
  ({ top, bottom, height: bottom - top }) as DOMRectReadOnly

// A row taller than the viewport is measured against the viewport: from 280 to 700 it fills 420 of
// 700 px, exactly the 0.6 needed.
test.each([
  ['59 of 100 px', [641, 741], undefined, false],
  ['60 of 100 px', [640, 740], undefined, true],
  ['a tall row that fills 60% of the viewport', [280, 2280], undefined, true],
  ['a tall row that fills less than 60%', [290, 2290], undefined, false],
  ['a row half hidden by the keyboard', [500, 600], { top: 0, bottom: 550 }, false],
  ['a tall row that fills the area above the keyboard', [0, 2000], { top: 0, bottom: 300 }, true],
  ['a row outside the viewport', [800, 900], undefined, false],
])('isRowInView requires enough of the row to be visible: %s', (_, [top, bottom], band, isSeen) => {
  const room = box(0, 700)
  const boundingClientRect = box(top!, bottom!)
  // The outer maximum keeps a row below the viewport from getting a negative height: 800 to 900
  // becomes an empty box at 800.
  const intersectionRect = box(Math.max(top!, 0), Math.max(top!, Math.min(bottom!, 700)))
  const report = { boundingClientRect, intersectionRect, rootBounds: room }
  expect(isRowInView(report, undefined, band)).toBe(isSeen)
})

test.each<[string, Partial<UnreadHighlightInput>, boolean]>([
  ['unread when the chat was opened', {}, true],
  ['already read', { orderKey: 10 }, false],
  ['our own message', { own: true }, false],
  ['read position unknown', { snapshot: 0 }, false],
  ['arrived while the user was watching', { createdAt: new Date(6), isLive: true }, false],
  ['arrived while the user was away', { createdAt: new Date(6) }, true],
])('decides whether to highlight a row as unread: %s', (_, facts, isNew) => {
  // These facts qualify: key 11 lies past the read position 10, and time 4 precedes the opening at
  // 5. The case's facts are spread last, so they win.
  const usual = { own: false, snapshot: 10, orderKey: 11, openedAt: 5, isLive: false }
  expect(qualifiesForUnreadHighlight({ ...usual, createdAt: new Date(4), ...facts })).toBe(isNew)
})
