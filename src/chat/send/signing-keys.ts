import type { HotKeyAccess } from '@/keys/identity/key-access'
import { HotKeyPendingError } from '@/keys/identity/hot-key-pending'
import type { AvatarRow } from '@/keys/rows'
import type { ChatContext } from '../chat-context'

type SigningContext = Pick<ChatContext, 'db' | 'keys' | 'membership' | 'verifier'>

/**
 * Returns the hot key to sign with in a chat: the one that we announced there, since members reject any
 * other. It can be an older key if a rotation was interrupted before it reached this chat.
 *
 * @throws HotKeyPendingError if the key has not yet arrived from the device that created it
 */
export async function getSigningKeys(
  context: SigningContext,
  avatar: Pick<AvatarRow, 'id' | 'did'>,
  chatId: string,
): Promise<HotKeyAccess> {
  const { hotKeys } = context.keys
  const seat = await context.verifier.resolver.resolve(chatId, avatar.did)
  const current = await hotKeys.publicKey(avatar.id)
  if (!hotKeys.forPublicKey || seat?.hotPublicKey === current) return hotKeys
  const key = await lastAnnouncedKey(context, avatar, chatId)
  if (!key || key === current) return hotKeys
  const named = hotKeys.forPublicKey(key)
  if ((await named.status(avatar.id)) === 'present') return named
  throw new HotKeyPendingError(chatId)
}

/**
 * Returns the newest of our keys that the chat has been told of. A join or rotation that is still
 * pending here counts, because the other members may have applied it already.
 */
async function lastAnnouncedKey(
  { db, membership, verifier }: SigningContext,
  { id: avatarId, did }: Pick<AvatarRow, 'id' | 'did'>,
  chatId: string,
): Promise<string | undefined> {
  const own = (await db.hotKeys.where({ avatarId }).sortBy('createdAt')).map((key) => key.publicKey)
  const pending = own.length > 1 ? await membership.pendingHotKeys(chatId, did) : []
  // The seat is read last, so that a rotation applied in between is not missed.
  const seated = (await verifier.resolver.resolve(chatId, did))?.hotPublicKey
  if (seated && !own.includes(seated)) return seated
  return own.findLast((key) => key === seated || pending.includes(key))
}
