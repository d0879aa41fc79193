/*
 * Checks how byte counts are scaled, rounded and punctuated, including missing and negative ones.
 */
import { expect, it } from 'vitest'
import { formatByteCount, useByteFormatter } from './byte-format'

it.each([
  [undefined, '0 B'],
  [-5, '0 B'],
  [1023, '1,023 B'],
  [1024, '1.0 KB'],
  [1.5 * 1024 ** 2, '1.5 MB'],
  [42 * 1024 ** 3, '42 GB'],
  [2 * 1024 ** 5, '2,048 TB'],
])('writes %s bytes as "%s"', (bytes, text) => {
  expect(useByteFormatter().formatBytes(bytes)).toBe(text)
})

it("uses the locale's decimal separator", () => {
  // 1536 / 1024 is 1.5, which Russian writes with a comma.
  expect(formatByteCount(1536, (unit) => unit, 'ru')).toBe('1,5 kb')
})
