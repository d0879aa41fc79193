import { isNonEmptyString } from '@/base/values'
import { followSeatHotKey } from '@/keys/identity/hot-key-lifecycle'
import { getColdKeyAccess } from '@/keys/identity/key-source'
import { deriveAvatarDid } from '@/protocol/crypto/did'
import { secureId } from '@/protocol/encoding'
import type { ChatDatabase } from '@/storage/database'
import type { AvatarRow } from '@/storage/schema'
import type { LockholdIdentity, LockholdOperations } from './lockhold-service'

/** Thrown if the extension cannot speak for this device's identity. */
export class ForeignLockholdError extends Error {
  override readonly name = 'ForeignLockholdError'

  constructor(readonly code: 'lockhold-foreign' | 'lockhold-locked' = 'lockhold-foreign') {
    super(code === 'lockhold-locked' ? 'The extension is locked' : 'The extension holds other keys')
  }
}

/**
 * Returns the extension's identity. Throws `ForeignLockholdError` unless it is one of this device's,
 * with its current hot key: chats refuse what any other key signs. A device without an identity
 * accepts any.
 */
export async function requireOwnIdentity(
  db: ChatDatabase,
  lockhold: Pick<LockholdOperations, 'status' | 'identity'>,
): Promise<LockholdIdentity> {
  const { unlocked, hasProfile } = await lockhold.status()
  if (!unlocked) throw new ForeignLockholdError('lockhold-locked')
  if (!hasProfile) throw new ForeignLockholdError()
  const identity = await lockhold.identity()
  const { did, coldPublicKey, hotPublicKey } = identity
  if (![did, coldPublicKey, hotPublicKey].every(isNonEmptyString)) throw new ForeignLockholdError()
  if ((await deriveAvatarDid(coldPublicKey)) !== did) throw new ForeignLockholdError()
  if (!(await db.avatars.count())) return identity

  const avatar = await db.avatars.where({ did }).first()
  const current = avatar && (await db.hotKeys.get(avatar.currentHotKeyId))
  if (current?.publicKey === hotPublicKey) return identity
  if (current?.source === 'external' && (await adoptNewerHotKey(db, avatar!, hotPublicKey)))
    return identity
  throw new ForeignLockholdError()
}

/**
 * Another device may have replaced the hot key, and the extension may have got the new one from a
 * newer account file. Makes it the current key if the chats know it as such.
 */
async function adoptNewerHotKey(
  db: ChatDatabase,
  avatar: AvatarRow,
  publicKey: string,
): Promise<boolean> {
  const { id: avatarId } = avatar
  const known = await db.hotKeys.where({ avatarId }).toArray()
  if (known.some((row) => row.publicKey === publicKey)) return false
  const now = new Date()
  const id = secureId('hot')
  await db.hotKeys.add({
    id,
    avatarId,
    publicKey,
    source: 'external',
    createdAt: now,
    validFrom: now,
  })
  await followSeatHotKey({ db, cold: getColdKeyAccess() }, avatar)
  if ((await db.avatars.get(avatarId))?.currentHotKeyId === id) return true
  await db.hotKeys.delete(id)
  return false
}
