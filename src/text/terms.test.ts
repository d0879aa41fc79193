/*
 * Checks how text is cut into search terms, where each term lies in the original, and how many
 * distinct ones are kept. The last test compares the tokenizer's shortcut for plain letters with
 * the full normalization.
 */
import { expect, test } from 'vitest'
import { indexTerms, normalizeText, tokenize, tokenizeSpans, uniqueTerms } from './terms'

test.each([
  ['accents of Latin letters do not count', 'Café CAFE cafe\u0301', 'cafe cafe cafe'],
  ['yo is ye, short i stays', 'Ёлка е\u0308лка йод иод', 'елка елка йод иод'],
  ['letters in two parts are found by the typed one', 'и\u0306од Й', 'йод й'],
  ['so are Korean syllables in parts', '한국'.normalize('NFD'), '한 국'],
  ['hyphens, dots and apostrophes end a word', "well-known v2.0 don't", 'well known v2 0 don t'],
  ['each Chinese or Japanese character is a term', 'go東京ひat', 'go 東 京 ひ at'],
  ['joiners and skin tones are left out', 'a👍🏽b 👩‍💻❤️', 'a 👍 b 👩 💻 ❤'],
  ['one character may become a word', '№5 ™ ﬁn', 'no5 tm fin'],
  ['one character may become two words', '½', '1 2'],
  ['nothing to find', ' -!? \u200D', ''],
])('tokenize: %s', (_, text, terms) => {
  expect(tokenize(text).join(' ')).toBe(terms)
})

test('token spans are offsets into the original text', () => {
  const text = '😀 Cafe\u0301! ' + 'x'.repeat(100)
  // The emoji takes two units, so "Cafe" with its accent spans 3 to 8 and the long word 10 to 110.
  const spans = tokenizeSpans(text)
  expect(spans.map(({ start, end }) => text.slice(start, end))).toEqual([
    '😀',
    'Cafe\u0301',
    'x'.repeat(100),
  ])
  // Only the token is cut to 64 units; its span still covers all 100 letters.
  expect(spans[2]?.token).toBe('x'.repeat(64))
})

test('keeps only the first 512 distinct terms', () => {
  const words = Array.from({ length: 600 }, (_, n) => `w${n}`)
  // The repeated w0 must not use up places, so the last term kept is w511.
  const text = `w0 w0 ${words.join(' ')}`
  expect(indexTerms(text)).toEqual(words.slice(0, 512))
  expect([...uniqueTerms(tokenize(text))]).toEqual(indexTerms(text))
})

test('tokenizing a single letter matches normalizeText in every alphabet', () => {
  for (let code = 0x30; code < 0x1100; code++) {
    const letter = String.fromCharCode(code)
    if (!/[\p{Ll}\p{Lu}\p{Lo}\p{Nd}]/u.test(letter)) continue
    // Normalizing may yield spaces or signs, which are never part of a term, so they are dropped
    // before comparing.
    const normal = normalizeText(letter).replace(/[^\p{L}\p{M}\p{N}]/gu, '')
    expect(tokenize(letter).join('')).toBe(normal)
  }
})
