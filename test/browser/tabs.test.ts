/*
 * Two browser tabs open a database of the same name, and the tests check what one tab learns of
 * the other's writes and deletion. The second tab supplies its own copy of the tables module, so
 * `there` and `heardThere` belong to that tab while `here` and `heardHere` belong to this one.
 * Events cross over asynchronously, which is why their effects are awaited with `until`.
 */
import { expect, test, vi } from 'vitest'
import { liveQuery } from '@/storage/db/live-query'
import { newChatRow } from '@/storage/new-chat-row'
import type { ChatRow } from '@/storage/schema'
import { ChatTables, onDatabaseDeleted } from '@/storage/db/tables'
import { watchTable } from '@/storage/db/watch-table'
import { inSecondTab } from './support/tab'
import { until } from '../support/until'

const chat = (id: string, name: string): ChatRow => newChatRow(id, { name, createdAt: new Date(0) })

const secondTab = () =>
  inSecondTab<typeof import('@/storage/db/tables')>('/src/storage/db/tables.ts')

test("shows another tab's writes in live queries, single reads and table events", async () => {
  const here = new ChatTables('two-tabs')
  const there = new (await secondTab()).ChatTables('two-tabs')
  await here.chats.bulkPut([chat('a', 'Anna'), chat('b', 'Boris')])
  expect((await here.chats.get('a'))?.name).toBe('Anna')

  const names = vi.fn()
  const heard = vi.fn()
  // Row "c" does not exist yet, so `bulkGet` answers undefined in its place. The later `add` must
  // rerun the query even though it found nothing there before.
  const list = liveQuery(async () => {
    const rows = await here.chats.bulkGet(['a', 'b', 'c'])
    return rows.map((row) => row?.name)
  }).subscribe(names)
  const stop = watchTable('chats', heard)
  await until(() => expect(names).toHaveBeenLastCalledWith(['Anna', 'Boris', undefined]))

  await there.chats.update('a', { name: 'Anja' })
  await until(() => expect(names).toHaveBeenLastCalledWith(['Anja', 'Boris', undefined]))
  expect((await here.chats.get('a'))?.name).toBe('Anja')
  await there.chats.add(chat('c', 'Clara'))
  await until(() => expect(names).toHaveBeenLastCalledWith(['Anja', 'Boris', 'Clara']))
  // An event carries the keys that were written. The first `bulkPut` is missing because it ran
  // before `watchTable`. Clearing the table names no keys, hence the undefined further down.
  expect(heard.mock.calls).toEqual([[['a']], [['c']]])
  await there.chats.clear()
  await until(() => expect(names).toHaveBeenLastCalledWith([undefined, undefined, undefined]))
  expect(heard).toHaveBeenLastCalledWith(undefined)

  list.unsubscribe()
  stop()
  await here.delete()
})

test('notifies a tab when another tab deletes the database, but not the deleting tab', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const tab = await secondTab()
  const here = new ChatTables('deleted')
  const there = new tab.ChatTables('deleted')
  const [heardHere, heardThere] = [vi.fn(), vi.fn()]
  const stop = onDatabaseDeleted(heardHere)
  tab.onDatabaseDeleted(heardThere)

  // IndexedDB announces a deletion to open connections, so both must be open first.
  await Promise.all([here.open(), there.open()])
  await there.delete()
  await until(() => expect(heardHere.mock.calls).toEqual([['deleted']]))
  expect(heardThere).not.toHaveBeenCalled()
  await expect(here.chats.count()).rejects.toMatchObject({ name: 'DatabaseClosedError' })

  await Promise.all([here.open(), there.open()])
  await here.delete()
  await until(() => expect(heardThere.mock.calls).toEqual([['deleted']]))
  // The count is still 1 from the first deletion: this tab's own `delete` added no call.
  expect(heardHere).toHaveBeenCalledTimes(1)
  stop()
  vi.restoreAllMocks()
})
