/*
 * Checks Merkle trees built from a fixed series of leaf hashes: root and shape, proofs, comparison
 * and serialization. Leaf counts of three and five are not powers of two, so the cases also cover
 * the zero-hash padding, which counts as leaves in proofs but not as differences.
 */
import { expect, it } from 'vitest'
import { sha256Hex } from '@/protocol/encoding'
import { hashRawEvent, MerkleTree, ZERO_HASH } from './merkle'

const leaves = (count: number) => Array.from({ length: count }, (_, at) => sha256Hex(`leaf ${at}`))
const [one, two, three] = leaves(3) as [string, string, string]

it.each([
  ['no leaves', [], ZERO_HASH, 0, 1],
  ['one leaf, which is its own root', [one], one, 0, 1],
  [
    'three leaves, filled up to four',
    [one, two, three],
    sha256Hex(sha256Hex(one + two) + sha256Hex(three + ZERO_HASH)),
    2,
    4,
  ],
])('computes the root, depth and leaf count for %s', (_, hashes, root, depth, count) => {
  const tree = MerkleTree.fromHashes(hashes)
  expect([tree.getRoot(), tree.getDepth(), tree.getLeafCount()]).toEqual([root, depth, count])
})

it('verifies a proof for every leaf, including padding, and rejects an altered proof', () => {
  const tree = MerkleTree.fromHashes(leaves(5))
  // Five leaves are padded to eight, so indexes 5 to 7 prove padding and 8 is out of range.
  for (let index = 0; index < 8; index++) {
    const proof = tree.getProof(index)!
    expect(tree.verifyProof(proof)).toBe(true)
    // Replacing one sibling hash on the path must change the recomputed root.
    proof.path[1]!.hash = one
    expect(MerkleTree.verifyProof(proof)).toBe(false)
  }
  expect(tree.getProof(8)).toBeNull()
  expect(tree.getLeafHash(-1)).toBeNull()
})

it('reports different and missing leaves and ignores padding', () => {
  const [local, remote] = [MerkleTree.fromHashes(leaves(3)), MerkleTree.fromHashes(leaves(5))]
  const none = { different: [], missingLocal: [], missingRemote: [] }
  // Index 3 is padding locally but a real leaf remotely, so it counts as missing, as does 4. The
  // remote padding at 5 to 7 is not reported.
  expect(MerkleTree.compare(local, remote)).toEqual({ equal: false, ...none, missingLocal: [3, 4] })
  expect(MerkleTree.findDifferences(remote, local)).toEqual({ ...none, missingRemote: [3, 4] })
  const changed = MerkleTree.fromHashes([one, one, three])
  expect(MerkleTree.findDifferences(local, changed)).toEqual({ ...none, different: [1] })
  expect(MerkleTree.compare(local, MerkleTree.fromHashes(leaves(3)))).toEqual({ equal: true })
})

it('round-trips through serialization and rejects altered leaves', () => {
  const written = MerkleTree.fromData(['a', 'b', 'c']).serialize()
  expect(MerkleTree.deserialize(written).getRoot()).toBe(written.root)
  // A single leaf is its own root, which cannot match the root stored for three leaves.
  expect(() => MerkleTree.deserialize({ ...written, leaves: [one] })).toThrow('root mismatch')
})

it('hashes an event from its id and envelope', async () => {
  expect(await hashRawEvent({ id: 'a', envelope: 'b' })).toBe(sha256Hex('a:b'))
})
