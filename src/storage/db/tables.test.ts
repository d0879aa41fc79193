import { forceCloseDatabase } from 'fake-indexeddb'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { sleep } from '@/base/sleep'
import type { MessageView } from '@/protocol/types'
import type { RawEventRow } from '../schema'
import {
  ChatTables,
  onDatabaseDeleted,
  reacquireAllDatabases,
  releaseAllDatabases,
  setDeletingHere,
} from './tables'
import { until } from '@test/support/until'

let db: ChatTables

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  db = new ChatTables(`tables-${Math.random()}`)
  await db.open()
})
afterEach(() => {
  setDeletingHere(false)
  vi.restoreAllMocks()
})

const read = () => db.chats.count()
const deleteFromOutside = () =>
  new Promise((resolve, reject) => {
    const request = indexedDB.deleteDatabase(db.name)
    request.onsuccess = resolve
    request.onerror = reject
  })
/**
 * Simulates the browser closing the connection. The cast is needed because fake-indexeddb's types
 * omit `IDBDatabase`.
 */
const lose = () => forceCloseDatabase(db.backendDB() as never)

test('does not confuse rows that share an id across tables within a transaction', async () => {
  const event = { id: 'one', chatId: 'c', envelope: '{}' } as RawEventRow
  const message = { id: 'one', chatId: 'c', content: 'Hello', pos: 1 } as MessageView
  await db.rawEvents.put(event)
  await db.messagesView.put(message)
  await db.transaction('rw', db.rawEvents, db.messagesView, async () => {
    await db.rawEvents.toCollection().modify(() => false)
    await db.messagesView.update('one', { status: 'sent' })
  })
  expect(await db.messagesView.get('one')).toMatchObject({ content: 'Hello', status: 'sent' })
})

test('reopens automatically after the connection is lost', async () => {
  lose()
  await until(() => expect(db.isOpen()).toBe(true))
  expect(db.reopening).toBe(false)
  expect(await read()).toBe(0)
})

test('tries to reopen five times, then again on the next request', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  const opened = vi.spyOn(indexedDB, 'open').mockImplementation(() => {
    throw new Error('no disk')
  })
  lose()
  await vi.advanceTimersByTimeAsync(3000)
  vi.useRealTimers()
  await until(() => expect(db.reopening).toBe(false))
  expect(opened).toHaveBeenCalledTimes(5)
  expect(logged.mock.lastCall).toMatchObject([
    '[ChatDatabase] Failed to reopen after close:',
    { message: 'no disk' },
  ])
  opened.mockRestore()
  expect(await read()).toBe(0)
})

test('stays closed after an intentional close, even if it was opening at the time', async () => {
  db.intentionalClose = true
  lose()
  await sleep(20)
  expect(db.isOpen()).toBe(false)

  db.open().catch(() => {})
  releaseAllDatabases()
  await sleep(80)
  expect([db.isOpen(), db.intentionalClose]).toEqual([false, true])
  await expect(read()).rejects.toMatchObject({ name: 'DatabaseClosedError' })

  await reacquireAllDatabases()
  expect([db.isOpen(), db.intentionalClose]).toEqual([true, false])
  expect(await read()).toBe(0)
  db.closeIntentionally({ disableAutoOpen: false })
  expect(await read()).toBe(0)
})

test('notifies listeners once per instance, and only when another window deletes the database', async () => {
  const heard = vi.fn()
  const stop = onDatabaseDeleted(heard)
  const second = new ChatTables(db.name)
  await second.open()
  await deleteFromOutside()
  expect(heard.mock.calls).toEqual([[db.name], [db.name]])
  await expect(read()).rejects.toMatchObject({ name: 'DatabaseClosedError' })

  await Promise.all([db.open(), second.open()])
  await Promise.all([db.delete(), second.delete()])
  await Promise.all([db.open(), second.open()])
  setDeletingHere(true)
  await deleteFromOutside()
  setDeletingHere(false)
  expect(heard).toHaveBeenCalledTimes(2)

  await db.open()
  await deleteFromOutside()
  expect(heard).toHaveBeenCalledTimes(3)
  stop()
})
