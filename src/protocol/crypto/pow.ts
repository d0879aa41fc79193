import { sha256 } from '@noble/hashes/sha2.js'
import { type Bytes, textOfUtf8, utf8 } from '../encoding'

/** The price of a knock holds for the period in which it was asked. */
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
  /** Hears the number of tries now and then, and at the end. */
  onProgress?: ((tried: number) => void) | undefined
}

/** Finds the first nonce whose digest starts with so many zero bits. */
export async function solveProofOfWork(
  context: string,
  payload: string,
  bits: number,
  { signal, onProgress }: ProofOfWorkOptions = {},
): Promise<string> {
  if (!(bits > 0)) return '0'

  // Each try goes on from the hash of what stays the same.
  const front = sha256.create().update(utf8(`${context}:${payload}:`))
  const hash = sha256.create()
  const digest = new Uint8Array(hash.outputLen)
  let nonce = utf8('0')

  for (let tried = 1; ; tried++) {
    // The signal can only change during the pauses below.
    if (tried % PROGRESS_EVERY === 1 && signal?.aborted) throw new ProofOfWorkAborted()

    front._cloneInto(hash).update(nonce).digestInto(digest)
    if (leadingZeroBits(digest) >= bits) {
      onProgress?.(tried)
      return textOfUtf8(nonce)
    }
    if (tried % PROGRESS_EVERY === 0) {
      onProgress?.(tried)
      await pause()
    }
    nonce = countUp(nonce)
  }
}

/** The next number in decimal digits, written in place: new texts would cost more than the hash. */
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

/** Lets the page's other work through. Timers would wait longer than the tries take. */
const pause = (): Promise<void> =>
  new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel()
    port1.addEventListener('message', () => {
      port1.close()
      resolve()
    })
    port1.start()
    port2.postMessage(null)
  })
