/*
 * Checks charset detection on raw byte sequences together with the text they decode to, then the
 * parsing of MIME types and their parameters.
 */
import { expect, test } from 'vitest'
import { contentTypeCharset, decodeTextBytes, isTextMime, sniffCharset } from './charset'

const utf8 = (text: string) => [...new TextEncoder().encode(text)]

// The two truncated cases differ in what precedes the last byte. Seven of the eight bytes of "Да😀"
// still count as UTF-8 because whole Cyrillic letters come first, while "café" has only ASCII
// before 0xe9 and is taken as Latin-1. Six high bytes in a row reach the windows-1251 threshold of
// three; "cé è" has runs of one.
test.each<[string, number[], string, boolean, string]>([
  ['UTF-8', utf8('Привет'), 'utf-8', true, 'Привет'],
  ['plain ASCII', utf8('hello'), 'utf-8', true, 'hello'],
  ['a UTF-8 mark', [0xef, 0xbb, 0xbf, 0x41], 'utf-8', true, 'A'],
  ['a UTF-16 mark', [0xff, 0xfe, 0x1f, 0x04], 'utf-16le', true, 'П'],
  ['the other UTF-16 mark', [0xfe, 0xff, 0x04, 0x1f], 'utf-16be', true, 'П'],
  ['windows-1251', [0xcf, 0xf0, 0xe8, 0xe2, 0xe5, 0xf2], 'windows-1251', false, 'Привет'],
  ['single accented letters', [0x63, 0xe9, 0x20, 0xe8], 'iso-8859-1', false, 'cé è'],
  ['UTF-8 cut inside its last letter', utf8('Да😀').slice(0, -1), 'utf-8', true, 'Да\uFFFD'],
  [
    'Latin-1 that ends in an accented letter',
    [0x63, 0x61, 0x66, 0xe9],
    'iso-8859-1',
    false,
    'café',
  ],
])('detects and decodes %s', (_, codes, charset, proven, text) => {
  const bytes = new Uint8Array(codes)
  expect(sniffCharset(bytes)).toEqual({ charset, proven })
  expect(decodeTextBytes(bytes)).toBe(text)
})

test('empty input has no charset and decodes to an empty string', () => {
  // Without the early return, zero bytes would pass as valid UTF-8.
  expect(sniffCharset(new Uint8Array())).toBeNull()
  expect(decodeTextBytes(new Uint8Array())).toBe('')
})

test('recognizes text MIME types and reads their charset parameter', () => {
  const types = ['Text/Plain; charset=X', 'image/svg+xml', 'application/json', 'image/png', '']
  expect(types.map(isTextMime)).toEqual([true, true, true, false, false])
  expect(contentTypeCharset('text/plain; format=flowed; Charset="UTF-8"')).toBe('utf-8')
  expect(contentTypeCharset('text/plain;charset=KOI8-R')).toBe('koi8-r')
  expect(contentTypeCharset('text/plain')).toBeNull()
})
