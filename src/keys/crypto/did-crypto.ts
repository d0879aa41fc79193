/*
 * Creates P-256 key pairs and the avatar records built from them, signs and verifies data, and
 * encrypts text for a key holder or under a password. Keys leave as base64 strings, SPKI for
 * public and PKCS#8 for private, and are imported again when used. Both kinds of encryption first
 * obtain an AES key, by ECDH or from the password and a salt, and then share one
 * EncryptionManager. Decryption must receive the stored public values unchanged to arrive at the
 * same key.
 */
import { deriveAvatarDid, hashPublicKey } from '@/protocol/crypto/did'
import {
  ECDSA_SHA256,
  importSigningKey as importPrivateKey,
  getCachedVerifyKey as importPublicKey,
} from '@/protocol/crypto/ecdsa'
import {
  base64ToUint8Array,
  type Bytes,
  getCrypto,
  secureId,
  uint8ArrayToBase64,
  utf8,
} from '@/protocol/encoding'
import { EncryptionManager } from './encryption-manager'
import type { ColdKeyRow, HotKeyRow } from '../rows'
import { deriveSealKey, randomSalt } from '../sealed/sealing'

export { deriveAvatarDid as generateDID, hashPublicKey, importPrivateKey, importPublicKey }

/**
 * publicKeyData is the base64 SPKI form of publicKey, ready to be stored or sent.
 */
export interface KeyPairRecord {
  publicKey: CryptoKey
  privateKey: CryptoKey
  publicKeyData: string
}

/**
 * All fields are base64. The recipient combines ephemeralPublicKey with their own private key to
 * get the AES key again, so the three must be kept together.
 */
export interface EcdhTextBox {
  encrypted: string
  ephemeralPublicKey: string
  iv: string
}

/**
 * All fields are base64. Without the salt, even the right password cannot derive the key again.
 */
export interface PasswordTextBox {
  encrypted: string
  salt: string
  iv: string
}

const ECDSA = { name: 'ECDSA', namedCurve: 'P-256' }
const ECDH = { name: 'ECDH', namedCurve: 'P-256' }
const AES = { name: 'AES-GCM', length: 256 }
/**
 * deriveKey serves deriveSharedKey below, and deriveBits serves callers that need the raw secret,
 * such as WebCryptoProvider.
 */
const AGREEMENT: KeyUsage[] = ['deriveKey', 'deriveBits']

const cipher = new EncryptionManager()

/**
 * Generates the cold key, hot key and DID of a new avatar. The caller seals and stores the rows.
 */
export async function generateAvatarKeysV2(
  avatarId: string,
  label: string,
): Promise<{ did: string; coldKey: ColdKeyRow; hotKey: HotKeyRow }> {
  const coldKey = await generateColdKeyPair(label || 'Main')
  const hotKey = await generateHotKeyPair(avatarId)
  // The DID depends on the cold public key alone, so a different hot key leaves it unchanged.
  return { did: await generateDIDFromColdKey(coldKey), coldKey, hotKey }
}

/**
 * Only a "local" row carries the private key. For other sources the spread of false adds nothing,
 * so the property is absent rather than undefined.
 */
export async function generateColdKeyPair(
  label: string,
  source: ColdKeyRow['source'] = 'local',
): Promise<ColdKeyRow> {
  const pair = await generateECDHKeyPair()
  return {
    id: secureId('cold'),
    publicKey: pair.publicKeyData,
    ...(source === 'local' && { privateKey: await exportPrivateKey(pair.privateKey) }),
    source,
    createdAt: new Date(),
    label,
  }
}

export async function generateHotKeyPair(
  avatarId: string,
): Promise<HotKeyRow & { privateKey: string }> {
  // The pair is generated for ECDH, yet its exported strings also work with signData and
  // verifySignature. PKCS#8 and SPKI record only an elliptic curve key on P-256, and the algorithm
  // is chosen at import.
  const pair = await generateECDHKeyPair()
  // A single timestamp keeps createdAt and validFrom exactly equal.
  const now = new Date()
  return {
    id: secureId('hot'),
    avatarId,
    publicKey: pair.publicKeyData,
    privateKey: await exportPrivateKey(pair.privateKey),
    createdAt: now,
    validFrom: now,
  }
}

export const generateDIDFromColdKey = (row: Pick<ColdKeyRow, 'publicKey'>): Promise<string> =>
  deriveAvatarDid(row.publicKey)

/**
 * With extractable set to false, exportPrivateKey rejects for this pair. The public key can still
 * be exported, so publicKeyData is filled in either way.
 */
export const generateKeyPair = (extractable = true): Promise<KeyPairRecord> =>
  generatePair(ECDSA, extractable, ['sign', 'verify'])

export const generateECDHKeyPair = (extractable = true): Promise<KeyPairRecord> =>
  generatePair(ECDH, extractable, AGREEMENT)

async function generatePair(
  algorithm: EcKeyGenParams,
  extractable: boolean,
  usages: KeyUsage[],
): Promise<KeyPairRecord> {
  const pair = await getCrypto().subtle.generateKey(algorithm, extractable, usages)
  const { publicKey, privateKey } = pair
  return { publicKey, privateKey, publicKeyData: await exportPublicKey(publicKey) }
}

export const exportPublicKey = (key: CryptoKey): Promise<string> => exported('spki', key)
export const exportPrivateKey = (key: CryptoKey): Promise<string> => exported('pkcs8', key)

