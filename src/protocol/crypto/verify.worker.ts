/*
 * Announces 'ready' once its listener is set, then answers each batch with verdicts in the same
 * order, undefined where a check threw.
 */
import { verifyText } from './ecdsa'
import type { SignedText, VerifyAnswer } from './verify-aside'

const report = (answer: VerifyAnswer): void => postMessage(answer)

addEventListener('message', async ({ data }: MessageEvent<readonly SignedText[]>) => {
  const verdicts = data.map(({ text, signature, publicKey }) =>
    verifyText(text, signature, publicKey).catch(() => undefined),
  )
  report(await Promise.all(verdicts))
})
report('ready')
