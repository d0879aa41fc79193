import type { RowPosition } from '@/stores/intent'

// Where rows stand on the screen. A slot carries the id of its row, which is its last child.

export const slotOf = (content: HTMLElement | null, messageId: string): Element | undefined =>
  content?.querySelector(`[data-slot="${CSS.escape(messageId)}"]`) ?? undefined

export const rowOf = (content: HTMLElement | null, messageId: string): Element | undefined =>
  slotOf(content, messageId)?.lastElementChild ?? undefined

export const idOf = (row: Element): string => row.parentElement?.dataset.slot ?? ''

/** The rows in view, the oldest first. */
export function rowsInView(scroller: HTMLElement, content: HTMLElement): Element[] {
  const { top, bottom } = scroller.getBoundingClientRect()
  const slots = content.children
  // They lie in order: the first one is found by halving.
  let first = 0
  for (let end = slots.length; first < end;) {
    const middle = (first + end) >> 1
    if (slots[middle]!.getBoundingClientRect().bottom > top) end = middle
    else first = middle + 1
  }
  const rows: Element[] = []
  for (let at = first; at < slots.length; at++) {
    if (slots[at]!.getBoundingClientRect().top >= bottom) break
    rows.push(slots[at]!.lastElementChild!)
  }
  return rows
}

/** Pixels from the top edge of the timeline. */
export const offsetIn = (scroller: HTMLElement, element: Element): number =>
  element.getBoundingClientRect().top - scroller.getBoundingClientRect().top

/** The first row in view. */
export function topPosition(
  scroller: HTMLElement | null,
  content: HTMLElement | null,
): RowPosition | undefined {
  const [row] = scroller && content ? rowsInView(scroller, content) : []
  return row && { messageId: idOf(row), offset: Math.round(offsetIn(scroller!, row)) }
}
