/*
 * Compares appending 10,000 messages to `MessageCache` with the least such a list needs, an array
 * and a map from id to index. Both sides use the same prepared rows and start each list empty.
 */
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { MessageCache } from '@/chat/lists/message-cache'
import { bench } from '../bench'

const CHAT = 'dev:tea:2NEpo7TZRRrL'
const START = Date.UTC(2026, 4, 1)
/** Filling one list is too fast to time reliably, so several are filled. */
const LISTS = 20

/**
 * Every tenth message replies to the one five places earlier: message 9 to message 4, message 19
 * to message 14.
 */
const messages = Array.from({ length: 10_000 }, (_, at): MessageRow => {
  const createdAt = new Date(START + at * 1000)
  return {
    id: `message-${at}`,
    chatId: CHAT,
    senderAvatarId: `did:kiv:avatar-${at % 20}`,
    type: 'text',
    content: 'Tea?',
    createdAt,
    ts: createdAt.getTime() * 1000,
    status: 'sent',
    ...(at % 10 === 9 && { replyToId: `message-${at - 5}` }),
  }
})

export default bench({
  in: 'chromium',
  measures: [
    {
      name: '10,000 messages appended to one list, 20 times',
      atMost: 4,
      bare() {
        for (let list = 0; list < LISTS; list++) {
          const rows: MessageRow[] = []
          const places = new Map<string, number>()
          // `push` returns the new length, so one less is the row's index.
          for (const row of messages) places.set(row.id, rows.push(row) - 1)
        }
      },
      ours() {
        for (let list = 0; list < LISTS; list++) {
          const lists = new MessageCache()
          for (const row of messages) lists.insertMessage(row)
        }
      },
    },
  ],
})
