import { expect, test } from 'vitest'
import type { LockholdHolding } from '@/account/lockhold/lockhold-service'
import { proveDidOwnership } from '@/protocol/crypto/did'
import { signText } from '@/protocol/crypto/ecdsa'
import { newBase64KeyPair, newIdentity } from '@test/support/identity'
import { holdsKeysOf } from './prove-lockhold-keys'

const anna = await newIdentity()
const olderHotKey = await newBase64KeyPair()

/** An extension that holds Anna's keys, but for what `answer` and `signingKey` replace. */
const extension = (answer: LockholdHolding = {}, signingKey = anna.hot.privateKey) => ({
  verifyHolds: async () => ({
    held: true,
    proof: anna.proof,
    hotPublicKey: anna.hot.publicKey,
    ...answer,
  }),
  signMetadata: async ({ value }: Record<string, unknown>) => ({
    sig: await signText(String(value), signingKey),
  }),
})

test('lets keys be erased only if the extension can sign with the current ones', async () => {
  const mayErase = (lockhold: ReturnType<typeof extension>) =>
    holdsKeysOf(lockhold, anna.did, anna.hot.publicKey)
  expect(await mayErase(extension())).toBe(true)

  // A valid proof by the same cold key, but for the older hot key.
  const proofOfOlderKey = await proveDidOwnership(
    anna.did,
    olderHotKey.publicKey,
    anna.cold.privateKey,
    anna.cold.publicKey,
  )
  const older = { proof: proofOfOlderKey, hotPublicKey: olderHotKey.publicKey }
  // The older hot key comes with a matching proof and signature, so only the comparison with the
  // current key refuses it. In the last case the whole answer is right and only the signature over
  // the random text is wrong.
  const refused = {
    'no identity': extension({ held: false }),
    'no proof': extension({ proof: null }),
    'a proof for another key': extension({ proof: proofOfOlderKey }),
    'an older hot key': extension(older, olderHotKey.privateKey),
    'a proof copied from a join event': extension({}, olderHotKey.privateKey),
  }
  // The case name is passed as the message, so a failure shows which extension was accepted.
  for (const [name, lockhold] of Object.entries(refused))
    expect(await mayErase(lockhold), name).toBe(false)
})
