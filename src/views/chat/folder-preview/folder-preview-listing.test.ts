/*
 * Builds folder trees from bare record keys, and checks the counts, paths and order that a level
 * returns.
 */
import { expect, it } from 'vitest'
import type { CollectionRecord } from '@/client/contract/types'
import { chatFolderOf, folderLevel } from './folder-preview-listing'

const recordAt = (key: string): CollectionRecord => ({
  key,
  pointer: { y: 'file', i: key },
  state: null,
  ts: 1,
  author: { id: 'did:boris', name: 'Boris' },
})

it('lists a level with the files and folders below it, and no path that leads outside', () => {
  // The key with ".." is dropped, and the backslashes become Photos/c.jpg. Photos therefore counts
  // two files at any depth and one folder, 2024.
  const keys = ['Photos/2024/a.jpg', 'Photos/../b.jpg', '\\Photos\\\\c.jpg', 'd.jpg']
  const root = chatFolderOf(keys.map(recordAt))
  const top = folderLevel(root, '', 10)
  expect(top.dirs).toEqual([{ name: 'Photos', path: 'Photos', files: 2, dirs: 1 }])
  expect(top.files.map(({ path }) => path)).toEqual(['d.jpg'])
  expect(folderLevel(root, 'Photos', 10).files.map(({ path }) => path)).toEqual(['Photos/c.jpg'])
  expect(folderLevel(root, 'gone', 10)).toEqual({ dirs: [], files: [], total: 0 })
})

it('lists the first files of a long level in order', () => {
  // 77 and 450 share no factor, so each number from 0 to 449 appears once, out of order.
  const names = Array.from({ length: 450 }, (_, at) => `${(at * 77) % 450}`.padStart(3, '0'))
  const root = chatFolderOf(names.map(recordAt))
  // Names are cut at twice the limit: limit 200 cuts at 400 names, while 400 and 600 sort only at
  // the end.
  for (const limit of [1, 200, 400, 600]) {
    const { files, total } = folderLevel(root, '', limit)
    expect(files.map(({ path }) => path)).toEqual([...names].sort().slice(0, limit))
    expect(total).toBe(450)
  }
})
