import type { MessageView } from '@/protocol/types'
import { MessageSearchEngine } from '@/search/engine'
import { MessageSearchIndex } from '@/search/message-index'
import { ChatDatabase } from '@/storage/database'

export const LARGE_CHAT_ID = 'dev:large:2NEpo7TZRRrL'
const OTHER = 'dev:other:2NEpo7TZRRrL'
const START = Date.UTC(2026, 4, 1)
const WORDS = 'утро дождь поезд билет письмо сад coffee river window evening garden letter'.split(
  ' ',
)

/** Builds the nth message. "чай" occurs in half of the messages, "самовар" in one of a thousand. */
const message = (at: number): MessageView => ({
  // Real ids are random, so consecutive messages are not adjacent in the table.
  id: `${(at * 2654435761) % 2 ** 32}-${at}`,
  chatId: at % 2 ? LARGE_CHAT_ID : OTHER,
  senderAvatarId: `did:kiv:avatar-${at % 20}`,
  type: 'text',
  content: [
    ...Array.from({ length: 10 }, (_, word) => WORDS[(at * 7 + word * word) % WORDS.length]),
    ...(at % 4 < 2 ? ['чай'] : []),
    ...(at % 1000 === 0 ? ['самовар'] : []),
  ].join(' '),
  createdAt: new Date(START + at * 1000),
  ts: (START + at * 1000) * 1000,
  status: 'sent',
})

/** Stores and indexes `count` messages. Every second one is in the chat `LARGE_CHAT_ID`. */
export async function storeSearchableMessages(count: number) {
  const db = new ChatDatabase('bench-search')
  const index = new MessageSearchIndex(db)
  for (let start = 0; start < count; start += 1000)
    await db.messagesView.bulkPut(Array.from({ length: 1000 }, (_, at) => message(start + at)))
  await index.sweepAll()
  return { db, index, engine: new MessageSearchEngine(db) }
}
