import { isNonEmptyString } from '@/base/values'
import { translate } from '@/locales'
import { deriveAvatarDid } from '@/protocol/crypto/did'
import type { ChatDatabase } from '@/storage/database'
import { lockholdLinkText } from './lockhold-link'
import type { LockholdIdentity, LockholdOperations } from './lockhold-service'

/**
 * Thrown if the extension cannot speak for this device's identity. The message is for the user.
 */
export class ForeignLockholdError extends Error {
  override readonly name = 'ForeignLockholdError'

  constructor(messageKey = 'profile.coldkey.wipe_not_held') {
    super(translate(messageKey))
  }
}

/**
 * Returns the extension's identity. Throws `ForeignLockholdError` unless it is one of this device's,
 * with its current hot key: chats refuse what any other key signs. A device without an identity
 * accepts any.
 */
export async function requireOwnIdentity(
  db: Pick<ChatDatabase, 'avatars' | 'hotKeys'>,
  lockhold: Pick<LockholdOperations, 'status' | 'identity'>,
): Promise<LockholdIdentity> {
  const { unlocked, hasProfile } = await lockhold.status()
  if (!unlocked) throw new ForeignLockholdError(lockholdLinkText('locked'))
  if (!hasProfile) throw new ForeignLockholdError()
  const identity = await lockhold.identity()
  const { did, coldPublicKey, hotPublicKey } = identity
  if (![did, coldPublicKey, hotPublicKey].every(isNonEmptyString)) throw new ForeignLockholdError()
  if ((await deriveAvatarDid(coldPublicKey)) !== did) throw new ForeignLockholdError()
  if (!(await db.avatars.count())) return identity

  const avatar = await db.avatars.where({ did }).first()
  const hotKey = avatar && (await db.hotKeys.get(avatar.currentHotKeyId))
  if (hotKey?.publicKey !== hotPublicKey) throw new ForeignLockholdError()
  return identity
}
