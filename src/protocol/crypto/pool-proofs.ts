import { bytesToHex, getCrypto, sha256Hex, utf8 } from '../encoding'
import { CLIENT_POOL_PROOF_CONTEXT } from '../labels'

/** A pool that a client can prove to a relay, without sending its key. */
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

/** The proof of a bare challenge. */
export async function createPoolProof(challenge: string, poolKey: string): Promise<string> {
  requirePlainChallenge(challenge)
  return keyedHash(challenge, poolKey)
}

/** A proof that holds for one relay only, so that it cannot be passed on to another. */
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
  requirePlainChallenge(challenge)
  return [CLIENT_POOL_PROOF_CONTEXT, normalizeRelayHost(relayAddress), challenge].join('\0')
}

export function normalizeRelayHost(address: string): string {
  const scheme = address.indexOf('://')
  const [authority = ''] = (scheme < 0 ? address : address.slice(scheme + 3)).split(/[/?#]/, 1)
  return authority
    .slice(authority.lastIndexOf('@') + 1)
    .trim()
    .toLowerCase()
    .replace(/:(443|80)$/, '')
    .replace(/\.$/, '')
}

/**
 * The relay chooses the challenge. With NUL characters in it, the answer to a bare challenge could
 * be the bound proof that another relay waits for.
 */
export function requirePlainChallenge(challenge: string): void {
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
