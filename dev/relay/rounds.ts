import {
  createHash,
  createHmac,
  createPublicKey,
  randomBytes,
  verify,
  type KeyObject,
} from 'node:crypto'
import { CLIENT_POOL_PROOF_CONTEXT } from '@/protocol/labels'
import { isMembers, textOf, textsOf, type Members } from './message'
import type { Pool } from './pool'

/** Pools of a relay by their id. */
export type Pools = ReadonlyMap<string, Pool>

/** What a connection was asked to prove. */
export interface Round {
  poolIds: string[]
  /** Challenges by pool id; each serves once. */
  challenges: Map<string, string>
}

export const poolsById = (pools: Pool[]): Pools =>
  new Map(pools.map((pool) => [sha256(pool.slug + pool.key), pool]))

export function openRound(request: Members, pools: Pools): Round {
  const poolIds = textsOf(request.poolIds)
  const known = poolIds.filter((id) => pools.has(id) || mailboxKey(id))
  return { poolIds, challenges: new Map(known.map((id) => [id, randomBytes(32).toString('hex')])) }
}

/** The verdict on each pool of the round, whose challenges are used up. */
export function closeRound(
  { poolIds, challenges }: Round,
  answer: Members,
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

/** The text with which all chats of a pool begin. */
export function slugOf(poolId: string, pools: Pools): string {
  return pools.get(poolId)?.slug ?? `__v${sha256(mailboxKey(poolId)).slice(0, 16)}`
}

/** The host that a client called, in the form that its proofs are bound to. */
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

/** The public key in a mailbox pool's id; empty for other pools. */
const mailboxKey = (poolId: string): string => (poolId.startsWith('vlt:') ? poolId.slice(4) : '')

function proves(id: string, message: string, proof: string | undefined, pools: Pools): boolean {
  if (!proof) return false
  const pool = pools.get(id)
  if (pool) return proof === createHmac('sha256', pool.key).update(message).digest('hex')
  const key = publicKey(mailboxKey(id))
  // 64 bytes as base64url without padding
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
  new Map(Object.entries(isMembers(value) ? value : {}).map(([id, text]) => [id, textOf(text)]))
