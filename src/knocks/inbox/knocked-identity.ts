import type { ChatDatabase } from '@/storage/database'
import type { AvatarRow, KnockRecord } from '@/storage/schema'

/** Returns the user's identity whose key a knock was sealed for. It need not be the current one. */
export async function knockedIdentity(
  db: ChatDatabase,
  { recipientHotPublicKey: key }: Pick<KnockRecord, 'recipientHotPublicKey'>,
): Promise<AvatarRow | undefined> {
  const owner = key && (await db.hotKeys.filter(({ publicKey }) => publicKey === key).first())
  return owner ? db.avatars.get(owner.avatarId) : undefined
}
