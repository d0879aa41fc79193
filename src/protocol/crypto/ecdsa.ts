import { base64ToUint8Array, getCrypto, uint8ArrayToBase64, utf8 } from '../encoding'

const KEY_KIND = { name: 'ECDSA', namedCurve: 'P-256' }
export const ECDSA_SHA256 = { name: 'ECDSA', hash: 'SHA-256' }

const VERIFY_KEYS_LIMIT = 512
const verifyKeys = new Map<string, Promise<CryptoKey>>()

/**
 * Imports a public key for verification. Uses an LRU cache, because an import costs as much as a
 * verification.
 */
export function getCachedVerifyKey(publicKey: string): Promise<CryptoKey> {
  const key = verifyKeys.get(publicKey) ?? importVerifyKey(publicKey)
  verifyKeys.delete(publicKey)
  verifyKeys.set(publicKey, key)
  if (verifyKeys.size > VERIFY_KEYS_LIMIT) verifyKeys.delete(verifyKeys.keys().next().value!)
  return key
}

const importVerifyKey = async (publicKey: string): Promise<CryptoKey> =>
  getCrypto().subtle.importKey('spki', base64ToUint8Array(publicKey), KEY_KIND, false, ['verify'])

/**
 * Imports a private key for signing. Deliberately not cached, so that private keys do not stay in
 * memory.
 */
export const importSigningKey = async (privateKey: string): Promise<CryptoKey> =>
  getCrypto().subtle.importKey('pkcs8', base64ToUint8Array(privateKey), KEY_KIND, false, ['sign'])

export async function signText(text: string, privateKey: string): Promise<string> {
  const key = await importSigningKey(privateKey)
  return uint8ArrayToBase64(
    new Uint8Array(await getCrypto().subtle.sign(ECDSA_SHA256, key, utf8(text))),
  )
}

/** Verifies a signature over a string. Throws if the key or signature is malformed. */
export async function verifyText(
  text: string,
  signature: string,
  publicKey: string,
): Promise<boolean> {
  const key = await getCachedVerifyKey(publicKey)
  return getCrypto().subtle.verify(ECDSA_SHA256, key, base64ToUint8Array(signature), utf8(text))
}
