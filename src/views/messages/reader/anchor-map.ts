import { ANCHOR_ATTRIBUTE } from '@/text/reading-anchors'

/** Maps each reading anchor's number to its distance from the top of the text, in pixels. */
export type AnchorMap = ReadonlyMap<number, number>

/** Measures the anchors under `root`, relative to the nearest positioned ancestor. */
export const measureAnchors = (root: Element): AnchorMap =>
  new Map(
    Array.from(root.querySelectorAll<HTMLElement>(`[${ANCHOR_ATTRIBUTE}]`), (anchor) => [
      Number(anchor.getAttribute(ANCHOR_ATTRIBUTE)),
      anchor.offsetTop,
    ]),
  )

/** Returns the lowest anchor at or above a scroll offset; of several on one line, the largest. */
export function anchorAtScroll(anchors: AnchorMap, offset: number): number | undefined {
  let found: number | undefined
  let foundTop = -1
  for (const [anchor, top] of anchors) {
    if (top > offset || top < foundTop) continue
    if (top > foundTop || anchor > found!) [found, foundTop] = [anchor, top]
  }
  return found
}

/** Returns the top of the anchor `spot`, or else of the nearest anchor before it. */
export function anchorPosition(anchors: AnchorMap, spot: number): number | undefined {
  let nearest = -1
  for (const anchor of anchors.keys()) if (anchor <= spot && anchor > nearest) nearest = anchor
  return anchors.get(nearest)
}
