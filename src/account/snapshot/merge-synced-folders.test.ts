/*
 * Merges pairs of devices that hold at most one folder, with the id 'work', and reduces the result
 * to one of three outcomes. In each row the local device comes first and the incoming one second.
 * The separate tests cover what the table leaves out: older snapshots and equal stamps.
 */
import { expect, test } from 'vitest'
import type { FolderRow } from '@/storage/schema'
import { mergeSyncedFolders, type SyncedFolders } from './merge-synced-folders'

const folder = (name: string, stamp?: number): FolderRow => ({
  id: 'work',
  order: 10,
  name,
  ...(stamp && { stamp }),
})
/**
 * `device()` has never known the folder, while `device(undefined, 2)` deleted it at 2.
 */
const device = (row?: FolderRow, deletedAt?: number): SyncedFolders => ({
  folders: row ? [row] : [],
  tombstones: deletedAt === undefined ? {} : { work: deletedAt },
})
const [put, removed, kept] = ['put', 'removed', 'kept']

test.each([
  ['a newer name', device(folder('Work', 1)), device(folder('Job', 2)), put],
  ['an older name', device(folder('Work', 2)), device(folder('Job', 1)), kept],
  ['a deletion after the last change', device(folder('Work', 1)), device(undefined, 2), removed],
  ['a change after the deletion', device(undefined, 1), device(folder('Work', 2)), put],
  ['the deleted version', device(undefined, 2), device(folder('Work', 2)), kept],
  ['a deletion of the same version', device(folder('Work', 2)), device(undefined, 2), removed],
  ['the same folder', device(folder('Work', 2)), device({ ...folder('Work', 2), icon: '' }), kept],
  ['an unstamped folder', device(), device(folder('Work')), put],
  ['an unstamped folder that was deleted here', device(undefined, 1), device(folder('Work')), kept],
])('merges %s', (_, local, incoming, expected) => {
  const changes = mergeSyncedFolders(local, incoming, true)
  const actual = changes.put.length ? put : changes.remove.length ? removed : kept
  expect(actual).toBe(expected)
  // A tombstone is left after a new removal, or where an earlier local deletion stood. A folder
  // that is put back must lose its tombstone.
  expect('work' in changes.tombstones).toBe(
    expected === removed || (expected === kept && !local.folders.length),
  )
})

test('takes an unstamped folder only from the latest snapshot', () => {
  expect(mergeSyncedFolders(device(), device(folder('Work')), false).put).toEqual([])
})

test('gives two devices the same result for changes with the same stamp', () => {
  const [phone, laptop] = [device(folder('Work', 1)), device(folder('Job', 1))]
  const puts = [
    mergeSyncedFolders(phone, laptop, true).put,
    mergeSyncedFolders(laptop, phone, true).put,
  ]
  // Just one device takes the other's folder, so both end up with the same name.
  expect(puts.flat()).toHaveLength(1)
})
