import {
  createHash,
  createHmac,
  createPublicKey,
  randomBytes,
  verify,
  type KeyObject,
} from 'node:crypto'
import { CLIENT_POOL_PROOF_CONTEXT } from '@/protocol/labels'
import { isFields, stringOrEmpty, stringItems, type Fields } from './message'
import type { Pool } from './pool'

/** A relay's pools, by pool id. */
export type Pools = ReadonlyMap<string, Pool>

/** One round of pool authentication: the requested pools and their challenges. */
export interface AuthRound {
  poolIds: string[]
  /** Single-use challenges, by pool id. */
  challenges: Map<string, string>
}

export const poolsById = (pools: Pool[]): Pools =>
  new Map(pools.map((pool) => [sha256(pool.slug + pool.key), pool]))

export function startAuthRound(request: Fields, pools: Pools): AuthRound {
  const poolIds = stringItems(request.poolIds)
  const known = poolIds.filter((id) => pools.has(id) || mailboxKey(id))
  return { poolIds, challenges: new Map(known.map((id) => [id, randomBytes(32).toString('hex')])) }
}

/** Verifies the proofs and returns the result for each pool. Consumes the round's challenges. */
export function verifyAuthRound(
  { poolIds, challenges }: AuthRound,
  answer: Fields,
  host: string,
  pools: Pools,
): Map<string, boolean> {
  const hostHolds = answer.boundHost === host
  const proofs = textMap(answer.proofs)
  const boundProofs = textMap(answer.boundProofs)
  const holds = (id: string): boolean => {
    const challenge = challenges.get(id)
    if (!challenge || !hostHolds) return false
    const bound = [CLIENT_POOL_PROOF_CONTEXT, host, challenge].join('\0')
    return (
      proves(id, challenge, proofs.get(id), pools) && proves(id, bound, boundProofs.get(id), pools)
    )
  }
  const results = new Map(poolIds.map((id) => [id, holds(id)]))
  challenges.clear()
  return results
}

/** Returns the pool's slug, which prefixes all its chat ids. */
export function slugOf(poolId: string, pools: Pools): string {
  return pools.get(poolId)?.slug ?? `__v${sha256(mailboxKey(poolId)).slice(0, 16)}`
}

/** Normalizes an address to the host name that pool proofs are bound to. */
export function boundHost(address: string): string {
  return address
    .replace(/^.*?:\/\//s, '')
    .replace(/[/?#].*$/s, '')
    .replace(/^.*@/s, '')
    .trim()
    .toLowerCase()
    .replace(/:(443|80)$/, '')
    .replace(/\.$/, '')
}

export const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex')

/** Returns the public key embedded in a mailbox pool's id, or an empty string for other pools. */
const mailboxKey = (poolId: string): string => (poolId.startsWith('vlt:') ? poolId.slice(4) : '')

function proves(id: string, message: string, proof: string | undefined, pools: Pools): boolean {
  if (!proof) return false
  const pool = pools.get(id)
  if (pool) return proof === createHmac('sha256', pool.key).update(message).digest('hex')
  const key = publicKey(mailboxKey(id))
  // A signature is 64 bytes, encoded as unpadded base64url.
  if (!key || !/^[\w-]{86}$/.test(proof)) return false
  const signature = Buffer.from(proof, 'base64url')
  return verify('sha256', Buffer.from(message), { key, dsaEncoding: 'ieee-p1363' }, signature)
}

function publicKey(text: string): KeyObject | undefined {
  if (!/^[\w-]+$/.test(text)) return undefined
  try {
    const key = createPublicKey({
      key: Buffer.from(text, 'base64url'),
      format: 'der',
      type: 'spki',
    })
    return key.asymmetricKeyDetails?.namedCurve === 'prime256v1' ? key : undefined
  } catch {
    return undefined
  }
}

const textMap = (value: unknown): Map<string, string> =>
  new Map(
    Object.entries(isFields(value) ? value : {}).map(([id, text]) => [id, stringOrEmpty(text)]),
  )
