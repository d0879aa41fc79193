import { firstGrapheme } from './first-grapheme'

/** Georgian names do not begin with a capital, and few fonts have these letters. */
const GEORGIAN_CAPITAL = /[\u{1C90}-\u{1CBF}]/u

/**
 * Returns the first visible character of a name in upper case, or "?" if it has none. A name can begin
 * with characters that only change the direction of the text.
 */
export function initialOf(name: string): string {
  const first = firstGrapheme(name.replace(/^[\p{C}\p{Z}]+/u, '')) ?? '?'
  const capital = first.toUpperCase()
  return GEORGIAN_CAPITAL.test(capital) ? first : capital
}
