import type { HotKeyAccess } from '@/keys/identity/access'
import { HotKeyPendingError } from '@/keys/identity/hot-key-pending'
import type { AvatarRow } from '@/keys/ports'
import type { OwnPeople } from '@/storage/user/own-people'
import type { ChatContext } from '../context'

/** The own identity that a record speaks for: by avatar id, else by DID, else the current one. */
export const senderOf = async (
  context: ChatContext,
  senderAvatarId?: string,
): Promise<AvatarRow | undefined> =>
  senderAmong(await context.db.ownPeople(), context, senderAvatarId)

export const senderAmong = (
  people: OwnPeople,
  { currentAvatarId }: ChatContext,
  senderAvatarId = '',
): AvatarRow | undefined =>
  people.get(senderAvatarId) ??
  [...people.values()].find(({ did }) => did && did === senderAvatarId) ??
  people.get(currentAvatarId)

/** The same, while its hot key is here to sign. */
export async function signerOf(
  context: ChatContext,
  senderAvatarId = context.currentAvatarId,
): Promise<AvatarRow | undefined> {
  const sender = await senderOf(context, senderAvatarId)
  return sender && (await context.keys.hotKeys.status(sender.id)) === 'present' ? sender : undefined
}

/**
 * What signs for an identity in a chat: the hot key that its seat names, since the others refuse what
 * any other key has signed. A change of keys may have broken off before every chat had heard of it.
 * Fails while the key has not come from the device that made it.
 */
export async function hotKeysIn(
  { keys: { hotKeys }, verifier }: ChatContext,
  { id, did }: Pick<AvatarRow, 'id' | 'did'>,
  chatId: string,
): Promise<HotKeyAccess> {
  const seat = await verifier.resolver.resolve(chatId, did)
  if (!seat || !hotKeys.knownAs || seat.hotPublicKey === (await hotKeys.publicKey(id)))
    return hotKeys
  const named = hotKeys.knownAs(seat.hotPublicKey)
  if ((await named.status(id)) === 'present') return named
  throw new HotKeyPendingError(chatId)
}

/** As whom an identity signs. */
export const didOf = ({ did, id }: Pick<AvatarRow, 'did' | 'id'>): string => did || id

/** The present identity's DID, or an empty text while it is not known yet. */
export function currentAvatarDid(context: ChatContext): string {
  const { avatarDidCache, currentAvatarId, ports } = context
  const onScreen = ports.identity.current()?.did
  if (onScreen || !currentAvatarId) return onScreen ?? ''
  const known = avatarDidCache.get(currentAvatarId)
  if (known === undefined) void readDid(context, currentAvatarId)
  return known ?? ''
}

async function readDid({ db, avatarDidCache }: ChatContext, avatarId: string): Promise<void> {
  const avatar = await db.avatars.get(avatarId).catch(() => undefined)
  if (avatar) avatarDidCache.set(avatarId, avatar.did)
}
