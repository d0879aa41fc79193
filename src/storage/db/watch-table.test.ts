import { expect, test, vi } from 'vitest'
import { ChatTables } from './tables'
import { watchTable } from './watch-table'

test('reports the changed keys from any database until unsubscribed', async () => {
  const dbs = [new ChatTables('watched'), new ChatTables('watched/too')]
  await Promise.all(dbs.map((db) => db.open()))
  const broken = watchTable('searchMeta', () => {
    throw new Error('a listener that fails')
  })
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  const heard = vi.fn()
  const stop = watchTable('searchMeta', heard)

  for (const db of dbs) await db.searchMeta.bulkPut([{ key: 'a' }, { key: 'b' }])
  await dbs[0]!.chats.clear()
  expect(heard.mock.calls).toEqual([[['a', 'b']], [['a', 'b']]])
  const failures = logged.mock.calls.filter(([text]) => String(text).startsWith('[watchTable]'))
  expect(failures).toHaveLength(2)
  broken()

  await dbs[0]!.searchMeta.clear()
  expect(heard).toHaveBeenLastCalledWith(undefined)
  stop()
  await dbs[0]!.searchMeta.put({ key: 'c' })
  expect(heard).toHaveBeenCalledTimes(3)
})
