// Order keys are base62 fractions that sort as plain text, so there is always room between two.

export const ORDER_KEY_ALPHABET = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz'

export const isOrderKey = (text: string): boolean => /^[0-9A-Za-z]*[1-9A-Za-z]$/.test(text)

/** Returns a key strictly between the bounds. An omitted bound is open. */
export function orderKeyBetween(lower?: string, upper?: string): string {
  if ([lower, upper].some((key) => key !== undefined && !isOrderKey(key)))
    throw new Error('order_key_invalid')
  if (lower && upper && lower >= upper) throw new Error('order_key_bounds')
  return between(lower ?? '', upper)
}

function between(lower: string, upper: string | undefined): string {
  let shared = 0
  while (upper && (lower[shared] ?? '0') === upper[shared]) shared++
  if (upper && shared)
    return upper.slice(0, shared) + between(lower.slice(shared), upper.slice(shared))
  const low = ORDER_KEY_ALPHABET.indexOf(lower[0] ?? '0')
  const high = upper ? ORDER_KEY_ALPHABET.indexOf(upper[0]!) : ORDER_KEY_ALPHABET.length
  if (high - low > 1) return ORDER_KEY_ALPHABET[Math.ceil((low + high) / 2)]!
  if (upper && upper.length > 1) return upper[0]!
  return ORDER_KEY_ALPHABET[low]! + between(lower.slice(1), undefined)
}
