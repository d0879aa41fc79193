const MAX_CHARS = 160
const KEPT_ENDING_CHARS = 40

/** Direction controls could make "gnp.exe" read as a PNG, and line breaks could hide an ending. */
const HIDDEN_CONTROLS = /[\p{Bidi_Control}\p{Cc}\u2028\u2029]/gu

/** Removes what would change the direction or the lines of the text around a name. */
export const withoutHiddenControls = (name: string): string => name.replace(HIDDEN_CONTROLS, '')

/** Prepares a sender's file name, title or tag for display. A long one loses its middle. */
export function shownFileName(name: string, maxChars = MAX_CHARS): string {
  const text = withoutHiddenControls(name)
  if (text.length <= maxChars) return text
  const ending = Math.min(KEPT_ENDING_CHARS, Math.floor(maxChars / 2))
  // A cut through a surrogate pair would leave half of a character.
  const head = text.slice(0, maxChars - ending - 1).replace(/[\uD800-\uDBFF]$/u, '')
  return `${head}…${text.slice(-ending).replace(/^[\uDC00-\uDFFF]/u, '')}`
}
