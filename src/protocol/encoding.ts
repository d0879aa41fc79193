import { sha256 } from '@noble/hashes/sha2.js'

/** A byte array backed by a non-shared `ArrayBuffer`, as Web Crypto requires. */
export type Bytes = Uint8Array<ArrayBuffer>

const encoder = new TextEncoder()
const decoder = new TextDecoder()

export const utf8 = (text: string): Bytes => encoder.encode(text)
export const decodeUtf8 = (bytes: BufferSource): string => decoder.decode(bytes)

export function getCrypto(): Crypto {
  const found = globalThis.crypto
  if (!found?.subtle) throw new Error('Crypto API not available in this environment')
  return found
}

export const getRandomValues = <Buffer extends ArrayBufferView<ArrayBuffer>>(
  buffer: Buffer,
): Buffer => getCrypto().getRandomValues(buffer)

/** Whether a value is an object other than null or an array. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Returns the value if it is an object, and otherwise an empty one. */
export const fieldsOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {})

/** Returns the objects in an array, or nothing if the value is not an array. */
export const recordsIn = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isRecord) : []

/** Whether a value is an object whose listed fields are all non-empty strings. */
export const hasNonEmptyStrings = <Name extends string>(
  value: unknown,
  names: readonly Name[],
): value is Record<Name, string> =>
  isRecord(value) &&
  names.every((name) => {
    const member = Object.hasOwn(value, name) && value[name]
    return typeof member === 'string' && member !== ''
  })

/** Serializes a value deterministically for signing and hashing: keys sorted, no whitespace. */
export function canonicalJson(value: unknown): string {
  return serializeCanonical(value) ?? 'null'
}

function serializeCanonical(value: unknown): string | undefined {
  if (value === null || typeof value !== 'object') return JSON.stringify(value)
  if ('toJSON' in value && typeof value.toJSON === 'function')
    return serializeCanonical(value.toJSON())
  if (Array.isArray(value))
    return `[${value.map((item) => serializeCanonical(item) ?? 'null').join(',')}]`

  const record = value as Record<string, unknown>
  let text = ''
  for (const key of sortedKeys(record)) {
    const member = serializeCanonical(record[key])
    if (member === undefined) continue
    text += `${text && ','}${JSON.stringify(key)}:${member}`
  }
  return `{${text}}`
}

/**
 * Orders keys with integer keys first, numerically as JavaScript lists them, then the rest
 * lexicographically.
 */
function sortedKeys(record: Record<string, unknown>): string[] {
  const keys = Object.keys(record)
  const named = keys.findIndex((key) => !isArrayIndex(key))
  if (named <= 0) return named < 0 ? keys : keys.sort()
  return [...keys.slice(0, named), ...keys.slice(named).sort()]
}

const isArrayIndex = (key: string) => /^(0|[1-9]\d{0,9})$/.test(key) && Number(key) < 2 ** 32 - 1

const DANGEROUS_NAMES = ['__proto__', 'constructor', 'prototype']

/** Parses untrusted JSON, dropping keys that could pollute prototypes. */
export function safeJsonParse(text: string): unknown {
  // Filtering makes parsing almost three times slower, so do it only if the text could contain such
  // a key.
  const suspect = text.includes('\\u') || DANGEROUS_NAMES.some((name) => text.includes(name))
  return suspect ? withoutDangerousNames(JSON.parse(text)) : JSON.parse(text)
}

function withoutDangerousNames(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutDangerousNames)
  if (value === null || typeof value !== 'object') return value
  return Object.fromEntries(
    Object.entries(value)
      .filter(([name]) => !DANGEROUS_NAMES.includes(name))
      .map(([name, member]) => [name, withoutDangerousNames(member)]),
  )
}

const BASE58 = '123456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz'

export function base58Encode(bytes: Uint8Array): string {
  const digits: number[] = []
  for (const byte of bytes) {
    let carry = byte
    for (let i = 0; i < digits.length; i++) {
      carry += digits[i]! * 256
      digits[i] = carry % 58
      carry = Math.floor(carry / 58)
    }
    for (; carry > 0; carry = Math.floor(carry / 58)) digits.push(carry % 58)
  }
  let text = ''
  for (let i = 0; i < bytes.length && bytes[i] === 0; i++) text += '1'
  for (let i = digits.length - 1; i >= 0; i--) text += BASE58[digits[i]!]
  return text
}

