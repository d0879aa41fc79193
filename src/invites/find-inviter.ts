import type { ChatContext } from '@/chat/chat-context'
import { parseInviteToken, verifyInviteToken } from '@/protocol/contact/invites'
import { seatsInAllChats } from '@/storage/user/identities'
import type { InviteData } from './link'

/**
 * Returns the DID of an invite's author, or undefined if the invite names somebody whom the user knows from a
 * chat, but who has not signed it. Anybody can write another's DID into a link, and the user would see that name.
 */
export async function findInviter(
  { db, verifier }: Pick<ChatContext, 'db' | 'verifier'>,
  { chatId, createdBy: did, inviteToken = '' }: InviteData,
): Promise<string | undefined> {
  const isSignedWith = async (keys: readonly string[]) => {
    for (const key of new Set(keys))
      if ((await verifyInviteToken(inviteToken, chatId, key, 0)).valid) return true
    return false
  }
  const seats = (await seatsInAllChats(db, [did])).filter(({ hotPublicKey }) => hotPublicKey)
  if (!seats.length) return did
  const claim = parseInviteToken(inviteToken)
  if (claim?.i !== did) return undefined
  if (await isSignedWith(seats.map(({ hotPublicKey }) => hotPublicKey))) return did
  // The link may be older than a change of her hot key.
  const { resolver } = verifier
  const earlier = seats.map((seat) => resolver.keysAt(seat.chatId, did, claim.ts * 1000))
  return (await isSignedWith((await Promise.all(earlier)).flat())) ? did : undefined
}
