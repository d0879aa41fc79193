/** The margin at the bottom, in pixels, within which a collapsed message counts as out of view. */
const BOTTOM_GAP = 120

/**
 * Records a message's position before it is expanded or collapsed. Returns a function to call
 * afterwards, which keeps the message in place or scrolls it back into view.
 */
export function keepInView(part: Element): (hasGrown: boolean) => void {
  const timeline = part.closest('.virtual-scroll-container')
  const row = part.closest('[data-testid^="message-"]') ?? part
  const before = row.getBoundingClientRect().top

  return (hasGrown) => {
    if (!timeline) return
    const { top } = row.getBoundingClientRect()
    const viewport = timeline.getBoundingClientRect()
    // The scroll padding keeps the message clear of the pinned bar and the floating labels.
    const topGap = parseFloat(getComputedStyle(timeline).scrollPaddingTop) || 0
    if (hasGrown) timeline.scrollBy({ top: top - before, behavior: 'instant' })
    else if (top < viewport.top + topGap || top > viewport.bottom - BOTTOM_GAP)
      timeline.scrollBy({ top: top - viewport.top - topGap, behavior: 'instant' })
  }
}
