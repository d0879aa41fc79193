/*
 * Stores messages in a browser database, closes it, and builds the page state anew to see which
 * messages are offered for sending again. Both calls of loadPage open the same database name but
 * share no memory, so the second one knows just what was saved. The stored rows then also enter
 * the chat's list and rehydration runs once more, which must not offer a message twice.
 */
import { expect, test, vi } from 'vitest'
import { EventStore } from '@/chat/event-store'
import { LocalOps } from '@/chat/lists/local-ops'
import { MessageCache } from '@/chat/lists/message-cache'
import type { MessageView } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'

const CHAT = 'dev:tea:2NEpo7TZRRrL'
const NAME = 'unsent'

/** Creates the state of a freshly loaded page. */
async function loadPage() {
  const db = new ChatDatabase(NAME)
  const lists = new MessageCache()
  const ops = new LocalOps(new EventStore(), lists)
  await ops.rehydratePending(db)
  return { db, lists, ops }
}

/**
 * The two times differ by a factor of 1000: for at = 2, createdAt holds 2 ms and ts holds 2000.
 */
const message = (id: string, at: number, more: Partial<MessageView> = {}): MessageView => ({
  id,
  chatId: CHAT,
  senderAvatarId: 'did:kiv:me',
  type: 'text',
  content: id,
  createdAt: new Date(at),
  ts: at * 1000,
  status: 'pending',
  ...more,
})

test('restores unsent messages after a reload once each, in order, without deleted ones', async () => {
  vi.spyOn(console, 'log').mockReturnValue()
  const before = await loadPage()
  // These ids sort against their times, so an order by id would put a-second first and fail.
  await before.db.saveMessage(message('z-first', 1))
  await before.db.saveMessage(message('a-second', 2))
  await before.db.saveMessage(message('sent', 3, { status: 'sent' }))
  await before.db.saveMessage(message('deleted', 4))
  const deletion = { type: 'message_delete', targetMessageId: 'deleted', content: '' }
  await before.db.saveMessage(message('deletion', 5, deletion))
  before.db.close()

  const { db, lists, ops } = await loadPage()
  const offered = () => ops.getMessagesForRetry().map(({ id }) => id)
  expect(offered()).toEqual(['z-first', 'a-second'])
  // Includes deleted rows, so that the list holds one which must still not be offered.
  const rows = await db.getChatMessageViews(CHAT, { includeDeleted: true })
  lists.getOrCreate(CHAT).applyWindow(rows, { olderBeyond: false, newerBeyond: false })
  await ops.rehydratePending(db)
  expect(offered()).toEqual(['z-first', 'a-second'])
  const listed = lists.get(CHAT)?.items.map(({ id }) => id)
  expect(listed).toEqual(['z-first', 'a-second', 'sent', 'deleted'])
  await db.delete()
  vi.restoreAllMocks()
})
