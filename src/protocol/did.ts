/*
 * Derives an avatar's DID from its cold public key and ties hot keys to that DID. The cold key
 * signs a statement naming both, and the verifier first rederives the DID from the cold key in the
 * proof, then checks the signature with it. Verdicts are kept in a module-wide map, shared by
 * direct checks and those made for events.
 */
import { base58Encode, base64ToUint8Array, getCrypto, uint8ArrayToBase64, utf8 } from './encoding'
import { DID_OWNERSHIP_TAG } from './labels'
import type { DidOwnershipProof, ProtocolEvent } from './types'

export const AVATAR_DID_PREFIX = 'did:kiv:avatar-'

const ECDSA_KEY = { name: 'ECDSA', namedCurve: 'P-256' }
const ECDSA_SHA256 = { name: 'ECDSA', hash: 'SHA-256' }

/** The digest is over the key's text, so the same key written otherwise is another identity. */
export async function deriveAvatarDid(coldPublicKey: string): Promise<string> {
  const digest = await getCrypto().subtle.digest('SHA-256', utf8(coldPublicKey))
  return AVATAR_DID_PREFIX + base58Encode(new Uint8Array(digest))
}

/**
 * Signing and verifying both build their statement here, so changing the layout invalidates
 * existing proofs.
 */
export const didOwnershipPayload = (did: string, hotPublicKey: string): string =>
  `${DID_OWNERSHIP_TAG}${did}:${hotPublicKey}`

export async function proveDidOwnership(
  did: string,
  hotPublicKey: string,
  coldPrivateKey: string,
  coldPublicKey: string,
): Promise<DidOwnershipProof> {
  const { subtle } = getCrypto()
  const key = await subtle.importKey(
    'pkcs8',
    base64ToUint8Array(coldPrivateKey),
    ECDSA_KEY,
    false,
    ['sign'],
  )
  const statement = utf8(didOwnershipPayload(did, hotPublicKey))
  // Web Crypto returns the raw r and s values, 64 bytes for P-256, not a DER structure.
  const signature = await subtle.sign(ECDSA_SHA256, key, statement)
  return { coldPublicKey, signature: uint8ArrayToBase64(new Uint8Array(signature)) }
}

const MEMO_LIMIT = 512
const checked = new Map<string, boolean>()

/** Whether the cold key behind a DID vouches for a hot key. Remembers its last answers. */
export async function verifyDidOwnership(
  did: string,
  hotPublicKey: string,
  proof: Partial<DidOwnershipProof>,
): Promise<boolean> {
  const { coldPublicKey, signature } = proof
  if (!coldPublicKey || !signature) return false

  // The signature is part of the key, so a failed proof does not block a later good one for the
  // same DID and hot key.
  const memo = [did, hotPublicKey, coldPublicKey, signature].join('|')
  const known = checked.get(memo)
  // Compared with undefined because false is also a remembered answer.
  if (known !== undefined) return known

  // Malformed base64 or an unusable key makes the check reject, which counts as false and is
  // remembered too.
  const holds = await ownershipHolds(did, hotPublicKey, coldPublicKey, signature).catch(() => false)
  // A Map iterates in insertion order, so this drops the entry added first, however recently it
  // was read.
  if (checked.size >= MEMO_LIMIT) checked.delete(checked.keys().next().value!)
  checked.set(memo, holds)
  return holds
}

async function ownershipHolds(
  did: string,
  hotPublicKey: string,
  coldPublicKey: string,
  signature: string,
): Promise<boolean> {
  // The cold key comes from the proof itself, so without this comparison any key pair could vouch
  // for any DID.
  if ((await deriveAvatarDid(coldPublicKey)) !== did) return false
  const { subtle } = getCrypto()
  const spki = base64ToUint8Array(coldPublicKey)
  const key = await subtle.importKey('spki', spki, ECDSA_KEY, false, ['verify'])
  const statement = utf8(didOwnershipPayload(did, hotPublicKey))
  return subtle.verify(ECDSA_SHA256, key, base64ToUint8Array(signature), statement)
}

export const resetDidOwnershipMemo = (): void => checked.clear()

/** Whether an event's own hot key is proven for its sender. */
export async function verifyJoinDidBinding(event: ProtocolEvent): Promise<boolean> {
  const { S, pk, cpk, cps } = event
  // Missing or non-string key fields fail here, before any hashing or signature check.
  if (!S || typeof pk !== 'string' || typeof cpk !== 'string' || typeof cps !== 'string')
    return false
  return verifyDidOwnership(S, pk, { coldPublicKey: cpk, signature: cps })
}