const exported = async (format: 'spki' | 'pkcs8', key: CryptoKey) =>
  uint8ArrayToBase64(new Uint8Array(await getCrypto().subtle.exportKey(format, key)))

/**
 * The usage list must be empty: Web Crypto rejects an ECDH public key imported with usages, since
 * only the private key performs the derivation.
 */
export const importPublicKeyForECDH = async (publicKey: string): Promise<CryptoKey> =>
  getCrypto().subtle.importKey('spki', base64ToUint8Array(publicKey), ECDH, false, [])

export const importPrivateKeyForECDH = async (privateKey: string): Promise<CryptoKey> =>
  getCrypto().subtle.importKey('pkcs8', base64ToUint8Array(privateKey), ECDH, false, AGREEMENT)

/**
 * Either side gets the same key from its own private key and the other's public key. The 32-byte
 * P-256 secret directly becomes the AES-256 key, which cannot be exported.
 */
export const deriveSharedKey = (privateKey: CryptoKey, peerKey: CryptoKey): Promise<CryptoKey> =>
  getCrypto().subtle.deriveKey({ name: 'ECDH', public: peerKey }, privateKey, AES, false, [
    'encrypt',
    'decrypt',
  ])

/** Derives an AES key by ECDH from our private key and a peer's public key. */
export async function deriveKeyWithPeer(
  privateKey: string,
  peerPublicKey: Bytes,
  format: 'raw' | 'spki',
): Promise<CryptoKey> {
  // "raw" expects the bare curve point and "spki" the DER structure around it, so the format must
  // match how the peer's bytes were encoded.
  const peer = await getCrypto().subtle.importKey(format, peerPublicKey, ECDH, false, [])
  return deriveSharedKey(await importPrivateKeyForECDH(privateKey), peer)
}

/**
 * Signs a string unchanged, and any other value as its `JSON.stringify` output (not canonical
 * JSON).
 */
export async function signData(data: unknown, privateKey: string | CryptoKey): Promise<string> {
  const key = typeof privateKey === 'string' ? await importPrivateKey(privateKey) : privateKey
  const signature = await getCrypto().subtle.sign(ECDSA_SHA256, key, signedBytes(data))
  // Web Crypto returns an ECDSA signature as r followed by s, not as DER. For P-256 that is 64
  // bytes, or 88 base64 characters.
  return uint8ArrayToBase64(new Uint8Array(signature))
}

/**
 * Resolves to false for malformed keys and signatures as well as for a mismatch. Only the logged
 * error tells these cases apart.
 */
export async function verifySignature(
  data: unknown,
  signature: string,
  publicKey: string | CryptoKey,
): Promise<boolean> {
  try {
    const key = typeof publicKey === 'string' ? await importPublicKey(publicKey) : publicKey
    const bytes = base64ToUint8Array(signature)
    // The await must stay inside the try block. Returning the bare promise would let a rejection
    // bypass the catch.
    return await getCrypto().subtle.verify(ECDSA_SHA256, key, bytes, signedBytes(data))
  } catch (error) {
    console.error('Signature verification failed:', error)
    return false
  }
}

/**
 * Key order matters: { b: 1, a: 2 } becomes {"b":1,"a":2}, which differs from the bytes of { a: 2,
 * b: 1 }.
 */
const signedBytes = (data: unknown) => utf8(typeof data === 'string' ? data : JSON.stringify(data))

export async function encryptWithECDH(text: string, recipient: CryptoKey): Promise<EcdhTextBox> {
  // A new pair for each call gives each message its own AES key. The ephemeral private key is not
  // returned, so the sender cannot open the box later.
  const ephemeral = await generateECDHKeyPair()
  const key = await deriveSharedKey(ephemeral.privateKey, recipient)
  const { ciphertext, iv } = await cipher.encryptSymmetric(text, key)
  return {
    encrypted: uint8ArrayToBase64(ciphertext),
    ephemeralPublicKey: ephemeral.publicKeyData,
    iv: uint8ArrayToBase64(iv),
  }
}

export async function decryptWithECDH(
  encrypted: string,
  ephemeralPublicKey: string,
  iv: string,
  privateKey: CryptoKey,
): Promise<string> {
  // Mirrors encryptWithECDH with the roles swapped: the recipient's private key meets the
  // ephemeral public key. A wrong key or altered ciphertext makes decryption reject.
  const key = await deriveSharedKey(privateKey, await importPublicKeyForECDH(ephemeralPublicKey))
  return cipher.decryptWithKey(base64ToUint8Array(encrypted), base64ToUint8Array(iv), key)
}

export async function encryptWithPassword(
  text: string,
  password: string,
): Promise<PasswordTextBox> {
  // A new salt for each call makes the same password yield a different key each time.
  const salt = randomSalt()
  const key = await deriveSealKey(password, salt)
  const { ciphertext, iv } = await cipher.encryptSymmetric(text, key)
  return {
    encrypted: uint8ArrayToBase64(ciphertext),
    salt: uint8ArrayToBase64(salt),
    iv: uint8ArrayToBase64(iv),
  }
}

export async function decryptWithPassword(
  encrypted: string,
  password: string,
  salt: string,
  iv: string,
): Promise<string> {
  const key = await deriveSealKey(password, base64ToUint8Array(salt))
  return cipher.decryptWithKey(base64ToUint8Array(encrypted), base64ToUint8Array(iv), key)
}
