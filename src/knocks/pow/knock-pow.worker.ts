/*
 * Runs the proof-of-work search off the main thread and posts its progress, then the nonce or an
 * error.
 */
import { solveProofOfWork } from '@/protocol/crypto/pow'
import type { KnockPowReport, KnockPowTask } from './solve-knock-pow'

const report = (message: KnockPowReport): void => postMessage(message)

addEventListener('message', ({ data }: MessageEvent<KnockPowTask>) => {
  const { context, payload, difficulty } = data
  const onProgress = (tried: number) => report({ type: 'progress', tried })
  // A rejected promise does not fire the Worker's error event, so failures must be posted.
  solveProofOfWork(context, payload, difficulty, { onProgress }).then(
    (nonce) => report({ type: 'done', nonce }),
    (error: unknown) => report({ type: 'error', message: String(error) }),
  )
})
