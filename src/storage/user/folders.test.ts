/*
 * Tests how folders are stamped, merged with the account's copies and deleted. Each test opens a
 * database of its own and creates the local user, whose row holds the tombstones. Folders from the
 * account come in through `arrive`, local changes through the database's methods.
 */
import { beforeEach, expect, it } from 'vitest'
import { ChatDatabase } from '../database'
import type { FolderRow } from '../schema'
import { mergeAccountFolders } from './merge-account-folders'

/**
 * About 11.6 days (1e9 ms) ahead of the clock, so a later stamp must come from adding 1 to the
 * newest known one, not from the current time.
 */
const AHEAD = Date.now() + 1e9
const work: FolderRow = { id: 'work', name: 'Work', order: 1, isSystem: false }

let count = 0
let db: ChatDatabase
beforeEach(async () => {
  db = new ChatDatabase(`folders-${++count}`)
  await db.ensureLocalUser()
})

/** Merges a folder of the account, and returns whether this device has a later version. */
async function arrive(folder: FolderRow): Promise<boolean> {
  const { outdated } = await mergeAccountFolders(db, 'account', [folder], new Map())
  return outdated.length > 0
}

const stamp = async () => (await db.chatFolders.get('work'))?.stamp

it('stamps a local change higher than every version seen so far', async () => {
  await db.putUserFolder(work)
  expect(await stamp()).toBeGreaterThan(AHEAD - 2e9)
  await arrive({ ...work, stamp: AHEAD })
  await db.putUserFolder(work)
  expect(await stamp()).toBe(AHEAD + 1)
  await db.updateUserFolder('work', { name: 'Job' })
  expect(await db.chatFolders.get('work')).toMatchObject({ name: 'Job', stamp: AHEAD + 2 })
  await db.updateUserFolder('other', { name: 'Job' })
  expect(await db.chatFolders.count()).toBe(1)
})

it("rejects the account's folder if the stored one or its tombstone is newer", async () => {
  expect(await arrive({ ...work, stamp: AHEAD })).toBe(false)
  expect(await arrive({ ...work, name: 'Old', stamp: AHEAD - 1 })).toBe(true)
  expect(await db.chatFolders.get('work')).toMatchObject({ name: 'Work', stamp: AHEAD })
  // The tombstone gets AHEAD + 1, one above the stored stamp. It therefore beats the copy at AHEAD
  // and loses to the one at AHEAD + 2.
  await db.deleteUserFolder('work')
  expect(await arrive({ ...work, stamp: AHEAD })).toBe(true)
  expect(await stamp()).toBeUndefined()
  expect(await arrive({ ...work, stamp: AHEAD + 2 })).toBe(false)
  expect(await stamp()).toBe(AHEAD + 2)
})

it('leaves no tombstone when a system folder is deleted', async () => {
  await db.chatFolders.add({ ...work, isSystem: true, stamp: 5 })
  await db.deleteUserFolder('work')
  expect(await db.chatFolders.count()).toBe(0)
  expect((await db.ensureLocalUser()).folderTombstones).toBeUndefined()
})
