import { bytesToHex, getCrypto, sha256Hex, utf8 } from '../encoding'
import { CLIENT_POOL_PROOF_CONTEXT } from '../labels'

/** What a client needs to authenticate to a pool. The key itself is never sent to the relay. */
export interface PoolAuthConfig {
  id: string
  slug: string
  key: string
}

export const computePoolId = async (slug: string, poolKey: string): Promise<string> =>
  sha256Hex(slug + poolKey)

export const createPoolAuthConfig = async (slug: string, key: string): Promise<PoolAuthConfig> => ({
  id: await computePoolId(slug, key),
  slug,
  key,
})

/** Answers a relay's challenge with an HMAC that is not bound to the relay's host. */
export async function createPoolProof(challenge: string, poolKey: string): Promise<string> {
  assertChallengeHasNoNul(challenge)
  return keyedHash(challenge, poolKey)
}

/**
 * Answers a challenge with an HMAC bound to the relay's host, so that it cannot be replayed to
 * another relay.
 */
export const createBoundPoolProof = async (
  challenge: string,
  poolKey: string,
  relayAddress: string,
): Promise<string> => keyedHash(clientProofMessage(challenge, relayAddress), poolKey)

type ByPoolId = Readonly<Record<string, string>>

export const createPoolProofs = (
  challenges: ByPoolId,
  poolKeys: ByPoolId,
): Promise<Record<string, string>> => proofsOf(challenges, poolKeys, createPoolProof)

export const createBoundPoolProofs = (
  challenges: ByPoolId,
  poolKeys: ByPoolId,
  relayAddress: string,
): Promise<Record<string, string>> =>
  proofsOf(challenges, poolKeys, (challenge, key) =>
    createBoundPoolProof(challenge, key, relayAddress),
  )

export function clientProofMessage(challenge: string, relayAddress: string): string {
  assertChallengeHasNoNul(challenge)
  return [CLIENT_POOL_PROOF_CONTEXT, normalizeRelayHost(relayAddress), challenge].join('\0')
}

export const normalizeRelayHost = (address: string): string =>
  hostOf(address)
    .trim()
    .toLowerCase()
    .replace(/:(443|80)$/, '')
    .replace(/\.$/, '')

/**
 * Reads an address as the socket does. Otherwise a proof could be bound to another relay than the one
 * that gets it: "wss://one\@two" leads to "one".
 */
function hostOf(address: string): string {
  if (/^\s*wss?:/i.test(address) && URL.canParse(address)) return new URL(address).host
  const [authority = ''] = address.split(/[/?#\\]/, 1)
  return authority.slice(authority.lastIndexOf('@') + 1)
}

/**
 * Throws if a challenge contains NUL. Otherwise a malicious relay could craft one whose unbound
 * proof is a valid bound proof for another relay.
 */
export function assertChallengeHasNoNul(challenge: string): void {
  if (!isPlainChallenge(challenge)) throw new Error('Pool challenge holds a NUL character')
}

const isPlainChallenge = (challenge: string) => !challenge.includes('\0')

async function proofsOf(
  challenges: ByPoolId,
  poolKeys: ByPoolId,
  prove: (challenge: string, poolKey: string) => Promise<string>,
): Promise<Record<string, string>> {
  const provable = Object.entries(challenges).filter(([id, challenge]) => {
    if (!Object.hasOwn(poolKeys, id) || !poolKeys[id]) return false
    if (isPlainChallenge(challenge)) return true
    console.warn('[PoolProofs] Challenge with a NUL character refused for pool', id)
    return false
  })
  const proofs = provable.map(
    async ([id, challenge]) => [id, await prove(challenge, poolKeys[id]!)] as const,
  )
  return Object.fromEntries(await Promise.all(proofs))
}

async function keyedHash(message: string, poolKey: string): Promise<string> {
  const { subtle } = getCrypto()
  const algorithm = { name: 'HMAC', hash: 'SHA-256' }
  const key = await subtle.importKey('raw', utf8(poolKey), algorithm, false, ['sign'])
  return bytesToHex(new Uint8Array(await subtle.sign('HMAC', key, utf8(message))))
}
