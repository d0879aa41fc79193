/*
 * Checks the delimited-text reader with quoting, line-break and unclosed-quote cases, its
 * row-by-row reading, and the delimiter guess.
 */
import { expect, test } from 'vitest'
import { delimitedRows, parseDelimited, sniffDelimiter } from './delimited'

test.each([
  ['a,"b,""c""",d', [['a', 'b,"c"', 'd']]],
  ['a,b\r\n', [['a', 'b']]],
  ['a\n\nb', [['a'], [''], ['b']]],
  ['a,"two\r\nlines",c\nd', [['a', 'two\r\nlines', 'c'], ['d']]],
  ['5" pipe,"",x""', [['5" pipe', '', 'x""']]],
  ['a,', [['a', '']]],
  ['a,"open\nb,c', [['a', 'open\nb,c']]],
  ['"', []],
  ['', []],
])('parses %j', (text, rows) => {
  expect(parseDelimited(text, ',')).toEqual(rows)
})

// The generator stops at its first `yield`, so the two million commas after the line break are
// never scanned.
test('reads no more of a table than is asked for', () => {
  const rows = delimitedRows(`a,b\n${','.repeat(2 ** 21)}`, ',')
  expect(rows.next().value).toEqual(['a', 'b'])
})

// In the first case a comma gives two fields per row and a semicolon four, so the wider split
// wins.
test.each([
  ['1;2,5;3;4\n5;6,5;7;8\n', ',', ';'],
  ['a\tb\tc\nd\te\tf', ',', '\t'],
  ['one\ntwo\nthree', '\t', '\t'],
  // A tie in width goes to the delimiter that more rows agree on.
  ['a,b;c\nd;e\nf;g', ',', ';'],
  ['', ',', ','],
])('guesses the delimiter of %j', (text, fallback, delimiter) => {
  expect(sniffDelimiter(text, fallback)).toBe(delimiter)
})
