/*
 * Checks how a synced batch is cut into slices, by the lengths and the order of the rows that come
 * out.
 */
import { expect, it } from 'vitest'
import type { StreamType } from '@/protocol/types'
import { splitSyncSlices } from './slices'

/**
 * Timestamps run down from `count` to 1, so the rows start out newest first and only sorting can
 * put them in ascending order.
 */
const rows = (count: number, streamType: StreamType) =>
  Array.from({ length: count }, (_, at) => ({ streamType, timestamp: count - at }))

it('puts all membership events in the first slice and splits the rest by time', () => {
  const slices = splitSyncSlices([...rows(230, 'messages'), ...rows(20, 'membership')])
  expect(slices.map(({ length }) => length)).toEqual([20, 100, 100, 30])
  const times = slices.slice(1).flatMap((slice) => slice.map(({ timestamp }) => timestamp))
  expect(times).toEqual([...times].sort((a, b) => a - b))
  // Membership rows are never divided, even when they exceed the slice size of 100.
  expect(splitSyncSlices(rows(120, 'membership'))).toHaveLength(1)
})

it('returns a small batch as one unsorted slice and rejects a slice size of zero', () => {
  // 80 rows fit into one slice, so they come back in the given order, with the membership row
  // still last.
  const few = [...rows(79, 'messages'), ...rows(1, 'membership')]
  expect(splitSyncSlices(few)).toEqual([few])
  expect(splitSyncSlices([])).toEqual([])
  // With a size of zero the splitting loop would never advance.
  expect(() => splitSyncSlices(few, 0)).toThrow('размер порции должен быть положительным: 0')
})
