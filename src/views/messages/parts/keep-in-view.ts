/** Pixels. */
const TOP_GAP = 8
const BOTTOM_GAP = 120

/**
 * Notes where a message stands before its text grows or shrinks. Gives what is to be called after it:
 * the message stays where it was, or comes back into view.
 */
export function keepInView(part: Element): (hasGrown: boolean) => void {
  const timeline = part.closest('.virtual-scroll-container')
  const row = part.closest('[data-testid^="message-"]') ?? part
  const before = row.getBoundingClientRect().top

  return (hasGrown) => {
    if (!timeline) return
    const { top } = row.getBoundingClientRect()
    const room = timeline.getBoundingClientRect()
    if (hasGrown) timeline.scrollBy({ top: top - before, behavior: 'instant' })
    else if (top < room.top + TOP_GAP || top > room.bottom - BOTTOM_GAP)
      timeline.scrollBy({ top: top - room.top - TOP_GAP, behavior: 'instant' })
  }
}
