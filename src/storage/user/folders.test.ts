import { beforeEach, expect, it } from 'vitest'
import { ChatDatabase } from '../database'
import type { FolderRow } from '../schema'

const AHEAD = Date.now() + 1e9
const work: FolderRow = { id: 'work', name: 'Work', order: 1, isSystem: false }

let count = 0
let db: ChatDatabase
beforeEach(async () => {
  db = new ChatDatabase(`folders-${++count}`)
  await db.ensureLocalUser()
})

const stamp = async () => (await db.chatFolders.get('work'))?.stamp

it('stamps a local change higher than every version seen so far', async () => {
  await db.putUserFolder(work)
  expect(await stamp()).toBeGreaterThan(AHEAD - 2e9)
  expect(await db.applyRemoteFolder({ ...work, stamp: AHEAD })).toBe(true)
  await db.putUserFolder(work)
  expect(await stamp()).toBe(AHEAD + 1)
  await db.updateUserFolder('work', { name: 'Job' })
  expect(await db.chatFolders.get('work')).toMatchObject({ name: 'Job', stamp: AHEAD + 2 })
  await db.updateUserFolder('other', { name: 'Job' })
  expect(await db.chatFolders.count()).toBe(1)
})

it('accepts a remote folder only if it is newer than the stored folder or its tombstone', async () => {
  expect(await db.applyRemoteFolder(work)).toBe(false)
  expect(await db.applyRemoteFolder({ ...work, stamp: AHEAD })).toBe(true)
  expect(await db.applyRemoteFolder({ ...work, name: 'Old', stamp: AHEAD })).toBe(false)
  await db.deleteUserFolder('work')
  expect(await db.applyRemoteFolder({ ...work, stamp: AHEAD + 1 })).toBe(false)
  expect(await stamp()).toBeUndefined()
  expect(await db.applyRemoteFolder({ ...work, stamp: AHEAD + 2 })).toBe(true)
})

it('leaves no tombstone when a system folder is deleted', async () => {
  await db.chatFolders.add({ ...work, isSystem: true, stamp: 5 })
  await db.deleteUserFolder('work')
  expect(await db.chatFolders.count()).toBe(0)
  expect((await db.ensureLocalUser()).folderTombstones).toBeUndefined()
})
