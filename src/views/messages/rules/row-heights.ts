import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { messageKindOf } from './message-kinds'

const ROW_HEIGHT_ESTIMATES = new Map([
  ['image', 262],
  ['sticker', 192],
  ['forward', 132],
  ['file', 92],
  ['avatar_introduction', 52],
])

/** Returns the height in pixels that is assumed for a row until it has been drawn and measured. */
export function estimateRowHeight({ type, content }: Pick<MessageRow, 'type' | 'content'>): number {
  if (type === 'text') return content.length < 100 ? 72 : content.length <= 300 ? 102 : 162
  return ROW_HEIGHT_ESTIMATES.get(type) ?? (messageKindOf(type) === 'system' ? 48 : 72)
}

/** A half-open range of row indices. */
export interface RowRange {
  start: number
  end: number
}

/** The number of rows that are drawn beyond each edge of the viewport. */
export const BUFFER_ROWS = 10

/**
 * Returns the rows to draw for a viewport whose top edge is `top` pixels below the first row. The
 * buffer on each side covers at least half a viewport, so that short rows leave no blank stretch.
 */
export function rangeToDraw(heights: readonly number[], top: number, height: number): RowRange {
  const indexAt = (offset: number): number => {
    let bottom = 0
    const index = heights.findIndex((each) => (bottom += each) > offset)
    return index < 0 ? heights.length - 1 : index
  }
  const first = Math.min(indexAt(top) - BUFFER_ROWS, indexAt(top - height / 2))
  const last = Math.max(indexAt(top + height) + BUFFER_ROWS, indexAt(top + 1.5 * height))
  return { start: Math.max(0, first), end: Math.min(heights.length, last + 1) }
}
