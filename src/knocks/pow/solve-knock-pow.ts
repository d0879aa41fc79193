import { errorMessageOf } from '@/base/errors'
import {
  knockPowPayload,
  ProofOfWorkAborted,
  type ProofOfWorkOptions,
  solveProofOfWork,
} from '@/protocol/crypto/pow'
import { POW_KNOCK_CONTEXT } from '@/protocol/labels'
import type { ProofOfWork } from '@/protocol/types'
import type { KnockPrice } from '@/relay/requests'

/**
 * The most zero bits that we try to find. Finding more takes longer than the relay's quote lasts.
 */
const KNOCK_MAX_DIFFICULTY = 28

export interface KnockPowTask {
  context: string
  payload: string
  difficulty: number
}

export type KnockPowReport =
  | { type: 'progress'; tried: number }
  | { type: 'done'; nonce: string }
  | { type: 'error'; message: string }

export interface KnockPowInput extends ProofOfWorkOptions {
  /** The relay's price for a knock on this mailbox. */
  terms: KnockPrice
  /** The SHA-256 of the encrypted knock, in hex. */
  frameHashHex: string
}

/** Thrown when a relay demands more work than anybody could do while its quote lasts. */
export class KnockPriceTooHighError extends Error {
  override readonly name = 'KnockPriceTooHighError'
  readonly code = 'knock_underpaid'

  constructor(readonly difficulty: number) {
    super(`The relay demands ${difficulty} bits of work for a knock`)
  }
}

/**
 * Computes the proof of work that a relay demands for a knock, in a worker if the platform has
 * them. Returns null if no work is demanded.
 */
export async function solveKnockPow(input: KnockPowInput): Promise<ProofOfWork | null> {
  const { terms, frameHashHex, ...options } = input
  const { chatId, epoch, difficulty = 0 } = terms
  if (!(difficulty > 0)) return null
  if (difficulty > KNOCK_MAX_DIFFICULTY) throw new KnockPriceTooHighError(difficulty)

  const payload = knockPowPayload(chatId, epoch, frameHashHex)
  const task = { context: POW_KNOCK_CONTEXT, payload, difficulty }
  const nonce =
    typeof Worker === 'undefined'
      ? await solveProofOfWork(task.context, payload, difficulty, options)
      : await solveInWorker(task, options)
  return { epoch, nonce }
}

async function solveInWorker(
  task: KnockPowTask,
  { signal, onProgress }: ProofOfWorkOptions,
): Promise<string> {
  if (signal?.aborted) throw new ProofOfWorkAborted()
  const worker = new Worker(new URL('./knock-pow.worker.ts', import.meta.url), { type: 'module' })
  const settled = new AbortController()
  const options = { signal: settled.signal }
  try {
    return await new Promise<string>((resolve, reject) => {
      const fail = (reason?: string) => reject(new Error(reason ?? 'The search for a proof failed'))
      const onReport = ({ data }: MessageEvent<KnockPowReport>) => {
        if (data.type === 'progress') onProgress?.(data.tried)
        else if (data.type === 'done' && data.nonce) resolve(data.nonce)
        else fail(errorMessageOf(data))
      }
      signal?.addEventListener('abort', () => reject(new ProofOfWorkAborted()), options)
      worker.addEventListener('error', (event) => fail(errorMessageOf(event)), options)
      worker.addEventListener('message', onReport, options)
      worker.postMessage(task)
    })
  } finally {
    settled.abort()
    worker.terminate()
  }
}
