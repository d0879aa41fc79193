import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { sortByOrderKey } from '@/storage/messages/order'
import type { Box } from '../../menus/placement'
import { isSelectable } from '../rules/message-kinds'

const EDGE_BAND_PX = 28

/** Returns how far a sweep scrolls the timeline per frame while the pointer is at height `y`. */
export function edgeScrollStep(y: number, { top, bottom }: Pick<Box, 'top' | 'bottom'>): number {
  const speed = (depth: number) => (depth < 0 ? 0 : Math.min(24, Math.max(2, depth / 3)))
  return speed(y - bottom + EDGE_BAND_PX) - speed(top + EDGE_BAND_PX - y)
}

/**
 * The rows that a selection sweep can cover. Rows that leave the loaded window during a long sweep
 * are remembered, so that they stay selected.
 */
export class SweptRows {
  #known: readonly MessageRow[]
  #loaded: readonly MessageRow[]

  /**
   * Anchors a sweep at the pressed row, or at the nearest selectable one, looking in the sweep's
   * direction first. Returns undefined if no row is selectable.
   */
  static from(
    rows: readonly MessageRow[],
    pressedId: string,
    towards: 'older' | 'newer',
  ): SweptRows | undefined {
    const at = rows.findIndex(({ id }) => id === pressedId)
    if (at < 0) return undefined
    const older = rows.slice(0, at + 1).findLast(isSelectable)
    const newer = rows.slice(at).find(isSelectable)
    const anchor = towards === 'older' ? (older ?? newer) : (newer ?? older)
    return anchor && new SweptRows(rows, anchor.id)
  }

  private constructor(
    rows: readonly MessageRow[],
    private readonly anchorId: string,
  ) {
    this.#known = this.#loaded = rows
  }

  /** Returns the ids of the selectable rows from the anchor to a row, oldest first. */
  rangeTo(targetId: string, loaded: readonly MessageRow[]): string[] {
    if (loaded !== this.#loaded) this.#remember(loaded)
    const [anchor = 0, target = -1] = [this.anchorId, targetId].map((wanted) =>
      this.#known.findIndex(({ id }) => id === wanted),
    )
    const end = target < 0 ? anchor : target
    return this.#known
      .slice(Math.min(anchor, end), Math.max(anchor, end) + 1)
      .filter(isSelectable)
      .map(({ id }) => id)
  }

  #remember(loaded: readonly MessageRow[]): void {
    const known = [...new Map([...this.#known, ...loaded].map((row) => [row.id, row])).values()]
    sortByOrderKey(known)
    this.#known = known
    this.#loaded = loaded
  }
}
