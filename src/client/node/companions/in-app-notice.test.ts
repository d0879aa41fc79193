/*
 * Feeds successive chat lists to the notifier through a fake watch and compares what it showed
 * with the expected lines. The order of the lists matters, since the notifier compares each with
 * what it remembers of the earlier ones.
 */
import { expect, it } from 'vitest'
import type { ChatRow } from '../../contract/types'
import { fakeChatRow } from '@test/support/fakes/chat-row'
import { type NodeNotice, startNodeInAppNotice } from './in-app-notice'

const START = 1_000_000

const row = (changes: Partial<ChatRow>) => fakeChatRow({ id: 'tea', title: 'Tea' }, changes)

/** The chat after this many new messages, of which each came a second after the one before. */
const unread = (unreadCount: number, changes: Partial<ChatRow> = {}): ChatRow => {
  // `START` is in milliseconds and message times are in microseconds: a count of 3 gives 1_003_000
  // ms, or 1_003_000_000 µs.
  const ts = (START + unreadCount * 1000) * 1000
  const lastMessage = { id: `m${unreadCount}`, kind: 'text', ts, author: 'Boris', text: 'Hello' }
  return row({ unreadCount, lastMessage, ...changes })
}

it('announces each new message of a local node once, but none of a muted or left chat', () => {
  const shown: string[] = []
  let show = (_rows: readonly ChatRow[]): void => {}
  startNodeInAppNotice({
    watchChats(onRows) {
      show = onRows
      return () => {}
    },
    show: ({ key, senderName, preview }: NodeNotice) => {
      shown.push(`${key} ${senderName}: ${preview}`)
      return true
    },
    // The clock stands still, so a mute until `START + 1` below is still active.
    now: () => START,
  })
  // This message is dated after the start, so only being in the first list keeps it quiet.
  show([unread(3)]) // These were there before the page.
  show([unread(4)])
  show([unread(4)])
  show([unread(5, { mutedUntil: START + 1 })])
  show([unread(6, { leftAt: new Date(START) })])
  show([unread(7, { lastMessage: { id: 'm7', kind: 'system', ts: (START + 7000) * 1000 } })])
  // Reading the chat brings the count down, and the next message must still be announced.
  show([unread(0)])
  show([unread(8)])
  const files = [{ name: 'rose.jpg', mime: 'image/jpeg' }]
  const photo = { id: 'm9', kind: 'text', ts: (START + 9000) * 1000, author: 'Boris', files }
  show([unread(9, { lastMessage: photo })])
  expect(shown).toEqual(['m4 Boris: Hello', 'm8 Boris: Hello', 'm9 Boris: 🖼️ rose.jpg'])
})
