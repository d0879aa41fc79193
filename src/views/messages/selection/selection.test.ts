/*
 * Tests the sweep's row ranges, its scrolling speed at the edges, and the text made from copied
 * messages. The cases share a builder whose rows differ by default in id and order number alone,
 * so expected results can be read as lists of ids.
 */
import { expect, it } from 'vitest'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { i18n } from '@/locales'
import { messagesAsPlainText } from './messages-as-plain-text'
import { edgeScrollStep, SweptRows } from './swept-rows'

const row = (ts: number, more: Partial<MessageRow> = {}): MessageRow => ({
  id: `${ts}`,
  chatId: 'tea',
  senderAvatarId: 'boris',
  type: 'text',
  content: '',
  createdAt: new Date(2026, 4, 5, 14),
  ts,
  status: 'sent',
  ...more,
})

/**
 * Rows 2, 4 and 5 can't be selected, so ranges must skip them and a sweep that starts on one needs
 * another anchor.
 */
const ROWS = [
  row(1),
  row(2, { type: 'avatar_introduction' }),
  row(3),
  row(4, { type: 'call' }),
  row(5, { isDeleted: true }),
  row(6),
]

// Pressing row 2 anchors at row 1 when sweeping to older rows, but at row 3 when sweeping to newer
// ones.
it.each([
  ['1', 'newer', '6', ['1', '3', '6']],
  ['6', 'older', '2', ['3', '6']],
  ['2', 'older', '1', ['1']],
  ['2', 'newer', '4', ['3']],
] as const)('sweeps from row %s towards %s row %s over messages only', (from, way, to, ids) => {
  expect(SweptRows.from(ROWS, from, way)?.rangeTo(to, ROWS)).toEqual(ids)
})

it('keeps swept rows selected after they have left the loaded window', () => {
  const swept = SweptRows.from(ROWS, '3', 'newer')
  expect(swept?.rangeTo('8', [row(6), row(7), row(8), row(9)])).toEqual(['3', '6', '7', '8'])
})

it('scrolls a sweep faster the further the pointer is beyond an edge of the timeline', () => {
  // With edges at 100 and 600, the upper band ends at 128. Height 92 is 36 px deep, giving 36 / 3
  // = 12; height 20 hits the cap of 24 and 127 the minimum of 2.
  const steps = [20, 92, 127, 300, 580].map((y) => edgeScrollStep(y, { top: 100, bottom: 600 }))
  expect(steps).toEqual([-24, -12, -2, 0, 8 / 3])
})

it('copies messages as blocks of a header, stickers, files and text', () => {
  const messages = [
    row(1, { type: 'sticker', fileRefs: ['cat'] }),
    row(2, { fileRefs: ['lost'], content: 'Tea?' }),
  ]
  const text = messagesAsPlainText(
    messages,
    () => 'Boris',
    i18n.global.t,
    (id) => (id === 'cat' ? 'cat.webp' : undefined),
  )
  // The date's format depends on the device's locale, so the rest of a header line is replaced.
  // The dot doesn't match line breaks, which leaves the body intact.
  expect(text.replace(/, .*2026.*/g, ', DATE')).toBe(
    'Boris, DATE\n[Sticker]\n[cat.webp]\n\nBoris, DATE\n[File]\nTea?',
  )
})
