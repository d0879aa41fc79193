import type { RowPosition } from '@/stores/feed-intent'

// DOM helpers for timeline rows. Each slot element carries its message id, and the row is its last
// child. Rows far from the viewport are not in the document.

export const findSlot = (content: HTMLElement | null, messageId: string): Element | undefined =>
  content?.querySelector(`[data-slot="${CSS.escape(messageId)}"]`) ?? undefined

export const findRow = (content: HTMLElement | null, messageId: string): Element | undefined =>
  findSlot(content, messageId)?.lastElementChild ?? undefined

export const slotMessageId = (slot: Element): string => slot.getAttribute('data-slot') ?? ''

export const rowMessageId = (row: Element): string => row.parentElement?.dataset.slot ?? ''

/** Returns the id of the message whose row contains a node, or undefined outside the rows. */
export function messageIdAt(node: EventTarget | null | undefined): string | undefined {
  const element = node instanceof Text ? node.parentElement : node
  const slot = element instanceof Element && element.closest('[data-slot]')
  return slot ? slotMessageId(slot) : undefined
}

/** Whether any part of an element is inside the timeline's viewport. */
export function isInView(scroller: HTMLElement, element: Element): boolean {
  const [viewport, box] = [scroller.getBoundingClientRect(), element.getBoundingClientRect()]
  return box.bottom > viewport.top && box.top < viewport.bottom
}

/** Returns the visible rows, oldest first. */
export function rowsInView(scroller: HTMLElement, content: HTMLElement): Element[] {
  const { top, bottom } = scroller.getBoundingClientRect()
  const slots = content.children
  // Slots are in order, so binary search finds the first visible one.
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

/** Returns an element's distance from the top edge of the timeline, in pixels. */
export const offsetFromTop = (scroller: HTMLElement, element: Element): number =>
  element.getBoundingClientRect().top - scroller.getBoundingClientRect().top

/** Returns the id and offset of the first visible row. */
export function topRowPosition(
  scroller: HTMLElement | null,
  content: HTMLElement | null,
): RowPosition | undefined {
  const [row] = scroller && content ? rowsInView(scroller, content) : []
  return row && { messageId: rowMessageId(row), offset: Math.round(offsetFromTop(scroller!, row)) }
}
