/** How much of a name chosen by someone else is shown inside a sentence. */
export const NAME_MAX_CHARS = 80

/** Collapses white space, and cuts the text to `max` code points including the ellipsis. */
export function shortLabel(text: string, max = 16): string {
  const label = text.replace(/\s+/g, ' ').trim()
  if (label.length <= max) return label
  // Two units for each code point are enough, however long the text is.
  const points = Array.from(label.slice(0, 2 * max + 1))
  if (points.length <= max) return label
  const kept = points.slice(0, Math.max(1, max - 1))
  return `${kept.join('').trimEnd()}…`
}
