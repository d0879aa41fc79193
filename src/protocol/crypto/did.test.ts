/*
 * Checks DID ownership proofs, the same check on a join event, and how DIDs are derived and
 * shortened. Each failing case alters one part of a valid proof or event.
 */
import { expect, test } from 'vitest'
import { newIdentity } from '@test/support/identity'
import { deriveAvatarDid, shortDidLabel, verifyDidOwnership, verifyJoinDidBinding } from './did'

test('a DID ownership proof verifies only for its own DID and hot key', async () => {
  const [anna, boris] = await Promise.all([newIdentity(), newIdentity()])
  const { did, hot, proof } = anna
  const verdicts = await Promise.all([
    verifyDidOwnership(did, hot.publicKey, proof),
    verifyDidOwnership(did, boris.hot.publicKey, proof),
    verifyDidOwnership(boris.did, hot.publicKey, proof),
    verifyDidOwnership(did, hot.publicKey, { ...proof, coldPublicKey: boris.cold.publicKey }),
    verifyDidOwnership(did, hot.publicKey, { ...proof, signature: 'no base64!' }),
    verifyDidOwnership(did, hot.publicKey, { ...proof, signature: '' }),
    verifyDidOwnership(did, hot.publicKey, undefined),
  ])
  // In call order: a foreign hot key or DID fails, Boris's cold key hashes to another DID, and a
  // malformed, empty or absent proof gives false and not an exception.
  expect(verdicts).toEqual([true, false, false, false, false, false, false])
  // The second call is served from the cache and must give the same result.
  expect(await verifyDidOwnership(did, hot.publicKey, proof)).toBe(true)

  const join = { T: 'J', S: did, pk: hot.publicKey, cpk: proof.coldPublicKey, cps: proof.signature }
  expect(await verifyJoinDidBinding(join)).toBe(true)
  expect(await verifyJoinDidBinding({ ...join, pk: boris.hot.publicKey })).toBe(false)
  // An object with a `length` is truthy, so only the string type check turns it away.
  expect(await verifyJoinDidBinding({ ...join, cps: { length: 9 } })).toBe(false)
})

test('derives a DID from the cold public key string, and shortens DIDs for labels', async () => {
  expect(await deriveAvatarDid('abc')).toBe(
    'did:kiv:avatar-DYu3G8aGTMBW1WrTw76zxQJQU4DHLw9MLyy7peG4LKkY',
  )
  // The first DID has 13 characters, one over the limit of 12, so its last eight are kept.
  expect([shortDidLabel('did:kiv:short'), shortDidLabel('did:a')]).toEqual(['…iv:short', 'did:a'])
})
