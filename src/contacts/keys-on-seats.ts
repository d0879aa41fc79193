import type { ChatDatabase } from '@/storage/database'

/** Returns the keys that a person announced last in one of the user's chats. */
export async function keysOnSeats(
  { chatIntroductions }: Pick<ChatDatabase, 'chatIntroductions'>,
  avatarDid: string,
): Promise<{ hotPublicKey: string; coldPublicKey?: string } | undefined> {
  const seats = await chatIntroductions.where({ avatarDid }).toArray()
  // An invitee has no key of their own yet.
  const [latest] = seats
    .filter(({ hotPublicKey }) => hotPublicKey)
    .sort((a, b) => Number(b.hotKeyAt ?? b.introducedAt) - Number(a.hotKeyAt ?? a.introducedAt))
  if (!latest) return undefined
  const { hotPublicKey, coldPublicKey } = latest
  return { hotPublicKey, ...(coldPublicKey && { coldPublicKey }) }
}
