import type { AvatarRow } from '../../keys/ports'
import type { OwnPeople } from '../../storage/own-people'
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
