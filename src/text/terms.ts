/** Longest term, in UTF-16 code units. */
export const MAX_TERM_LENGTH = 64
export const MAX_TERMS_PER_MESSAGE = 512

/** A term and where it stands in the text, in UTF-16 offsets. */
export interface TokenSpan {
  token: string
  start: number
  end: number
}

// Signs that belong to the letter before them: marks, and the later parts of a Korean syllable.
const MARK = String.raw`(?!\uFE0F)[\p{M}\u1160-\u11FF]`
// The way past most text: letters that only need lower case, or a gap between words.
const LETTERS = String.raw`0-9A-Za-zА-Яа-яђ-џα-ω\u05D0-\u05EA\u0621-\u064A`
const PLAIN = new RegExp(`([${LETTERS}]+)(?!${MARK})|[\\s!-/:-@[-\`{-~]+(?!${MARK})`, 'uy')
// Ordering a long run of marks takes quadratic time; no language needs more than 30.
const CHARACTER = new RegExp(`([^](?:${MARK}){0,30})(?:${MARK})*`, 'uy')

const ALONE =
  /\p{Script=Han}|\p{Script=Hiragana}|\p{Script=Katakana}|\p{Script=Hangul}|\p{Extended_Pictographic}/u
// The variation selector after an emoji is a mark too, but no letter.
const WORD = /(?!\uFE0F)[\p{L}\p{N}\p{M}]/u

/** One spelling for all: lower case, no accents on Latin letters, "е" for "ё". */
export function normalizeText(text: string): string {
  return text
    .normalize('NFKC')
    .toLowerCase()
    .normalize('NFD')
    .replace(/(\p{Script=Latin})\p{M}+/gu, '$1')
    .normalize('NFC')
    .replaceAll('ё', 'е')
}

/** Calls `visit` for each term in order, until it answers false. */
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

  // Texts repeat their characters, and normalising is slow.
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
    const [whole, kept] = CHARACTER.exec(text) as unknown as [string, string] // fits any character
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

/** One character can become several: "№" reads "no". */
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

/** The first 512 different terms. */
export function uniqueTerms(terms: Iterable<string>): Set<string> {
  const unique = new Set<string>()
  for (const term of terms) if (unique.add(term).size === MAX_TERMS_PER_MESSAGE) break
  return unique
}

/** What is stored as a row's `terms`. */
export function indexTerms(text: string): string[] {
  const unique = new Set<string>()
  scanTokens(text, (token) => unique.add(token).size < MAX_TERMS_PER_MESSAGE)
  return [...unique]
}
