import { expect, test } from 'vitest'
import { openReader } from './support/reader'
import { inSecondTab } from './support/tab'
import { newChatRow } from '@/storage/new-chat-row'

const CHAT = 'dev:tea:1'
const ME = 'did:kiv:me'
const START = Date.now() - 60_000
const at = (second: number) => (START + second * 1000) * 1000

test('only moves the read cursor forward across two tabs, and keeps the unread count in step', async () => {
  const name = `reading-${Math.random()}`
  const here = openReader(name, ME)
  const tab = await inSecondTab<typeof import('./support/reader')>(
    '/test/browser/support/reader.ts',
  )
  const there = tab.openReader(name, ME)
  const unread = async () => (await here.db.chats.get(CHAT))?.unreadCount
  await here.db.chats.put(newChatRow(CHAT, { createdAt: new Date(START) }))
  const messages = Array.from({ length: 10 }, (_, second) => ({
    id: `m${second}`,
    chatId: CHAT,
    senderAvatarId: 'did:kiv:anna',
    type: 'text',
    content: 'tea',
    createdAt: new Date(START + second * 1000),
    ts: at(second),
    status: 'sent' as const,
  }))
  await here.db.persistMessages(messages.map((message) => ({ message })))

  expect(await here.cursors.advanceCursor(CHAT, at(5), 'm5')).toBe(true)
  expect(await unread()).toBe(4)
  // The other tab is behind. Its older position is rejected and it catches up with this tab.
  expect(there.cursors.position(CHAT)).toBe(0)
  expect(await there.cursors.advanceCursor(CHAT, at(3), 'm3')).toBe(false)
  expect(there.cursors.position(CHAT)).toBe(at(5))

  const both = [8, 7, 6].map((second, turn) =>
    (turn % 2 ? here : there).cursors.advanceCursor(CHAT, at(second), `m${second}`),
  )
  await Promise.all(both)
  expect((await here.db.getReadCursor(CHAT, ME))?.lastReadTs).toBe(at(8))
  expect(await unread()).toBe(1)

  // The other tab closes before its recount has run.
  await there.db.persistMessages([{ message: { ...messages[9]!, id: 'last' } }])
  there.cursors.queueRecount(CHAT)
  await expect.poll(async () => (await here.db.chats.get(CHAT))?.unreadStaleAt).toBeGreaterThan(0)
  there.cursors.clear()
  await here.cursors.resumeRecounts()
  await here.cursors.flushRecounts()
  expect(await here.db.chats.get(CHAT)).toMatchObject({ unreadCount: 2, unreadStaleAt: 0 })
  here.cursors.clear()
})
