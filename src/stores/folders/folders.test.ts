/*
 * Checks the folder store against a real ChatDatabase, and the folder rules as plain functions.
 * The store tests open a device, feed it snapshots of the account's folders through receive, and
 * compare the stored names with the changes it published. Passing a device's database to a second
 * one plays a reload. The rule tests run one fixed set of chats through many folders.
 */
import { expect, it, onTestFinished } from 'vitest'
import { reactive } from 'vue'
import type { ChatRow } from '@/client/contract/types'
import type { FolderSource } from '@/collections/personal/shared-folders'
import type { FolderRecord } from '@/collections/personal/shared-folders'
import { randomUuid } from '@/base/uuid'
import { ChatDatabase } from '@/storage/database'
import type { FolderRow } from '@/storage/schema'
import { createDefaultLocalUser } from '@/storage/user/local-user'
import { until } from '@test/support/until'
import { setUpFolderStore } from '.'
import { chatsInFolder, toggleFolderCondition } from './folder-rules'

/** Opens the store on a new database, or on an earlier one, as after a reload. */
async function device(known?: ChatDatabase) {
  const db = known ?? new ChatDatabase(randomUuid())
  if (!known) await createDefaultLocalUser(db)
  // Records each publication in order; null in the second place stands for a deletion.
  const published: [string, FolderRecord | null][] = []
  const store = setUpFolderStore(db, (...change) => void published.push(change))
  onTestFinished(() => store.dispose())
  // By default a snapshot comes from one owner and storage chat, with no removals and with leave
  // to publish missing folders. A test overrides just the part it is about.
  const receive = (records: FolderRecord[], source: Partial<FolderSource> = {}) =>
    store.applyRemoteFolders(records, {
      owner: 'anna',
      storageChat: 'storage',
      mayPublishMissing: true,
      removedIds: new Map(),
      ...source,
    })
  const names = async () => (await db.chatFolders.toArray()).map(({ name }) => name)
  return { db, store, published, receive, names }
}

const work = (stamp: number, name = 'Work') => ({
  id: 'work',
  name,
  order: 10,
  conditions: [],
  stamp,
})

it('orders new folders before the system ones, and loses neither of two quick additions', async () => {
  const { store, published } = await device()
  store.initialize()
  // A reactive proxy is passed on purpose: IndexedDB cannot clone one, so the store has to unwrap
  // it before writing.
  const { id } = await store.createFolder(reactive({ name: 'A', conditions: [{ type: 'unread' }] }))
  // Three system folders and A. The wait ensures that the store has seen A before B is given its
  // order.
  await until(() => expect(store.folders.value).toHaveLength(4))
  await store.createFolder({ name: 'B' })
  await until(() =>
    expect(store.folders.value.map(({ order }) => order)).toEqual([10, 20, 9000, 9001, 9002]),
  )
  // Started together, so an update that read the list before the other had written would lose one
  // of the two chats.
  await Promise.all([store.addChatToFolder(id, 'tea'), store.addChatToFolder(id, 'cake')])
  // The trash is a system folder, and its change must not be published: the last publication is
  // still the one for A.
  await store.addChatToFolder('system-trash', 'tea')
  expect(published.at(-1)).toMatchObject([id, { includedChatIds: ['tea', 'cake'] }])
})

it('deletes a folder that the account dropped, also across a reload, but not on a switch', async () => {
  const first = await device()
  await first.receive([work(5)])
  // An empty snapshot from another owner says nothing about the folders known from the first one,
  // so Work stays.
  await first.receive([], { owner: 'second identity' })
  expect(await first.names()).toEqual(['Work'])

  // A new store on the same database has only what was stored to tell it that the account once had
  // this folder.
  const { receive, names, published } = await device(first.db)
  await receive([])
  // The folder goes without a publication, since the account already lacks it.
  expect([await names(), published]).toEqual([[], []])
  await receive([work(6, 'Edited later')])
  expect(await names()).toEqual(['Edited later'])
})

