/** Maximum length of a search term, in UTF-16 code units. */
export const MAX_TERM_LENGTH = 64
export const MAX_TERMS_PER_MESSAGE = 512

/** A search term and its position in the text, as UTF-16 offsets. */
export interface TokenSpan {
  token: string
  start: number
  end: number
}

// Characters that attach to the preceding letter: combining marks, and Hangul vowels and final
// consonants.
const MARK = String.raw`(?!\uFE0F)[\p{M}\u1160-\u11FF]`
// Fast path for most text: letters that only need lowercasing, or separators between words.
const LETTERS = String.raw`0-9A-Za-zА-Яа-яђ-џα-ω\u05D0-\u05EA\u0621-\u064A`
const PLAIN = new RegExp(`([${LETTERS}]+)(?!${MARK})|[\\s!-/:-@[-\`{-~]+(?!${MARK})`, 'uy')
// Keep at most 30 marks per character: normalizing a long run is quadratic, and no language needs
// more.
const CHARACTER = new RegExp(`([^](?:${MARK}){0,30})(?:${MARK})*`, 'uy')

const ALONE =
  /\p{Script=Han}|\p{Script=Hiragana}|\p{Script=Katakana}|\p{Script=Hangul}|\p{Extended_Pictographic}/u
// The emoji variation selector (U+FE0F) is a mark too, but must not count as part of a word.
const WORD = /(?!\uFE0F)[\p{L}\p{N}\p{M}]/u

/**
 * Normalizes text for search: lowercase, no accents on Latin letters, and "ё" replaced with "е".
 */
export function normalizeText(text: string): string {
  return text
    .normalize('NFKC')
    .toLowerCase()
    .normalize('NFD')
    .replace(/(\p{Script=Latin})\p{M}+/gu, '$1')
    .normalize('NFC')
    .replaceAll('ё', 'е')
}

/** Calls `visit` for each term in order, stopping if it returns false. */
export function scanTokens(
  text: string,
  visit: (token: string, start: number, end: number) => boolean | void,
): void {
  let term = ''
  let start = 0
  let end = 0

  const join = (letters: string, from: number, to: number) => {
    if (!term) start = from
    if (term.length < MAX_TERM_LENGTH) term += letters
    end = to
  }
  const finish = (): boolean => {
    const token = term.slice(0, MAX_TERM_LENGTH)
    term = ''
    return !token || visit(token, start, end) !== false
  }

  // Cache per character, because characters repeat and normalization is slow.
  const known = new Map<string, Sign[]>()
  for (let at = 0, next = 0; at < text.length; at = next) {
    PLAIN.lastIndex = at
    const plain = PLAIN.exec(text)
    if (plain) {
      next = at + plain[0].length
      if (plain[1]) join(plain[1].toLowerCase(), at, next)
      else if (!finish()) return
      continue
    }

    CHARACTER.lastIndex = at
    const [whole, kept] = CHARACTER.exec(text) as unknown as [string, string] // always matches
    next = at + whole.length
    const signs = known.get(kept) ?? signsOf(kept)
    known.set(kept, signs)
    for (const { sign, kind } of signs) {
      if (kind === 'letter') join(sign, at, next)
      else if (!finish() || (kind === 'term' && visit(sign, at, next) === false)) return
    }
  }
  finish()
}

interface Sign {
  sign: string
  kind: 'letter' | 'term' | 'gap'
}

/**
 * Normalizes a character and classifies the result, which can be several characters: "№" becomes
 * "no".
 */
const signsOf = (character: string): Sign[] =>
  Array.from(normalizeText(character), (sign) => ({
    sign,
    kind: ALONE.test(sign) ? 'term' : WORD.test(sign) ? 'letter' : 'gap',
  }))

export function tokenizeSpans(text: string): TokenSpan[] {
  const spans: TokenSpan[] = []
  scanTokens(text, (token, start, end) => void spans.push({ token, start, end }))
  return spans
}

export const tokenize = (text: string): string[] => tokenizeSpans(text).map((span) => span.token)

/** Returns the first `MAX_TERMS_PER_MESSAGE` distinct terms. */
export function uniqueTerms(terms: Iterable<string>): Set<string> {
  const unique = new Set<string>()
  for (const term of terms) if (unique.add(term).size === MAX_TERMS_PER_MESSAGE) break
  return unique
}

/** Returns the distinct search terms of a text, as stored in a row's `terms` field. */
export function indexTerms(text: string): string[] {
  const unique = new Set<string>()
  scanTokens(text, (token) => unique.add(token).size < MAX_TERMS_PER_MESSAGE)
  return [...unique]
}
