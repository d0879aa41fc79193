/*
 * Builds binary hash trees over lists of hashes, so that two sides can compare their lists by one
 * root, find the leaves that differ and prove that a leaf belongs to a root. Event hashes are
 * computed beforehand, asynchronously. The tree pads the finished hashes to a power of two and
 * builds its levels once, in the constructor; proofs, comparisons and the serialized form read
 * from those levels.
 */
import { bytesToHex, getCrypto, sha256Hex, utf8 } from '@/protocol/encoding'

/** The root of an empty tree, and the leaf that pads a tree to a power of two. */
export const ZERO_HASH = '0'.repeat(64)

/**
 * Synchronous, because the constructor builds the whole tree and cannot await.
 */
type HashText = (text: string) => string

/**
 * Computes an event's leaf hash. Uses Web Crypto, which hashes large envelopes off the main thread.
 */
export async function hashRawEvent({
  id,
  envelope,
}: {
  id: string
  envelope: string
}): Promise<string> {
  const digest = await getCrypto().subtle.digest('SHA-256', utf8(`${id}:${envelope}`))
  return bytesToHex(new Uint8Array(digest))
}

export interface MerkleProof {
  leafHash: string
  leafIndex: number
  /** The sibling hashes from the leaf up to the root. */
  path: { hash: string; position: 'left' | 'right' }[]
  root: string
}

/** The indexes of the leaves in which two trees differ. */
export interface TreeDifferences {
  different: number[]
  missingLocal: number[]
  missingRemote: number[]
}

export interface SerializedTree {
  root: string
  leaves: string[]
  depth: number
}

/** A binary hash tree. Two lists of leaves are equal exactly when their roots are. */
export class MerkleTree {
  /** The tree's levels, from the leaves up to the root. */
  readonly #levels: readonly (readonly string[])[]

  private constructor(
    leaves: readonly string[],
    private readonly hash: HashText,
  ) {
    this.#levels = levelsOver(leaves, hash)
  }

  static fromHashes(hashes: readonly string[], hash: HashText = sha256Hex): MerkleTree {
    // Starting at 1 gives an empty list one padding leaf, which is then also the root. Three
    // hashes get one padding leaf, five get three, four get none.
    let size = 1
    while (size < hashes.length) size *= 2
    const padding = Array.from({ length: size - hashes.length }, () => ZERO_HASH)
    return new MerkleTree([...hashes, ...padding], hash)
  }

  static fromData(texts: readonly string[], hash: HashText = sha256Hex): MerkleTree {
    return MerkleTree.fromHashes(texts.map(hash), hash)
  }

  static deserialize({ root, leaves }: SerializedTree, hash?: HashText): MerkleTree {
    // Serialized leaves include their padding and already number a power of two, so none is added
    // here.
    const tree = MerkleTree.fromHashes(leaves, hash)
    if (tree.getRoot() !== root) throw new Error('Merkle tree root mismatch after deserialization')
    return tree
  }

  getRoot = (): string => this.#levels.at(-1)![0]!
  getDepth = (): number => this.#levels.length - 1
  /**
   * Counts the padding too: a tree over three hashes answers 4.
   */
  getLeafCount = (): number => this.getLeafHashes().length
  getLeafHashes = (): readonly string[] => this.#levels[0]!
  getLeafHash = (index: number): string | null => this.getLeafHashes()[index] ?? null

  getProof(leafIndex: number): MerkleProof | null {
    const leafHash = this.getLeafHash(leafIndex)
    if (leafHash === null) return null
    const path = this.#levels.slice(0, -1).map((level, height) => {
      // Each level up halves the index, and flipping its lowest bit gives the sibling. In a tree
      // of eight, leaf 5 takes node 4 on the left, then node 3 to the right of node 2, then node 0
      // to the left of node 1.
      const index = leafIndex >> height
      const position = index % 2 ? ('left' as const) : ('right' as const)
      return { hash: level[index ^ 1]!, position }
    })
    return { leafHash, leafIndex, path, root: this.getRoot() }
  }

  static verifyProof({ leafHash, path, root }: MerkleProof, hash: HashText = sha256Hex): boolean {
    // The side matters, because the two hashes are joined as text in that order. With an empty
    // path the leaf hash itself has to equal the root.
    const end = path.reduce(
      (current, { hash: sibling, position }) =>
        hash(position === 'left' ? sibling + current : current + sibling),
      leafHash,
    )
    return end === root
  }

  verifyProof = (proof: MerkleProof): boolean => MerkleTree.verifyProof(proof, this.hash)

  static compare(
    local: MerkleTree,
    remote: MerkleTree,
  ): { equal: true } | ({ equal: false } & TreeDifferences) {
    if (local.getRoot() === remote.getRoot()) return { equal: true }
    return { equal: false, ...MerkleTree.findDifferences(local, remote) }
  }

  static findDifferences(local: MerkleTree, remote: MerkleTree): TreeDifferences {
    const found: TreeDifferences = { different: [], missingLocal: [], missingRemote: [] }
    const [own, theirs] = [local.getLeafHashes(), remote.getLeafHashes()]
    for (let index = 0; index < Math.max(own.length, theirs.length); index++) {
      // The shorter list counts as padded. With own leaves a, b and theirs a, c, d, ZERO_HASH,
      // index 1 is different, 2 is missing locally and 3 is skipped as equal.
      const [here = ZERO_HASH, there = ZERO_HASH] = [own[index], theirs[index]]
      if (here === there) continue
      if (here === ZERO_HASH) found.missingLocal.push(index)
      else if (there === ZERO_HASH) found.missingRemote.push(index)
      else found.different.push(index)
    }
    return found
  }

  serialize(): SerializedTree {
    return { root: this.getRoot(), leaves: [...this.getLeafHashes()], depth: this.getDepth() }
  }
}

function levelsOver(leaves: readonly string[], hash: HashText): (readonly string[])[] {
  const levels = [leaves]
  // The loop's update step pushes the level that its body has just made. Halving comes out even
  // because fromHashes pads to a power of two: four leaves give levels of 4, 2 and 1.
  for (let level = leaves; level.length > 1; levels.push(level)) {
    const below = level
    level = Array.from({ length: below.length / 2 }, (_, at) =>
      hash(below[2 * at]! + below[2 * at + 1]!),
    )
  }
  return levels
}
