/*
 * Times 1,000 messages that arrive one at a time for a chat with 5,000 stored unread ones, first
 * as two plain row writes each, then through storage and the read cursors. Both runs share one
 * database, so each begins by restoring the same starting rows. A message's number of seconds
 * fixes its id, order and time.
 */
import { ReadCursorManager } from '@/chat/signals/cursors'
import type { MessageView } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import { newChatRow } from '@/storage/new-chat-row'
import { bench } from '../bench'

const CHAT = 'dev:tea:2NEpo7TZRRrL'
const ME = 'did:kiv:me'
const START = Date.UTC(2025, 4, 1)
const LIVE = 1000

const message = (second: number): MessageView => ({
  id: `m${second}`,
  chatId: CHAT,
  senderAvatarId: 'did:kiv:anna',
  type: 'text',
  content: 'Tea is ready, and the rain has stopped.',
  createdAt: new Date(START + second * 1000),
  ts: (START + second * 1000) * 1000,
  status: 'sent',
})

const chat = newChatRow(CHAT, { name: 'Tea', createdAt: new Date(START) })

/**
 * These take seconds 1 to 5,000, after the cursor that is set at second 0. Live messages take
 * 10,000 to 10,999, so they are newer and no ids clash.
 */
const unread = Array.from({ length: 5000 }, (_, second) => ({ message: message(second + 1) }))
const db = new ChatDatabase('bench-unread')

/** Passes messages one by one to the callback and returns the total milliseconds. */
async function arriving(take: (arrived: MessageView) => Promise<unknown>): Promise<number> {
  const start = performance.now()
  for (let second = 0; second < LIVE; second++) await take(message(10_000 + second))
  return performance.now() - start
}

async function emptied(): Promise<void> {
  await db.messagesView.clear()
  await db.chats.put(chat)
  await db.persistMessages(unread)
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: '1,000 live messages for a closed chat that has 5,000 unread',
      atMost: 3,
      async bare() {
        await emptied()
        return arriving((row) =>
          db.transaction('rw', db.messagesView, db.chats, () =>
            Promise.all([
              db.messagesView.put(row),
              db.chats.put({ ...chat, lastMessageId: row.id }),
            ]),
          ),
        )
      },
      async ours() {
        await emptied()
        const cursors = new ReadCursorManager()
        cursors.init(db, { current: () => ({ id: 'avatar', did: ME, name: '' }) })
        await cursors.advanceCursor(CHAT, START * 1000, '')
        // The final recount belongs to the measured work, so this clock replaces the time that
        // `arriving` returns.
        const start = performance.now()
        await arriving(async (row) => {
          await db.persistMessages([{ message: row }])
          await cursors.handleNewMessage(row)
        })
        const count = await cursors.recountChat(CHAT)
        const taken = performance.now() - start
        // Expects 5,000 + 1,000 = 6,000, so a run that miscounts fails instead of giving a time.
        if (count !== unread.length + LIVE) throw new Error(`counted ${count}`)
        cursors.clear()
        return taken
      },
    },
  ],
})
