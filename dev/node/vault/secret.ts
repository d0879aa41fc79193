/*
 * Hashes a secret under a fresh random salt, and checks a guess by hashing it again with the
 * stored salt.
 */
import { randomBytes, scryptSync, timingSafeEqual } from 'node:crypto'

/** A password or PIN, stored as a salted scrypt hash. */
export interface SecretHash {
  salt: string
  hash: string
}

export function hashSecret(secret: string): SecretHash {
  const salt = randomBytes(16)
  return { salt: salt.toString('base64'), hash: scryptSync(secret, salt, 32).toString('base64') }
}

export function isSecret(secret: string, { salt, hash }: SecretHash): boolean {
  const computed = scryptSync(secret, Buffer.from(salt, 'base64'), 32)
  // Throws if the lengths differ, so both hashes must keep 32 bytes.
  return timingSafeEqual(computed, Buffer.from(hash, 'base64'))
}
