import { withoutHiddenControls } from '@/base/without-hidden-controls'

const MAX_CHARS = 160
const KEPT_ENDING_CHARS = 40

/** Prepares a sender's file name, title or tag for display. A long one loses its middle. */
export function shownFileName(name: string, maxChars = MAX_CHARS): string {
  const text = withoutHiddenControls(name)
  if (text.length <= maxChars) return text
  const ending = Math.min(KEPT_ENDING_CHARS, Math.floor(maxChars / 2))
  // A cut through a surrogate pair would leave half of a character.
  const head = text.slice(0, maxChars - ending - 1).replace(/[\uD800-\uDBFF]$/u, '')
  return `${head}…${text.slice(-ending).replace(/^[\uDC00-\uDFFF]/u, '')}`
}
