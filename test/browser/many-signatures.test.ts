/*
 * Settles the same batch of three checks (a good signature, a wrong text, an unusable key) and
 * expects identical results before a worker has been seen at work, with it, and after its error
 * event.
 */
import { expect, it, vi } from 'vitest'
import { signText } from '@/protocol/crypto/ecdsa'
import { verifyAside } from '@/protocol/crypto/verify-aside'
import { newBase64KeyPair } from '@test/support/identity'

it('verifies many signatures in a worker, and on the page if the worker fails', async () => {
  const post = vi.spyOn(Worker.prototype, 'postMessage')
  const { publicKey, privateKey } = await newBase64KeyPair()
  const signature = await signText('tea', privateKey)
  const verdicts = () =>
    Promise.allSettled([
      verifyAside('tea', signature, publicKey),
      verifyAside('coffee', signature, publicKey),
      verifyAside('tea', signature, 'no key'),
    ])
  const onPage = await verdicts()
  // A rejection has no value and maps to false too, so the status check below tells the bad key
  // from a mere mismatch.
  expect(onPage.map((each) => 'value' in each && each.value)).toEqual([true, false, false])
  expect(onPage[2]!.status).toBe('rejected')

  const inWorker = () => {
    void verdicts()
    return post.mock.contexts[0] as Worker | undefined
  }
  const worker = await vi.waitUntil(inWorker, { interval: 5, timeout: 30_000 })
  expect(await verdicts()).toEqual(onPage)

  const pending = verdicts()
  // Sent in the same turn as the calls, so it reaches the worker before their outcome can be
  // awaited.
  worker.dispatchEvent(new Event('error'))
  expect(await pending).toEqual(onPage)
  post.mockClear()
  expect(await verdicts()).toEqual(onPage)
  expect(post).not.toHaveBeenCalled()
})
