import { sha256 } from '@noble/hashes/sha2.js'
import { sha256Hex, utf8 } from '@/protocol/encoding'
import { POW_KNOCK_CONTEXT } from '@/protocol/labels'
import { knockPowPayload, solveProofOfWork } from '@/protocol/crypto/pow'
import { computeMailboxChatId } from '@/protocol/crypto/vault-keys'
import { bench } from '../bench'

const TRIES = 100_000
const payload = knockPowPayload(computeMailboxChatId('key'), 15_000_000, sha256Hex('sealed'))

export default bench({
  in: 'chromium',
  measures: [
    {
      name: '100,000 proof-of-work attempts',
      atMost: 1,
      bare() {
        const text = utf8(`${POW_KNOCK_CONTEXT}:${payload}:54321`)
        for (let tried = 0; tried < TRIES; tried++) sha256(text)
      },
      async ours() {
        const start = performance.now()
        const search = new AbortController()
        let hashed = 0
        const onProgress = (tried: number): void => {
          hashed = tried
          if (tried >= TRIES) search.abort()
        }
        // No digest will reach this difficulty, so only the abort ends the search.
        await solveProofOfWork(POW_KNOCK_CONTEXT, payload, 200, {
          signal: search.signal,
          onProgress,
        }).catch(() => {})
        // Progress is reported every 4096 attempts, so scale the time back to exactly TRIES.
        return ((performance.now() - start) * TRIES) / hashed
      },
    },
  ],
})