it('accepts a received folder on a timestamp tie, and resends ours once if newer', async () => {
  const { store, receive, names, published } = await device()
  await receive([work(5)])
  // Same stamp 5, so the received name wins. The two snapshots with stamp 4 are older than the
  // stored row, and together they cause a single publication of Rival.
  await receive([work(5, 'Rival')])
  await receive([work(4, 'Old')])
  await receive([work(4, 'Old')])
  expect(published).toMatchObject([['work', { name: 'Rival' }]])

  await store.deleteFolder('work')
  // The account still sends the folder after its deletion here. It must not come back, and the
  // last word published is the deletion.
  await receive([work(5, 'Rival')])
  expect([await names(), published.at(-1)]).toEqual([[], ['work', null]])
})

it('publishes the old folders of a fresh device only once it has caught up, unless removed since', async () => {
  const { db, receive, names, published } = await device()
  // Written straight to the database, so the store has no record of either folder coming from the
  // account.
  await db.chatFolders.bulkPut([work(5), { ...work(5, 'Gone'), id: 'gone' }])
  await receive([], { mayPublishMissing: false })
  expect(published).toEqual([])
  // Both folders have stamp 5. The removal at 6000 is late enough to delete 'gone', while the one
  // at 4000 is too early for 'work', which is kept and published.
  await receive([], { removedIds: new Map(Object.entries({ gone: 6000, work: 4000 })) })
  expect([await names(), published.map(([id]) => id)]).toEqual([['Work'], ['work']])
})

/**
 * Each id names the one trait that its chat is there to show; the part before the colon is its
 * pool. The mute of 'b:muted' ends at the latest time a Date can hold, so it does not run out
 * during the test.
 */
const chats = Object.entries<Partial<ChatRow>>({
  'a:unread': { unreadCount: 2 },
  'b:muted': { unreadCount: 1, mutedUntil: 8.64e15, createdBy: 'me' },
  'b:direct': { type: 'direct' },
  'b:left': { leftAt: new Date() },
  'b:trashed': {},
  'b:left pack': { leftAt: new Date(), isStickerPack: true },
  'b:storage': { isSystem: true },
  // Safe: the rules read no other fields.
}).map(([id, fields]) => ({ id, unreadCount: 0, ...fields }) as ChatRow)
const trash = { ...work(1), systemType: 'trash', includedChatIds: ['b:trashed'] }

// The first row has exclusion beat inclusion for 'b:direct', and leaving beat inclusion for
// 'b:left'. In the second, 'a:unread' fails because both conditions must hold. The last row is
// empty because the only sticker pack was left, which removes it from every list, the trash
// included.
it.each<[Partial<FolderRow>, string[]]>([
  [
    { includedChatIds: ['a:unread', 'b:direct', 'b:left'], excludedChatIds: ['b:direct'] },
    ['a:unread'],
  ],
  [{ conditions: [{ type: 'unread' }, { type: 'muted' }] }, ['b:muted']],
  [{ conditions: [{ type: 'pool', poolSlugs: ['b'] }, { type: 'read' }] }, ['b:direct']],
  [{ conditions: [{ type: 'personal' }] }, ['b:direct']],
  [{ conditions: [{ type: 'creator' }] }, ['b:muted']],
  [{ conditions: [{ type: 'future' }] }, []],
  [{ systemType: 'trash' }, ['b:left', 'b:trashed']],
  [{ systemType: 'sync' }, ['b:storage']],
  [{ systemType: 'sticker-packs' }, []],
])('a folder with %j shows %j', (fields, ids) => {
  // The trash is passed in the list of folders, because 'b:trashed' is classed by that list and
  // not by the folder being shown.
  const shown = chatsInFolder({ ...work(1), ...fields }, chats, 'me', [trash])
  expect(shown.map(({ id }) => id)).toEqual(ids)
})

it('drops the opposite of a condition that is turned on', () => {
  expect(toggleFolderCondition([{ type: 'unmuted' }], 'muted', true)).toEqual([{ type: 'muted' }])
})
