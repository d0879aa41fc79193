/*
 * Tests the link table and the item index together, because they depend on the same two tables:
 * removing a link takes its items along, and an item is remembered only while its link exists. The
 * cases cover summed passes, links moved to the node, one row for each state of a file, and
 * removal.
 */
import { expect, it } from 'vitest'
import { randomUuid } from '@/base/uuid'
import { ChatDatabase } from '@/storage/database'
import { FolderItemIndex, folderItemKey } from './folder-item-index'
import { FolderLinkTable, noTotals } from './folder-link-table'

/**
 * The random name gives each test a database of its own, and both classes work on that one.
 */
function makeTables() {
  const db = new ChatDatabase(`test-${randomUuid()}`)
  return { db, links: new FolderLinkTable(db), index: new FolderItemIndex(db) }
}

const ROW = { id: 'link', chatId: 'chat', folderUri: '/a', folderLabel: 'a' }
/**
 * `mtime` is part of the item key, so the same name with another `mtime` stands for an edited
 * file.
 */
const entry = (name: string, mtime = 1) => ({ name, size: 1, mtime })

it('adds up the passes of a link, and empties the rejections with new rules', async () => {
  const { links } = makeTables()
  await links.add(ROW)
  const rejections = [{ name: 'a', reason: 'onlyKinds', side: 'toChat' as const, at: 1 }]
  const run = { ...noTotals(), uploaded: 2, skipped: 1, rejections }
  await links.markRun('link', new Date(5), run)
  await links.markRun('link', new Date(6), run)
  // No link has this id, so the call must pass without an error.
  await links.markRun('gone', new Date(6), run)

  const link = await links.get('link')
  // Uploads add up to 2 + 2 = 4 and skips to 1 + 1 = 2, while the rejection reported by both
  // passes is kept once.
  expect(link).toMatchObject({
    enabled: true,
    lastRunAt: new Date(6),
    totals: { uploaded: 4, skipped: 2, blocked: 0, rejections: [] },
    recentRejections: rejections,
  })
  // The kept rejection belongs to the side `toChat`, yet new rules for the other side clear it
  // too.
  await links.setRules('link', 'toFolder', undefined)
  expect((await links.get('link'))?.recentRejections).toEqual([])
})

it('hides the links that have moved to the node', async () => {
  const { links } = makeTables()
  await links.add(ROW)
  await links.add({ ...ROW, id: 'moved' })
  await links.markMovedToNode('moved', 'node-link')
  const lists = [links.all(), links.enabledLinks(), links.forChat('chat'), links.waitingForNode()]
  for (const list of await Promise.all(lists)) expect(list.map(({ id }) => id)).toEqual(['link'])
})

it('remembers each state of a file once, beside other files of the same content', async () => {
  const { links, index } = makeTables()
  await links.add(ROW)
  const keyed = (name: string) => ({ name, key: folderItemKey(entry(name)) })
  await index.seedExisting('link', [entry('old'), entry('other')])
  await index.remember('link', { hash: 'h', ...keyed('a') })
  await index.remember('link', { hash: 'h', sentHash: 's', ...keyed('b') })
  // The key of `a` is known, so its row is replaced. `b` has the same hash under a different key
  // and therefore got a row of its own.
  await index.remember('link', { hash: 'h', ...keyed('a') })
  // Takes over the seeded row of `old`, so `forgetSeeded` below finds only `other` and returns 1.
  await index.remember('link', { hash: 'i', ...keyed('old') })
  // This row has no key yet. The next call brings the same hash with a key and completes the row
  // instead of adding a second one.
  await index.remember('link', { hash: 'w', name: 'written' })
  await index.remember('link', { hash: 'w', ...keyed('written') })

  expect(await index.forgetSeeded('link')).toBe(1)
  expect((await index.rows('link')).map(({ name }) => name).sort()).toEqual([
    'a',
    'b',
    'old',
    'written',
  ])
  const items = await index.itemsOf('link')
  expect(items.get(entry('a'))?.hash).toBe('h')
  expect(items.get(entry('a', 2))).toBeUndefined()
  expect(['h', 's', 'w', ''].map((hash) => items.hasHash(hash))).toEqual([true, true, true, false])
})

it('removes what was remembered together with the link', async () => {
  const { links, index } = makeTables()
  await links.add(ROW)
  await index.seedExisting('link', [entry('a')])
  await index.seedExisting('other', [entry('a')])
  await links.remove('link')
  // Plays a file that was still on the way when the link went: `remember` finds no link and stores
  // nothing.
  await index.remember('link', { hash: 'h', name: 'sent meanwhile' })
  expect(await links.all()).toEqual([])
  expect(await index.rows('link')).toEqual([])
  expect(await index.rows('other')).toHaveLength(1)
})
