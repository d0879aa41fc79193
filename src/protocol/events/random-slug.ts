const SLUG_ALPHABET = 'abcdefghijklmnopqrstuvwxyz0123456789'

/**
 * Returns a slug that tells nothing about its chat. A slug is the middle part of a chat id, which relays can read. Without
 * one, a new chat's id is made from its name.
 */
export function randomSlug(length = 32): string {
  const bytes = crypto.getRandomValues(new Uint8Array(length))
  return Array.from(bytes, (byte) => SLUG_ALPHABET[byte % SLUG_ALPHABET.length]).join('')
}
