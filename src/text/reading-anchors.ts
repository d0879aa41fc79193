// A reading anchor is an empty element that marks an offset of the source text in the rendered
// text. Readers use anchors to map a scroll position to an offset and back, at any window width.

export const ANCHOR_STEP = 100
export const ANCHOR_ATTRIBUTE = 'data-kiv-anchor'

/** Returns the last anchor offset of a text of this length, or 0 if the text has no anchors. */
export const largestAnchor = (length: number): number =>
  Math.max(0, Math.ceil(length / ANCHOR_STEP) - 1) * ANCHOR_STEP

/** Returns the anchor offsets that lie strictly between `start` and `end`. */
export function anchorOffsets(end: number, start = 0): number[] {
  const offsets: number[] = []
  for (let at = largestAnchor(start + 1) + ANCHOR_STEP; at < end; at += ANCHOR_STEP)
    offsets.push(at)
  return offsets
}

export const anchorSpan = (offset: number): string =>
  `<span ${ANCHOR_ATTRIBUTE}="${offset}"></span>`

/** Moves an index that points into the middle of a surrogate pair to the end of that pair. */
export const characterBoundary = (text: string, index: number): number =>
  (text.codePointAt(index - 1) ?? 0) > 0xffff ? index + 1 : index
