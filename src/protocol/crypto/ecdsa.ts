import { base64ToUint8Array, getCrypto, uint8ArrayToBase64, utf8 } from '../encoding'

const KEY_KIND = { name: 'ECDSA', namedCurve: 'P-256' }
export const SCHEME = { name: 'ECDSA', hash: 'SHA-256' }

const VERIFY_KEYS_LIMIT = 512
const verifyKeys = new Map<string, Promise<CryptoKey>>()

/** A public key ready to check signatures. The last ones stay: importing costs as much as a check. */
export function verifyKeyOf(publicKey: string): Promise<CryptoKey> {
  const key = verifyKeys.get(publicKey) ?? importVerifyKey(publicKey)
  verifyKeys.delete(publicKey)
  verifyKeys.set(publicKey, key)
  if (verifyKeys.size > VERIFY_KEYS_LIMIT) verifyKeys.delete(verifyKeys.keys().next().value!)
  return key
}

const importVerifyKey = async (publicKey: string): Promise<CryptoKey> =>
  getCrypto().subtle.importKey('spki', base64ToUint8Array(publicKey), KEY_KIND, false, ['verify'])

/** Never kept: private keys live no longer than the signature that needs them. */
export const signingKeyOf = async (privateKey: string): Promise<CryptoKey> =>
  getCrypto().subtle.importKey('pkcs8', base64ToUint8Array(privateKey), KEY_KIND, false, ['sign'])

export async function signText(text: string, privateKey: string): Promise<string> {
  const key = await signingKeyOf(privateKey)
  return uint8ArrayToBase64(new Uint8Array(await getCrypto().subtle.sign(SCHEME, key, utf8(text))))
}

/** Fails when the key or the signature cannot be read. */
export async function verifyText(
  text: string,
  signature: string,
  publicKey: string,
): Promise<boolean> {
  const key = await verifyKeyOf(publicKey)
  return getCrypto().subtle.verify(SCHEME, key, base64ToUint8Array(signature), utf8(text))
}
