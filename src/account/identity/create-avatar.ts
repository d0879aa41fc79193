import { hasVisibleText } from '@/base/has-visible-text'
import { avatarKeyCache } from '@/keys/identity/avatar-key-cache'
import { generateAvatarKeysV2, hashPublicKey } from '@/keys/crypto/did-crypto'
import { currentLocale } from '@/locales'
import { isLanguageTag } from '@/protocol/codes'
import { secureId } from '@/protocol/encoding'
import { db } from '@/storage/database'
import type { AvatarRow } from '@/storage/schema'
import { currentIdentity, localUser, ownIdentities } from '../current-user'
import { accountPorts } from '../ports'
import { applyIdentityChange, loadAvatars } from './identities'

const NAME_LENGTH = 50
const DESCRIPTION_LENGTH = 200

/** Whether a device may create more than one identity. An account import can still bring several. */
export const multiAvatarEnabled = (): boolean => false

let creating: Promise<AvatarRow> | undefined

/**
 * Creates the device's identity. Concurrent calls share one result. The lock password is for a local
 * node that has none yet.
 */
export const createAvatar = (
  name: string,
  description?: string,
  image?: string,
  language?: string,
  lockPassword?: string,
): Promise<AvatarRow> =>
  (creating ??= (
    accountPorts.get().nodeIdentity?.create(name.trim(), language, lockPassword) ??
    create(name, {
      ...(description && { description }),
      ...(image && { image }),
      ...(language && { language }),
    })
  ).finally(() => (creating = undefined)))

async function create(
  name: string,
  details: Pick<AvatarRow, 'description' | 'image' | 'language'>,
): Promise<AvatarRow> {
  const user = localUser()
  if (!user) throw new Error('No local user initialized')
  const { language = currentLocale() } = details
  if (!isLanguageTag(language)) throw new Error('Not a BCP 47 language tag')
  if (ownIdentities().length && !multiAvatarEnabled())
    throw new Error('This device already has an identity, and no second one is created')
  try {
    const id = secureId('avatar')
    const { did, coldKey, hotKey } = await generateAvatarKeysV2(id, name)
    await db.saveColdKey(coldKey)
    await db.saveHotKey(hotKey)
    avatarKeyCache.set(id, {
      hotPublicKey: hotKey.publicKey,
      coldPublicKey: coldKey.publicKey,
      coldPublicKeyHash: await hashPublicKey(coldKey.publicKey),
    })
    const now = new Date()
    const avatar: AvatarRow = {
      ...details,
      language,
      id,
      name: name.trim(),
      languageAt: now,
      localUserId: user.id,
      did,
      coldKeyId: coldKey.id,
      currentHotKeyId: hotKey.id,
      createdAt: now,
      isDefault: true,
    }
    if (!(await addUnlessTaken(avatar))) {
      await Promise.all([db.coldKeys.delete(coldKey.id), db.hotKeys.delete(hotKey.id)])
      await loadAvatars()
      return currentIdentity()!
    }
    applyIdentityChange([avatar])
    await makeMailbox()
    return avatar
  } catch (error) {
    console.error('Failed to create avatar:', error)
    throw error
  }
}

/** Stores the identity, unless another tab has created or imported one meanwhile. */
const addUnlessTaken = (avatar: AvatarRow): Promise<boolean> =>
  db.transaction('rw', db.avatars, async () => {
    const known = await db.getAvatarsForUser(avatar.localUserId)
    if (known.length && !multiAvatarEnabled()) return false
    await db.avatars.add(avatar)
    return true
  })

/**
 * Creates the mailbox pool right away: its keys derive from the current identity, and the first
 * join event refers to it.
 */
async function makeMailbox(): Promise<void> {
  try {
    const { ensureMailboxPool } = await import('../mailbox-pool')
    await ensureMailboxPool()
  } catch (error) {
    console.error('[Avatars] The mailbox pool is not there yet:', error)
  }
}

/** Returns an error message, or null if the name is valid. */
export function validateAvatarName(name: string): string | null {
  if (!hasVisibleText(name)) return 'Avatar name is required'
  return name.trim().length > NAME_LENGTH
    ? `Avatar name must be ${NAME_LENGTH} characters or less`
    : null
}

/** Returns an error message, or null if the description is valid. */
export const validateAvatarDescription = ({ length }: string): string | null =>
  length > DESCRIPTION_LENGTH
    ? `Description must be ${DESCRIPTION_LENGTH} characters or less`
    : null
