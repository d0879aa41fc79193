import { sha256 } from '@noble/hashes/sha2.js'
import { pause } from '@/base/steps'
import { type Bytes, decodeUtf8, utf8 } from '../encoding'

/**
 * Length of a proof-of-work epoch. A relay's quoted difficulty applies to the epoch in which it was
 * requested.
 */
export const POW_EPOCH_SECONDS = 120
const PROGRESS_EVERY = 4096

export const powEpoch = (now = Date.now(), seconds = POW_EPOCH_SECONDS): number =>
  Math.floor(now / 1000 / seconds)

export const knockPowPayload = (chatId: string, epoch: number, frameHash: string): string =>
  `${chatId}:${epoch}:${frameHash}`

export function leadingZeroBits(digest: Uint8Array): number {
  const start = digest.findIndex((byte) => byte !== 0)
  return start < 0 ? digest.length * 8 : start * 8 + Math.clz32(digest[start]!) - 24
}

export const proofOfWorkBits = (context: string, payload: string, nonce: string): number =>
  leadingZeroBits(sha256(utf8(`${context}:${payload}:${nonce}`)))

export const verifyProofOfWork = (
  context: string,
  payload: string,
  nonce: string,
  bits: number,
): boolean => bits <= 0 || (Boolean(nonce) && proofOfWorkBits(context, payload, nonce) >= bits)

export class ProofOfWorkAborted extends Error {
  override readonly name = 'ProofOfWorkAborted'

  constructor() {
    super('proof of work: aborted')
  }
}

export interface ProofOfWorkOptions {
  signal?: AbortSignal | undefined
  /** Called with the number of attempts so far, periodically and once at the end. */
  onProgress?: ((tried: number) => void) | undefined
}

/** Finds the first nonce whose hash starts with at least `bits` zero bits. */
export async function solveProofOfWork(
  context: string,
  payload: string,
  bits: number,
  { signal, onProgress }: ProofOfWorkOptions = {},
): Promise<string> {
  if (!(bits > 0)) return '0'

  // Hash the constant prefix once and clone that state for each attempt.
  const front = sha256.create().update(utf8(`${context}:${payload}:`))
  const hash = sha256.create()
  const digest = new Uint8Array(hash.outputLen)
  let nonce = utf8('0')

  for (let tried = 1; ; tried++) {
    // The signal can only change while we yield below, so check it once per slice.
    if (tried % PROGRESS_EVERY === 1 && signal?.aborted) throw new ProofOfWorkAborted()

    front._cloneInto(hash).update(nonce).digestInto(digest)
    if (leadingZeroBits(digest) >= bits) {
      onProgress?.(tried)
      return decodeUtf8(nonce)
    }
    if (tried % PROGRESS_EVERY === 0) {
      onProgress?.(tried)
      await pause()
    }
    nonce = countUp(nonce)
  }
}

/**
 * Increments an ASCII decimal number, in place if it fits. Allocating a string per attempt would
 * cost more than the hash.
 */
function countUp(digits: Bytes): Bytes {
  const [zero, nine] = [48, 57]
  for (let at = digits.length - 1; at >= 0; at--) {
    if (digits[at]! < nine) {
      digits[at]! += 1
      return digits
    }
    digits[at] = zero
  }
  return utf8(`1${'0'.repeat(digits.length)}`)
}
