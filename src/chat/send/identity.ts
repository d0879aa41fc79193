import type { AvatarRow } from '../../keys/ports'
import type { ChatContext } from '../context'

/** The own identity that a record speaks for: by avatar id, else by DID, else the current one. */
export async function senderOf(
  { db, currentAvatarId }: ChatContext,
  senderAvatarId?: string,
): Promise<AvatarRow | undefined> {
  const isDid = senderAvatarId?.startsWith('did:')
  const named = isDid
    ? await db.avatars.where({ did: senderAvatarId }).first()
    : senderAvatarId && (await db.avatars.get(senderAvatarId))
  return named || (currentAvatarId ? db.avatars.get(currentAvatarId) : undefined)
}

/** The same, while its hot key is here to sign. */
export async function signerOf(
  context: ChatContext,
  senderAvatarId = context.currentAvatarId,
): Promise<AvatarRow | undefined> {
  const { hotKeys } = context.keys
  // Most records name the identity by its id, so both can be asked for at once.
  const [sender, status] = await Promise.all([
    senderOf(context, senderAvatarId),
    hotKeys.status(senderAvatarId),
  ])
  if (!sender) return undefined
  const isNamed = sender.id === senderAvatarId
  return (isNamed ? status : await hotKeys.status(sender.id)) === 'present' ? sender : undefined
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
