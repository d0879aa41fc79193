import { signText, verifyText } from './ecdsa'
import { base58Encode, getCrypto, utf8 } from '../encoding'
import { DID_OWNERSHIP_TAG } from '../labels'
import type { DidOwnershipProof, ProtocolEvent } from '../types'

export const AVATAR_DID_PREFIX = 'did:kiv:avatar-'

/** Returns a fallback display name for an avatar whose name is unknown. */
export const shortDidLabel = (did: string): string => (did.length > 12 ? `…${did.slice(-8)}` : did)

/** Shortens a DID for display, keeping its start and end. */
export const abbreviateDid = (did: string): string =>
  did.length > 24 ? `${did.slice(0, 12)}...${did.slice(-8)}` : did

/** Returns a member's name, or an empty string for somebody who was invited by their DID alone. */
export const nameInSeat = ({
  avatarDid,
  avatarName = '',
}: {
  avatarDid: string
  avatarName?: string
}): string => (avatarName === abbreviateDid(avatarDid) ? '' : avatarName)

/** Hashes the key's string form, so a different encoding of the same key gives a different DID. */
export async function hashPublicKey(publicKey: string): Promise<string> {
  const digest = await getCrypto().subtle.digest('SHA-256', utf8(publicKey))
  return base58Encode(new Uint8Array(digest))
}

export const deriveAvatarDid = async (coldPublicKey: string): Promise<string> =>
  AVATAR_DID_PREFIX + (await hashPublicKey(coldPublicKey))

export const didOwnershipPayload = (did: string, hotPublicKey: string): string =>
  `${DID_OWNERSHIP_TAG}${did}:${hotPublicKey}`

export async function proveDidOwnership(
  did: string,
  hotPublicKey: string,
  coldPrivateKey: string,
  coldPublicKey: string,
): Promise<DidOwnershipProof> {
  const signature = await signText(didOwnershipPayload(did, hotPublicKey), coldPrivateKey)
  return { coldPublicKey, signature }
}

/** An unverified proof from an event or card. Its fields may be missing. */
type ClaimedProof = { [Part in keyof DidOwnershipProof]?: DidOwnershipProof[Part] | undefined }

const MEMO_LIMIT = 512
const checked = new Map<string, boolean>()

/** Whether the DID's cold key has signed this hot key. Recent results are cached. */
export async function verifyDidOwnership(
  did: string,
  hotPublicKey: string,
  proof: ClaimedProof | null | undefined,
): Promise<boolean> {
  const { coldPublicKey, signature } = proof ?? {}
  if (!coldPublicKey || !signature) return false

  const memo = [did, hotPublicKey, coldPublicKey, signature].join('|')
  const known = checked.get(memo)
  if (known !== undefined) return known

  const holds = await ownershipHolds(did, hotPublicKey, coldPublicKey, signature).catch(() => false)
  if (checked.size >= MEMO_LIMIT) checked.delete(checked.keys().next().value!)
  checked.set(memo, holds)
  return holds
}

async function ownershipHolds(
  did: string,
  hotPublicKey: string,
  coldPublicKey: string,
  signature: string,
): Promise<boolean> {
  if ((await deriveAvatarDid(coldPublicKey)) !== did) return false
  return verifyText(didOwnershipPayload(did, hotPublicKey), signature, coldPublicKey)
}

export const resetDidOwnershipMemo = (): void => checked.clear()

/** Whether the hot key carried in an event has a valid ownership proof for the sender's DID. */
export async function verifyJoinDidBinding(event: ProtocolEvent): Promise<boolean> {
  const { S, pk, cpk, cps } = event
  if (!S || typeof pk !== 'string' || typeof cpk !== 'string' || typeof cps !== 'string')
    return false
  return verifyDidOwnership(S, pk, { coldPublicKey: cpk, signature: cps })
}
