import { inBatches } from '@/base/in-batches'
import { verifyText } from './ecdsa'

export interface SignedText {
  text: string
  signature: string
  publicKey: string
}

/** The verdict on each text, or undefined if its key or signature is malformed. */
type Verdicts = readonly (boolean | undefined)[]
export type VerifyAnswer = 'ready' | Verdicts

/** A page that verifies fewer signatures than this does without a worker. */
const WORTH_A_WORKER = 100
/** A worker that takes longer than this is given up. */
const ANSWER_LIMIT_MS = 5000

let verified = 0
/** Set while the worker is ready. */
let worker: Worker | undefined

/**
 * Does the same as `verifyText`, but in a worker once there is much to verify. Browsers verify a
 * signature on the thread that asks for it, which history and bursts would keep busy for seconds.
 */
export async function verifyAside(
  text: string,
  signature: string,
  publicKey: string,
): Promise<boolean> {
  if (++verified === WORTH_A_WORKER) startWorker()
  const verdict = worker && (await verdictOf({ text, signature, publicKey }))
  return verdict ?? verifyText(text, signature, publicKey)
}

function startWorker(): void {
  if (typeof Worker === 'undefined') return
  const started = new Worker(new URL('./verify.worker.ts', import.meta.url), { type: 'module' })
  started.addEventListener('message', () => (worker = started), { once: true })
}

/** Only one batch is under way at a time, so the worker's next message answers it. */
const verdictOf = inBatches(async (signed: SignedText[]): Promise<Verdicts> => {
  const asked = worker
  if (!asked) return signed.map(() => undefined)
  const settled = new AbortController()
  const options = { signal: settled.signal }
  let timer: ReturnType<typeof setTimeout>
  return new Promise<Verdicts>((resolve) => {
    const giveUp = () => {
      console.warn('[Signatures] The worker does not answer, verifying on the page')
      worker = undefined
      asked.terminate()
      resolve(signed.map(() => undefined))
    }
    timer = setTimeout(giveUp, ANSWER_LIMIT_MS)
    asked.addEventListener('error', giveUp, options)
    asked.addEventListener('message', ({ data }: MessageEvent<Verdicts>) => resolve(data), options)
    asked.postMessage(signed)
  }).finally(() => {
    clearTimeout(timer)
    settled.abort()
  })
})
