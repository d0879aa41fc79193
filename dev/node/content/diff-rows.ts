import { isDeepStrictEqual } from 'node:util'
import { isFrame, type Frame } from '../frame'

interface Row extends Frame {
  id: string
}

/** Returns the rows if each has an id of its own, and undefined otherwise. */
export function readRows(value: unknown): Row[] | undefined {
  if (!Array.isArray(value)) return undefined
  const isRow = (row: unknown): row is Row => isFrame(row) && typeof row.id === 'string' && !!row.id
  if (!value.every(isRow)) return undefined
  return new Set(value.map(({ id }) => id)).size === value.length ? value : undefined
}

/** Returns the operations that turn the old rows into the new ones, in their order. */
export function diffRows(before: readonly Row[], after: readonly Row[]): Frame[] {
  const places = new Map(before.map((row, index) => [row.id, index]))
  const staying = new Set(longestRising(after.map(({ id }) => places.get(id) ?? -1)))
  const kept = after.filter((_, index) => staying.has(index))
  const keptIds = new Set(kept.map(({ id }) => id))

  const ops: Frame[] = []
  const gone = before.filter(({ id }) => !keptIds.has(id)).map(({ id }) => id)
  if (gone.length > 0) ops.push({ op: 'remove', ids: gone })
  const changed = kept.filter((row) => !isDeepStrictEqual(row, before[places.get(row.id)!]))
  if (changed.length > 0) ops.push({ op: 'replace', rows: changed })

  for (let from = 0; from < after.length; from++) {
    if (staying.has(from)) continue
    let to = from
    while (to < after.length && !staying.has(to)) to++
    const rows = after.slice(from, to)
    if (from > 0 && to === after.length) ops.push({ op: 'append', rows })
    else ops.push({ op: 'range', rows, ...(from > 0 && { after: after[from - 1]!.id }) })
    from = to
  }
  return ops
}

/** Returns the indexes of the longest run of rising values, leaving out negative ones. */
function longestRising(values: readonly number[]): number[] {
  /** For each length, the index at which the run with the smallest last value ends. */
  const ends: number[] = []
  const previous: number[] = []
  values.forEach((value, index) => {
    if (value < 0) return
    let low = 0
    let high = ends.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (values[ends[middle]!]! < value) low = middle + 1
      else high = middle
    }
    previous[index] = low > 0 ? ends[low - 1]! : -1
    ends[low] = index
  })
  const run: number[] = []
  for (let index = ends.at(-1) ?? -1; index >= 0; index = previous[index]!) run.push(index)
  return run.toReversed()
}
