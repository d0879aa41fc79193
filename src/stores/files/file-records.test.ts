/*
 * Takes one FileRecords through two overlapping holds, a change of rows and both releases, against
 * rows kept in a map.
 */
import { expect, it, vi } from 'vitest'
import { fileRow } from '@test/support/files/file-row'
import { until } from '@test/support/until'
import { Listeners } from '@/base/listeners'
import { FileRecords } from './file-records'

it('reads held files in one query, replaces only changed records, and stops with its last holder', async () => {
  const rows = new Map(['a', 'b'].map((id) => [id, fileRow({ id, chatId: 'tea' })]))
  const changes = new Listeners<[ids?: string[]]>('changes')
  // Each read returns fresh clones, so an unchanged record can keep its identity only through the
  // comparison of contents.
  const readRows = vi.fn(async (ids: string[]) => ids.map((id) => structuredClone(rows.get(id))))
  const stopWatching = vi.fn()
  const records = new FileRecords({
    readRows,
    watchRows: (listener) => stopWatching.mockImplementation(changes.add(listener)),
    toRecord: (row) => row,
  })

  const [releaseList, releaseRow] = [records.hold(['a', 'b', 'late']), records.hold(['a', 'a'])]
  await until(() => expect(records.isLoaded('late')).toBe(true))
  // Both holds run before the queued read, and the second adds no new id.
  expect(readRows.mock.calls).toEqual([[['a', 'b', 'late']]])
  expect(records.get('late')).toBeUndefined()

  const unchanged = records.get('a')
  rows
    .set('b', { ...rows.get('b')!, downloadedChunks: 7 })
    .set('late', fileRow({ id: 'late', chatId: 'tea' }))
  changes.emit()
  await until(() => expect(records.get('b')?.downloadedChunks).toBe(7))
  expect(records.get('late')).toBeDefined()
  expect(records.get('a')).toBe(unchanged)

  releaseList()
  // A repeated release must do nothing: a has two holds, and counting this call would take it from
  // 1 to 0.
  releaseList()
  expect([records.get('a'), records.get('b')]).toEqual([unchanged, undefined])
  expect(stopWatching).not.toHaveBeenCalled()
  releaseRow()
  expect(stopWatching).toHaveBeenCalledOnce()
})
