/*
 * Times the search for one knock's proof of work, then measures the longest stretch for which the
 * same search blocks the page. All runs solve the same terms for the same frame hash, so the work
 * does not vary between them.
 */
import { solveKnockPow } from '@/knocks/pow/solve-knock-pow'
import { sha256Hex } from '@/protocol/encoding'
import { POW_KNOCK_CONTEXT } from '@/protocol/labels'
import { knockPowPayload, solveProofOfWork } from '@/protocol/crypto/pow'
import { computeMailboxChatId } from '@/protocol/crypto/vault-keys'
import { longestBlockDuring } from '../support/frame-timing'
import { bench } from '../bench'

/** The first proof for this price is found after 2,076,378 attempts. */
const terms = { chatId: computeMailboxChatId('key'), epoch: 15_000_019, difficulty: 21 }
const frameHashHex = sha256Hex('sealed')

export default bench({
  in: 'chromium',
  measures: [
    {
      name: "a knock's proof of work after two million attempts",
      atMost: 1.3,
      async bare() {
        const payload = knockPowPayload(terms.chatId, terms.epoch, frameHashHex)
        await solveProofOfWork(POW_KNOCK_CONTEXT, payload, terms.difficulty)
      },
      async ours() {
        await solveKnockPow({ terms, frameHashHex })
      },
    },
    {
      name: 'the longest block of the page meanwhile',
      atMost: 50,
      async ours() {
        // This turns true only after the proof has resolved, so the condition passed below stays
        // false while the search runs.
        let isSolved = false
        const solve = async () => {
          await solveKnockPow({ terms, frameHashHex })
          isSolved = true
        }
        return longestBlockDuring(solve, () => isSolved)
      },
    },
  ],
})
