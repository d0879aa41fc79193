/*
 * Checks the order and counts of folder listings, the depth limit of the tree, and dates out of
 * range.
 */
import { expect, test } from 'vitest'
import { fileDateText } from './file-date'
import { groupByFolder } from '../group-by-folder'
import { folderListing } from './folder-listing'

/**
 * Equal sizes fall back to the name, so `ab.txt` precedes `e.txt`. The time `yesterday` is no
 * number and sorts as 0.
 */
const ENTRIES = [
  { key: 'e.txt', state: { z: 5, mt: 3 } },
  { key: 'a/b/c.txt', state: {} },
  { key: 'a/d.txt', state: null },
  { key: 'ab.txt', state: { z: 5, mt: 'yesterday' } },
  { key: 'f.txt', state: { z: 9, mt: 1 } },
]

test.each([
  [[], 'name', ['a 2', 'ab.txt', 'e.txt', 'f.txt']],
  [[], 'size', ['a 2', 'f.txt', 'ab.txt', 'e.txt']],
  [[], 'date', ['a 2', 'e.txt', 'f.txt', 'ab.txt']],
  [['a'], 'name', ['b 1', 'd.txt']],
] as const)('lists the folder %j by %s, subfolders first', (path, sort, expected) => {
  const root = groupByFolder(ENTRIES.map((entry) => [entry.key, entry]))
  const rows = folderListing(root, path, sort, 'en')
  expect(rows.map((row) => ('count' in row ? `${row.name} ${row.count}` : row.name))).toEqual(
    expected,
  )
})

// Each path makes at most 64 folders, so 50 paths make 3200, below the limit of 5000.
test('a path of a thousand levels costs no more than its name', () => {
  const path = (at: number) => `${at}${'/a'.repeat(1000)}`
  const root = groupByFolder(Array.from({ length: 50 }, (_, at) => [path(at), at]))
  expect(root.fileCount).toBe(50)
  expect(root.folderCount).toBeLessThan(50 * 100)
})

// A `Date` ends at 8.64e15 milliseconds.
test('an entry whose time is beyond any date shows no date', () => {
  expect(fileDateText(1e30)).toBeUndefined()
})
