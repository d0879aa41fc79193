import { openBox, sealToPublicKey } from '../crypto/boxes'
import { base64ToUint8Array, base64UrlToBase64, type Bytes, uint8ArrayToBase64 } from '../encoding'

// The chat key in a personal invite, encrypted to its recipient. The first byte gives the format.

/** Encrypted to the recipient's cold key, so it survives a change of the hot key. */
const COLD_KEY_FORMAT = 1
/** The older format has no byte of its own. It starts with the 4 of an uncompressed curve point. */
const HOT_KEY_FORMAT = 4

type DeriveKey = (ephemeralPublicKey: Bytes) => Promise<CryptoKey>

export async function sealPersonalKey(text: string, coldPublicKey: string): Promise<string> {
  const box = base64ToUint8Array(await sealToPublicKey(text, coldPublicKey))
  return uint8ArrayToBase64(new Uint8Array([COLD_KEY_FORMAT, ...box]))
}

/** Decrypts a personal key. The callbacks derive a shared key from the recipient's private key. */
export async function openPersonalKey(
  sealed: string,
  { cold, hot }: { cold: DeriveKey; hot: DeriveKey },
): Promise<string> {
  const bytes = base64ToUint8Array(base64UrlToBase64(sealed))
  if (bytes[0] === COLD_KEY_FORMAT) return openBox(bytes.slice(1), cold)
  if (bytes[0] === HOT_KEY_FORMAT) return openBox(bytes, hot)
  throw new Error('Unknown personal invite format')
}
