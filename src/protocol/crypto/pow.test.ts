/*
 * Checks the proof-of-work solver and verifier against a separate search built on Node's SHA-256,
 * so both hash implementations must settle on the same nonce. The shared payload goes through the
 * solver, and the nonce it finds goes back through the verifier. Other cases pin down the bit
 * count, the epoch border, the progress reports and aborting.
 */
import { createHash } from 'node:crypto'
import { describe, expect, it, vi } from 'vitest'
import {
  knockPowPayload,
  leadingZeroBits,
  powEpoch,
  ProofOfWorkAborted,
  solveProofOfWork,
  verifyProofOfWork,
} from './pow'

const PAYLOAD = knockPowPayload('__v0:knock:0', 14_800_000, 'ab'.repeat(32))

/** Reference solver: tries each nonce in order, using Node's SHA-256. */
function firstNonce(bits: number): string {
  for (let nonce = 0; ; nonce++) {
    const digest = createHash('sha256').update(`tea:${PAYLOAD}:${nonce}`).digest('hex')
    // The shift keeps only the top `bits` bits of the digest: for 8 bits it drops 248, leaving the
    // first byte, which must be 0.
    if (BigInt(`0x${digest}`) >> BigInt(256 - bits) === 0n) return String(nonce)
  }
}

// For [0, 0, 31], two zero bytes give 16 bits and 31 (00011111) adds 3, making 19.
it.each([
  [[0, 0, 31], 19],
  [[0, 1], 15],
  [[128, 0], 0],
  [[...new Uint8Array(32)], 256],
])('%j starts with %i zero bits', (bytes, bits) => {
  expect(leadingZeroBits(new Uint8Array(bytes))).toBe(bits)
})

it('a proof-of-work epoch lasts two minutes', () => {
  expect([119_999, 120_000].map((now) => powEpoch(now))).toEqual([0, 1])
})

describe('solveProofOfWork', () => {
  it.each([1, 8, 14])('finds the first nonce with %i leading zero bits', async (bits) => {
    const nonce = await solveProofOfWork('tea', PAYLOAD, bits)
    expect(nonce).toBe(firstNonce(bits))
    expect(verifyProofOfWork('tea', PAYLOAD, nonce, bits)).toBe(true)
    expect(verifyProofOfWork('coffee', PAYLOAD, nonce, 40)).toBe(false)
    expect(verifyProofOfWork('tea', PAYLOAD, '', bits)).toBe(false)
  })

  it('returns immediately when the difficulty is 0', async () => {
    const onProgress = vi.fn()
    expect(await solveProofOfWork('tea', PAYLOAD, 0, { onProgress })).toBe('0')
    expect(onProgress).not.toHaveBeenCalled()
    expect(verifyProofOfWork('tea', PAYLOAD, '', 0)).toBe(true)
  })

  it('reports progress periodically, then the total number of attempts', async () => {
    const heard: number[] = []
    const onProgress = (tried: number) => void heard.push(tried)
    const tries = Number(await solveProofOfWork('tea', PAYLOAD, 14, { onProgress })) + 1
    // Nonces start at 0, hence the + 1 above. A success on attempt 4096 itself is reported once,
    // as the total, so steps are counted up to tries - 1.
    const steps = Array.from({ length: Math.floor((tries - 1) / 4096) }, (_, i) => (i + 1) * 4096)
    expect(heard).toEqual([...steps, tries])
  })

  it('rejects when aborted before or during the search', async () => {
    const signal = AbortSignal.abort()
    await expect(solveProofOfWork('tea', PAYLOAD, 9, { signal })).rejects.toThrow(
      ProofOfWorkAborted,
    )
    // Abort from a timer, which only fires if the solver yields to the event loop.
    const running = new AbortController()
    setTimeout(() => running.abort(), 5)
    // 200 zero bits are out of reach in practice, so only the abort can end this search. The
    // controller itself serves as the options object because it has a `signal` property.
    await expect(solveProofOfWork('tea', PAYLOAD, 200, running)).rejects.toThrow(
      'proof of work: aborted',
    )
  })
})
