import type { LockholdOperations } from '@/account/lockhold/lockhold-service'
import { verifyDidOwnership } from '@/protocol/crypto/did'
import { verifyText } from '@/protocol/crypto/ecdsa'
import { isRecord, opaqueId } from '@/protocol/encoding'
import type { DidOwnershipProof } from '@/protocol/types'

/**
 * Returns whether the extension holds both keys of an identity, so that this device can erase its
 * own. Every join event contains an ownership proof, so that alone shows nothing: the current hot
 * key must also sign a random text.
 */
export async function holdsKeysOf(
  lockhold: Pick<LockholdOperations, 'verifyHolds' | 'signMetadata'>,
  did: string,
  hotPublicKey: string,
): Promise<boolean> {
  const answer = await lockhold.verifyHolds(did)
  const { held, proof } = answer
  if (held !== true || answer.hotPublicKey !== hotPublicKey || !isOwnershipProof(proof))
    return false
  if (!(await verifyDidOwnership(did, hotPublicKey, proof))) return false
  const value = opaqueId()
  const { sig } = await lockhold.signMetadata({ type: 'raw', value })
  return verifyText(value, sig, hotPublicKey).catch(() => false)
}

const isOwnershipProof = (value: unknown): value is DidOwnershipProof =>
  isRecord(value) && typeof value.coldPublicKey === 'string' && typeof value.signature === 'string'