const BASE36 = '0123456789abcdefghijklmnopqrstuvwxyz'

export const randomBase36 = (length: number): string => randomText(BASE36, length)

/** Returns random characters of an alphabet, each of them equally likely. */
export function randomText(alphabet: string, length: number): string {
  const limit = 256 - (256 % alphabet.length)
  let text = ''
  while (text.length < length) {
    for (const byte of getRandomValues(new Uint8Array(length - text.length)))
      if (byte < limit) text += alphabet[byte % alphabet.length]
  }
  return text
}

export const secureId = (prefix: string, randomLength = 9): string =>
  `${prefix}-${Date.now()}-${randomBase36(randomLength)}`

export const opaqueId = (length = 22): string => randomBase36(length)

// Newer engines have native hex and base64 conversion, which is up to 200 times faster.
const native = Uint8Array as { fromBase64?: (text: string) => Bytes }

const HEX = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, '0'))

export function bytesToHex(bytes: Uint8Array & { toHex?: () => string }): string {
  if (bytes.toHex) return bytes.toHex()
  let text = ''
  for (const byte of bytes) text += HEX[byte]
  return text
}

export function hexToBytes(text: string): Bytes {
  if (text.length % 2) throw new Error('Invalid hex string: odd length')
  if (!/^[0-9a-f]*$/i.test(text)) throw new Error('Invalid hex string: non-hex characters')
  const bytes = new Uint8Array(text.length / 2)
  for (let i = 0; i < bytes.length; i++) bytes[i] = parseInt(text.slice(2 * i, 2 * i + 2), 16)
  return bytes
}

/** Bytes per `String.fromCharCode` call. Too many arguments would overflow the stack. */
const SLICE = 0x8000

export function uint8ArrayToBase64(bytes: Uint8Array & { toBase64?: () => string }): string {
  if (bytes.toBase64) return bytes.toBase64()
  let text = ''
  for (let i = 0; i < bytes.length; i += SLICE)
    // `apply` accepts a typed array despite its types, and is six times faster than spreading.
    text += String.fromCharCode.apply(null, bytes.subarray(i, i + SLICE) as never)
  return btoa(text)
}

export function base64ToUint8Array(text: string): Bytes {
  if (native.fromBase64) return native.fromBase64(text)
  const binary = atob(text)
  const bytes = new Uint8Array(binary.length)
  for (let i = 0; i < binary.length; i++) bytes[i] = binary.charCodeAt(i)
  return bytes
}

const scratch: Bytes & { setFromBase64?: (text: string) => { written: number } } = new Uint8Array(
  65_536,
)

/**
 * Like `base64ToUint8Array`, but the next call may overwrite the bytes, so use them at once. Web Crypto
 * copies its input before it returns. Allocating a buffer takes far longer than decoding a short text.
 */
export function borrowBase64Bytes(text: string): Bytes {
  if (!scratch.setFromBase64 || text.length > scratch.length) return base64ToUint8Array(text)
  return scratch.subarray(0, scratch.setFromBase64(text).written)
}

export const uint8ArrayToBase64Url = (bytes: Uint8Array): string =>
  uint8ArrayToBase64(bytes).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '')

export function base64UrlToBase64(text: string): string {
  if (text.length % 4 === 1) throw new Error('Invalid base64url string: length ≡ 1 mod 4')
  const standard = text.replaceAll('-', '+').replaceAll('_', '/')
  return standard.padEnd(Math.ceil(text.length / 4) * 4, '=')
}

/** Returns a string's SHA-256 as lowercase hex. Synchronous, unlike Web Crypto. */
export const sha256Hex = (text: string): string => bytesToHex(sha256(utf8(text)))

/** Compares two strings in constant time, so that timing does not reveal where they differ. */
export function timingSafeEqual(a: string, b: string): boolean {
  let difference = a.length ^ b.length
  for (let i = 0; i < a.length; i++) difference |= a.charCodeAt(i) ^ b.charCodeAt(i)
  return difference === 0
}
