/*
 * Tests that an account ends up with exactly one storage chat, whether tabs race for it, a page is
 * cut off while making it, or several candidates are stored. The first two cases run on a test
 * client with its database, and a spy counts how often a chat is really created.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { ChatDatabase } from '@/storage/database'
import { ensureLocalUser } from '@/storage/user/local-user'
import { chooseSyncChat, ensureSyncChat, type SyncChatDeps } from './sync-chat'

async function account() {
  const anna = await ChatClient.named('Anna')
  const { db } = anna
  await ensureLocalUser(db)
  const pool = { id: 'v', slug: 'vault', name: '', serverUrl: '', poolKey: '' }
  // Adopting a chat starts from the stored vault pool. Without this row, no chat could be found
  // again after an interruption.
  await db.pools.put({ ...pool, type: 'vault', createdAt: new Date() })
  const createChat = vi.fn((poolSlug: string) => anna.create({ chatName: 'Sync', poolSlug }))
  const applyLogged = (chatId: string) => anna.service.materializeBacklog(chatId)
  const deps: SyncChatDeps = { db, ensureMailboxPool: async () => pool, applyLogged, createChat }
  return { deps, createChat, owner: anna.avatar, db }
}

it('makes one storage chat for two tabs', async () => {
  const { deps, createChat, owner, db } = await account()
  const otherTab = new ChatDatabase(db.name)
  onTestFinished(() => otherTab.close())
  // The first two calls share a database object, so `SingleFlight` joins them. The third has its
  // own object for the same database, and only the tab lock holds it back.
  const tabs = [deps, deps, { ...deps, db: otherTab }]
  const ids = await Promise.all(tabs.map((tab) => ensureSyncChat(tab, owner)))
  expect(new Set(ids).size).toBe(1)
  expect(createChat).toHaveBeenCalledOnce()
})

it('reuses the storage chat if interrupted between storing its events and applying them', async () => {
  const { deps, createChat, owner, db } = await account()
  const cut = async (slug: string) => {
    await createChat(slug)
    const events = await db.rawEvents.toArray()
    await Promise.all([db.rawEvents.clear(), db.chatIntroductions.clear()])
    // Puts the events back as logged but not applied. The error then keeps `ensureSyncChat` from
    // recording the chat's id.
    await db.saveRawEventsTracked(events.map((event) => ({ ...event, materialized: false })))
    throw new Error('cut')
  }
  await expect(ensureSyncChat({ ...deps, createChat: cut }, owner)).rejects.toThrow('cut')
  const syncChatId = await ensureSyncChat(deps, owner)
  expect(await db.seatsOf(syncChatId, owner.did)).toHaveLength(1)
  expect(createChat).toHaveBeenCalledOnce()
  // The second run adopts the chat, yet `caughtUpChatId` is set, because the first run left
  // `isMakingSyncChat` on the user's row.
  expect(await ensureLocalUser(db)).toMatchObject({ syncChatId, caughtUpChatId: syncChatId })
})

it("chooses the pool's storage chat with keys, the most events, then the oldest", () => {
  // The first three fail the filter: no keys, another pool, not a sync chat. Of the rest, 'd' has
  // fewer events, and 'c' is older than 'b'.
  const candidates = [
    { id: 'v:sync:a', hasKeys: false, events: 10 },
    { id: 'other:sync:a', hasKeys: true, events: 10 },
    { id: 'v:tea:a', hasKeys: true, events: 10 },
    { id: 'v:sync:b', hasKeys: true, events: 3, createdAt: new Date(2) },
    { id: 'v:sync:c', hasKeys: true, events: 3, createdAt: new Date(1) },
    { id: 'v:sync:d', hasKeys: true, events: 2 },
  ]
  expect(chooseSyncChat('v', candidates)).toBe('v:sync:c')
})
