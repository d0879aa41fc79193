/*
 * Pins the exact text and bytes that the encoding helpers produce, from canonical JSON and
 * filtered parsing to hex, base64, hashing and string comparison. Expected values are written out
 * literally where output is deterministic, since a change of one character in canonical JSON would
 * change any hash or signature made over it. Random ids are checked by format and uniqueness
 * instead. The cases share no state and can run in any order.
 */
import { describe, expect, test } from 'vitest'
import {
  base58Encode,
  base64ToUint8Array,
  base64UrlToBase64,
  bytesToHex,
  canonicalJson,
  hexToBytes,
  opaqueId,
  safeJsonParse,
  secureId,
  sha256Hex,
  timingSafeEqual,
  uint8ArrayToBase64,
  uint8ArrayToBase64Url,
  utf8,
} from './encoding'

describe('canonical JSON', () => {
  // In the second row `9` and `10` come first in numeric order, as array indices do, while `'01'`
  // has a leading zero and so sorts as text, before `x`. In the third, undefined drops an object
  // field but becomes null inside a list.
  test.each([
    [{ b: 1, a: { d: [3, 1], c: null } }, '{"a":{"c":null,"d":[3,1]},"b":1}'],
    [{ x: 1, 10: 'b', 9: 'a', '01': 'c' }, '{"9":"a","10":"b","01":"c","x":1}'],
    [{ gone: undefined, list: [undefined, NaN, -0] }, '{"list":[null,null,0]}'],
    [{ ts: 1_700_000_000_000_001, big: 1e21 }, '{"big":1e+21,"ts":1700000000000001}'],
    [{ é: 'Ж"\n\u0001\ud800', z: '' }, '{"z":"","é":"Ж\\"\\n\\u0001\\ud800"}'],
    [undefined, 'null'],
  ])('serializes %j', (value, text) => {
    expect(canonicalJson(value)).toBe(text)
  })

  test('keeps fields named __proto__ and constructor', () => {
    // `JSON.parse` creates `__proto__` as an ordinary own field. An object literal would set the
    // prototype instead, and the key would never be listed.
    const event: unknown = JSON.parse('{"b":1,"__proto__":{"x":1},"constructor":2}')
    expect(canonicalJson(event)).toBe('{"__proto__":{"x":1},"b":1,"constructor":2}')
  })
})

test('safeJsonParse drops prototype-polluting keys at any depth, even if escaped', () => {
  const text = '{"a":[{"constructor":1,"b":2}],"__pr\\u006fto__":{"x":1},"prototype":3}'
  const value = safeJsonParse(text)
  expect(value).toEqual({ a: [{ b: 2 }] })
  expect(Object.getPrototypeOf(value)).toBe(Object.prototype)
  // Here the name is a list element, not a key, so it survives the filter that it triggers.
  expect(safeJsonParse('["constructor"]')).toEqual(['constructor'])
  expect(() => safeJsonParse('{')).toThrow(SyntaxError)
})

test('base58Encode handles empty input, leading zeros and text', () => {
  // Each leading zero byte becomes one `1`. `[0, 0, 1]` gives two of them, and then digit 1, which
  // the alphabet writes as `2`.
  const texts = [[], [0], [0, 0, 1]].map((bytes) => base58Encode(Uint8Array.from(bytes)))
  expect(texts).toEqual(['', '1', '112'])
  expect(base58Encode(utf8('hello world'))).toBe('StV1DL6CwTryKyV')
})

test('large byte arrays round-trip through hex and base64', () => {
  // Values wrap at 256, and the length spans several 32,768-byte slices of the base64 fallback.
  const bytes = Uint8Array.from({ length: 200_000 }, (_, i) => i * 7)
  const hex = bytesToHex(bytes)
  expect(hex.slice(0, 8)).toBe('00070e15')
  expect(bytesToHex(hexToBytes(hex.toUpperCase())) === hex).toBe(true)
  expect(bytesToHex(base64ToUint8Array(uint8ArrayToBase64(bytes))) === hex).toBe(true)

  // These bytes encode to `+//+AQ==`, which covers both replaced characters and the padding
  // restored from the length of 6.
  const url = uint8ArrayToBase64Url(Uint8Array.of(251, 255, 254, 1))
  expect(url).toBe('-__-AQ')
  expect(base64UrlToBase64(url)).toBe('+//+AQ==')
})

// `0x` has an even length, so it passes the first check and fails on the `x`.
test.each([
  [() => hexToBytes('abc'), 'Invalid hex string: odd length'],
  [() => hexToBytes('0x'), 'Invalid hex string: non-hex characters'],
  [() => base64UrlToBase64('abcde'), 'Invalid base64url string: length ≡ 1 mod 4'],
])('%s throws "%s"', (read, errorMessage) => {
  expect(read).toThrow(errorMessage)
})

test('random ids have the expected format and do not repeat', () => {
  expect(secureId('knock')).toMatch(/^knock-\d{13}-[0-9a-z]{9}$/)
  expect(opaqueId()).toMatch(/^[0-9a-z]{22}$/)
  expect(new Set(Array.from({ length: 100 }, () => opaqueId())).size).toBe(100)
})

test('sha256Hex matches a known digest and timingSafeEqual compares correctly', () => {
  expect(sha256Hex('abc')).toMatch(/^ba7816bf.*f20015ad$/)
  // For `abc` and `abcd` the loop finds no difference in the first three characters; only the XOR
  // of the lengths, 3 ^ 4 = 7, makes the result false.
  expect([
    timingSafeEqual('abc', 'abc'),
    timingSafeEqual('abc', 'abd'),
    timingSafeEqual('abc', 'abcd'),
    timingSafeEqual('', ''),
  ]).toEqual([true, false, false, true])
})
