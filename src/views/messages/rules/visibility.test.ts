import { expect, test } from 'vitest'
import { isRowInView, qualifiesForUnreadHighlight, type UnreadFacts } from './visibility'

const box = (top: number, bottom: number) =>
  ({ top, bottom, height: bottom - top }) as DOMRectReadOnly

test.each([
  ['59 of 100 px', [641, 741], undefined, false],
  ['60 of 100 px', [640, 740], undefined, true],
  ['more than half of the room, by a row that is higher than it', [280, 2280], undefined, true],
  ['less than that', [290, 2290], undefined, false],
  ['all, but under the keyboard', [500, 600], { top: 0, bottom: 550 }, false],
  ['what the keyboard leaves of the room', [0, 2000], { top: 0, bottom: 300 }, true],
  ['nothing', [800, 900], undefined, false],
])('a row counts as seen when enough of it is in view: %s', (_, [top, bottom], band, isSeen) => {
  const room = box(0, 700)
  const boundingClientRect = box(top!, bottom!)
  const intersectionRect = box(Math.max(top!, 0), Math.max(top!, Math.min(bottom!, 700)))
  const report = { boundingClientRect, intersectionRect, rootBounds: room }
  expect(isRowInView(report, undefined, band)).toBe(isSeen)
})

test.each<[string, Partial<UnreadFacts>, boolean]>([
  ['unread as the chat was opened', {}, true],
  ['read before', { orderKey: 10 }, false],
  ['own', { own: true }, false],
  ['in a chat of which nobody knows how far it is read', { snapshot: 0 }, false],
  ['arrived while somebody watched', { createdAt: new Date(6), isLive: true }, false],
  ['arrived while nobody watched', { createdAt: new Date(6) }, true],
])('a row is new or not: %s', (_, facts, isNew) => {
  const usual = { own: false, snapshot: 10, orderKey: 11, openedAt: 5, isLive: false }
  expect(qualifiesForUnreadHighlight({ ...usual, createdAt: new Date(4), ...facts })).toBe(isNew)
})
