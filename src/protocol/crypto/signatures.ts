import { importSigningKey, signText, getCachedVerifyKey } from './ecdsa'
import { verifyAside } from './verify-aside'
import { canonicalJson, isRecord, sha256Hex } from '../encoding'
import { canonicalContentFields } from '../events/envelope'
import type { EventContent } from '../events/envelope'
import { errorMessageOf } from '@/base/errors'
import type { ProtocolEvent } from '../types'

export interface SignatureCheck {
  valid: boolean
  signerDid?: string
  error?: string
}

/** The author's signature over a message's content, separate from the metadata signature. */
export interface ContentSignature {
  /** Hex SHA-256 of the signed content fields. */
  ch: string
  sig: string
  /** The signer's hot public key. */
  pub: string
}

/** Signs events with a hot key and verifies their signatures. */
export class EnvelopeSigner {
  async sign(event: ProtocolEvent, privateKey: string): Promise<ProtocolEvent & { sig: string }> {
    if (!event.S) throw new Error('[EnvelopeSigner] Envelope must have sender DID (S field)')
    return { ...event, sig: await signText(this.getCanonicalForm(event), privateKey) }
  }

  /** Verifies an event's signature. Never throws; problems are reported in the result. */
  async verify(event: ProtocolEvent, publicKey: string): Promise<SignatureCheck> {
    const { sig, S } = event
    if (!sig || typeof sig !== 'string') return { valid: false, error: 'Envelope has no signature' }
    if (!S) return { valid: false, error: 'Envelope has no sender DID' }
    try {
      const valid = await verifyAside(this.getCanonicalForm(event), sig, publicKey)
      return { valid, signerDid: S, ...(!valid && { error: 'Signature verification failed' }) }
    } catch (error) {
      console.warn('[EnvelopeSigner] Verification error:', error)
      return { valid: false, error: errorMessageOf(error) ?? 'Unknown verification error' }
    }
  }

  isSigned = ({ sig, S }: ProtocolEvent): boolean => Boolean(sig && S)

  /** Returns the string that is signed: the canonical JSON of every field except `sig`. */
  getCanonicalForm = (event: ProtocolEvent): string => canonicalJson({ ...event, sig: undefined })

  getSignableData(event: ProtocolEvent): ProtocolEvent {
    const signed = { ...event }
    delete signed.sig
    return signed
  }

  canonicalize = canonicalJson
  getSigningKey = importSigningKey
  getVerifyKey = getCachedVerifyKey
}

export const envelopeSigner = new EnvelopeSigner()

export async function isSignedWithAny(
  event: ProtocolEvent,
  publicKeys: readonly (string | undefined)[],
): Promise<boolean> {
  for (const key of publicKeys)
    if (key && (await envelopeSigner.verify(event, key)).valid) return true
  return false
}

export async function signContent(
  content: EventContent,
  privateKey: string,
  publicKey: string,
): Promise<ContentSignature> {
  const ch = sha256Hex(canonicalContentFields(content))
  return { ch, sig: await signText(ch, privateKey), pub: publicKey }
}

export const isContentSignature = (value: unknown): value is ContentSignature =>
  isRecord(value) && [value.ch, value.sig, value.pub].every((text) => typeof text === 'string')

/**
 * Whether the signature's `pub` key signed this content. The caller must check who owns that key.
 */
export async function verifyContentSig(
  content: EventContent,
  signature: unknown,
): Promise<boolean> {
  if (!isContentSignature(signature)) return false
  try {
    const { ch, sig, pub } = signature
    return sha256Hex(canonicalContentFields(content)) === ch && (await verifyAside(ch, sig, pub))
  } catch {
    return false
  }
}
