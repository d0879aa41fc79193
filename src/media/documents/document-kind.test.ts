/*
 * Checks which reading a file gets from its type and name together, and that a PDF is recognised
 * despite case, spaces and parameters.
 */
import { expect, test } from 'vitest'
import { documentKindOf, isPdfMime } from './document-kind'

// A TypeScript name wins over any type, even `video/mp2t`. Otherwise a type that is neither text
// nor generic, such as `application/zip`, rules the file out whatever its extension.
test.each([
  ['video/mp2t', 'main.ts', 'code typescript'],
  ['text/html', 'main.mts', 'code typescript'],
  ['application/toml', 'settings.toml', 'code ini'],
  ['text/plain', 'Prices.CSV ', 'table ,'],
  ['', 'prices.tsv', 'table \t'],
  ['application/octet-stream', 'README.md', 'rich md'],
  ['text/html; charset=utf-8', 'notes.txt', 'rich html'],
  ['application/xhtml+xml', 'page', 'rich html'],
  ['', 'server.log', 'plain'],
  ['text/x-unknown', 'letter', 'plain'],
  ['application/json', 'data', 'plain'],
  ['', 'letter', undefined],
  ['application/octet-stream', 'firmware.bin', undefined],
  ['application/zip', 'notes.txt', undefined],
  // Names that exist on every object must not be found in the tables.
  ['', 'x.constructor', undefined],
  ['__proto__', 'x.toString', undefined],
])('reads type "%s" with name "%s" as %s', (mime, name, expected) => {
  // The values join in the order the kind was built, so a CSV reads "table ,".
  const kind = documentKindOf(mime, name)
  expect(kind && Object.values(kind).join(' ')).toBe(expected)
})

test('recognises a PDF by its bare type', () => {
  expect(isPdfMime(' Application/PDF; version=1')).toBe(true)
  expect(isPdfMime('application/pdf,text/html')).toBe(false)
})
