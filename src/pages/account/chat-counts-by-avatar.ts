import { currentIdentity } from '@/account/current-user'
import { db } from '@/storage/database'

/** Returns how many of the chats each identity takes part in, by identity id. */
export async function chatCountsByAvatar(
  chats: readonly { id: string }[],
): Promise<Map<string, number>> {
  // With a local node, the page stores no chats, and there is one identity.
  const stored = await db.chats.bulkGet(chats.map(({ id }) => id))
  const counts = new Map<string, number>()
  for (const chat of stored) {
    const avatarId = chat?.participantAvatarId || currentIdentity()?.id
    if (avatarId) counts.set(avatarId, (counts.get(avatarId) ?? 0) + 1)
  }
  return counts
}
