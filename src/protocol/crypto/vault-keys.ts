import { signText } from './ecdsa'
import {
  base64ToUint8Array,
  base64UrlToBase64,
  type Bytes,
  getCrypto,
  sha256Hex,
  uint8ArrayToBase64Url,
  utf8,
} from '../encoding'
import { VAULT_KEY_INFO } from '../labels'
import { clientProofMessage, assertChallengeHasNoNul } from './pool-proofs'

// Keys of an avatar's private vault pool. The public key also determines the mailbox where others
// post their knocks.

const ECDSA_KEY = { name: 'ECDSA', namedCurve: 'P-256' }

/** A vault pool's key pair, with both keys in unpadded base64url. */
export interface VaultKeyPair {
  publicKey: string
  privateKey: string
}

export async function generateVaultKeyPair(): Promise<VaultKeyPair> {
  return pairOf(await getCrypto().subtle.generateKey(ECDSA_KEY, true, ['sign', 'verify']))
}

/**
 * Derives the vault key pair from the cold key. It is deterministic, so all of an avatar's devices
 * share one mailbox.
 */
export async function deriveVaultKeyPair(coldPrivateKey: string): Promise<VaultKeyPair> {
  const seed = await derivedSeed(await scalarOf(coldPrivateKey))
  // Loaded on demand: the curve library is slow to initialize, and rarely needed because the result
  // is stored.
  const [{ p256 }, { mapHashToField }] = await Promise.all([
    import('@noble/curves/nist.js'),
    import('@noble/curves/abstract/modular.js'),
  ])
  const scalar = mapHashToField(seed, p256.Point.Fn.ORDER)
  const point = p256.getPublicKey(scalar, false)
  const jwk = {
    kty: 'EC',
    crv: 'P-256',
    x: uint8ArrayToBase64Url(point.subarray(1, 33)),
    y: uint8ArrayToBase64Url(point.subarray(33)),
  }
  const { subtle } = getCrypto()
  const d = uint8ArrayToBase64Url(scalar)
  const [publicKey, privateKey] = await Promise.all([
    subtle.importKey('jwk', jwk, ECDSA_KEY, true, ['verify']),
    subtle.importKey('jwk', { ...jwk, d }, ECDSA_KEY, true, ['sign']),
  ])
  return pairOf({ publicKey, privateKey })
}

/** Signs a relay's challenge. The proof is not bound to the relay's host. */
export async function createVaultPoolProof(challenge: string, privateKey: string): Promise<string> {
  assertChallengeHasNoNul(challenge)
  return signed(challenge, privateKey)
}

/** Signs a relay's challenge together with its host, so that the proof is valid only there. */
export const createBoundVaultPoolProof = async (
  challenge: string,
  privateKey: string,
  relayAddress: string,
): Promise<string> => signed(clientProofMessage(challenge, relayAddress), privateKey)

export const computeVaultPoolId = (publicKey: string): string => `vlt:${publicKey}`
export const isVaultPoolId = (poolId: string): boolean => poolId.startsWith('vlt:')

export const computeVaultSlug = (publicKey: string): string =>
  `__v${sha256Hex(publicKey).slice(0, 16)}`
export const isVaultChatId = (chatId: string): boolean => chatId.startsWith('__v')

export const computeMailboxChatId = (publicKey: string): string =>
  `${computeVaultSlug(publicKey)}:knock:${sha256Hex(publicKey).slice(0, 12)}`

async function scalarOf(coldPrivateKey: string): Promise<Bytes> {
  const { subtle } = getCrypto()
  const pkcs8 = base64ToUint8Array(coldPrivateKey)
  const key = await subtle.importKey('pkcs8', pkcs8, ECDSA_KEY, true, ['sign'])
  const { d } = await subtle.exportKey('jwk', key)
  if (!d) throw new Error('vault: cold-ключ не отдал скаляр')

  const digits = base64ToUint8Array(base64UrlToBase64(d))
  const scalar = new Uint8Array(32)
  scalar.set(digits, scalar.length - digits.length)
  return scalar
}

async function derivedSeed(scalar: Bytes): Promise<Bytes> {
  const { subtle } = getCrypto()
  const derivation = {
    name: 'HKDF',
    hash: 'SHA-256',
    salt: utf8('gim/cradle-fox/z8'),
    info: utf8(VAULT_KEY_INFO),
  }
  const material = await subtle.importKey('raw', scalar, 'HKDF', false, ['deriveBits'])
  return new Uint8Array(await subtle.deriveBits(derivation, material, 384))
}

async function pairOf({ publicKey, privateKey }: CryptoKeyPair): Promise<VaultKeyPair> {
  const { subtle } = getCrypto()
  const [spki, pkcs8] = await Promise.all([
    subtle.exportKey('spki', publicKey),
    subtle.exportKey('pkcs8', privateKey),
  ])
  return {
    publicKey: uint8ArrayToBase64Url(new Uint8Array(spki)),
    privateKey: uint8ArrayToBase64Url(new Uint8Array(pkcs8)),
  }
}

/**
 * Signs a message and returns base64url. Also accepts the padded base64 keys found in older rows.
 */
async function signed(message: string, privateKey: string): Promise<string> {
  const signature = await signText(message, base64UrlToBase64(privateKey.replace(/=+$/, '')))
  return uint8ArrayToBase64Url(base64ToUint8Array(signature))
}
