/*
 * Checks lacksEarlierMessages against a chat restored at 10 whose last known activity was at 8,
 * using small numbers as millisecond timestamps.
 */
import { expect, it } from 'vitest'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { lacksEarlierMessages } from './lacks-earlier-messages'

const message = (at: number, type = 'text') => ({ createdAt: new Date(at), type }) as MessageRow
const whole = { olderBeyond: false, newerBeyond: false, max: 500 }

// A message at 5 is older than the activity at 8, so something is still lacking; one at 8 settles
// it, even if deleted. A message at 11 came after the restore and proves nothing. Where more can
// be loaded on either side, the answer is no.
it.each([
  ['nothing', [], whole, true],
  ['only who has joined', [message(8, 'avatar_introduction')], whole, true],
  ['only what was written since', [message(11)], whole, true],
  ['older messages from somebody who was away later', [message(5), message(11)], whole, true],
  ['the latest message', [message(5), message(8)], whole, false],
  ['the latest message, which was deleted', [message(5), message(8, 'deleted')], whole, false],
  ['older messages, and newer ones to load', [message(5)], { ...whole, newerBeyond: true }, false],
  ['newer messages, and older ones to load', [message(11)], { ...whole, olderBeyond: true }, false],
])('tells whether a restored chat with %s lacks messages', (_, items, bounds, lacksSome) => {
  const chat = { restoredAt: 10, activeUntil: 8 }
  expect(lacksEarlierMessages(chat, { items, bounds })).toBe(lacksSome)
})
