import type { HotKeyAccess } from '@/keys/identity/key-access'
import { HotKeyPendingError } from '@/keys/identity/hot-key-pending'
import type { AvatarRow } from '@/keys/rows'
import type { LocalAvatars } from '@/storage/user/local-avatars'
import type { ChatContext } from '../chat-context'
import { findSeatedIdentity } from '../membership/seated-identity'

/** Finds the local identity with this avatar id or DID, falling back to the current identity. */
export const findSender = async (
  context: ChatContext,
  senderAvatarId?: string,
): Promise<AvatarRow | undefined> =>
  pickSender(await context.db.localAvatars(), context, senderAvatarId)

/** Like `findSender`, but throws unless the identity has a DID. */
export async function requireSender(context: ChatContext, avatarId?: string): Promise<AvatarRow> {
  const avatar = await findSender(context, avatarId)
  if (!avatar?.did) throw new Error('No avatar with DID')
  return avatar
}

/**
 * Returns the local identity whose chat list holds a chat, falling back to the current identity. It
 * joins, leaves and mutes the chat, even while it has no seat there.
 */
export async function seatIdentityOf(
  context: ChatContext,
  chatId: string,
): Promise<AvatarRow | undefined> {
  const bound = (await context.db.chats.get(chatId))?.participantAvatarId
  return findSender(context, bound ?? context.ports.identity.current()?.id)
}

export const pickSender = (
  people: LocalAvatars,
  { currentAvatarId }: ChatContext,
  senderAvatarId = '',
): AvatarRow | undefined =>
  people.get(senderAvatarId) ??
  [...people.values()].find(({ did }) => did && did === senderAvatarId) ??
  people.get(currentAvatarId)

/**
 * Like `findSender`, but returns undefined if the identity's hot key is not available for signing.
 */
export async function findSigner(
  context: ChatContext,
  senderAvatarId = context.currentAvatarId,
): Promise<AvatarRow | undefined> {
  const sender = await findSender(context, senderAvatarId)
  return sender && (await context.keys.hotKeys.status(sender.id)) === 'present' ? sender : undefined
}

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

/** The sender id that an identity signs with: its DID, or its avatar id if it has none. */
export const didOrAvatarId = ({ did, id }: Pick<AvatarRow, 'did' | 'id'>): string => did || id

/** Returns the id of the identity that speaks in a chat, or of the current one if none has a seat. */
export const speakerIdIn = (context: ChatContext, chatId: string): string =>
  seatedIdIn(context, chatId) ?? currentId(context)

const seatedIdIn = (context: ChatContext, chatId: string): string | undefined =>
  findSeatedIdentity(
    context.state.membershipCache.get(chatId),
    currentId(context),
    context.avatarDidCache,
  )

/** `currentAvatarId` is empty until the services have started. */
const currentId = ({ currentAvatarId, ports }: ChatContext): string =>
  currentAvatarId || (ports.identity.current()?.id ?? '')

/** Returns the local identity that speaks in a chat, or will do so once it has its seat. */
export async function findSpeaker(
  context: ChatContext,
  chatId: string,
): Promise<AvatarRow | undefined> {
  const id = seatedIdIn(context, chatId)
  return id ? findSender(context, id) : seatIdentityOf(context, chatId)
}

/** Returns the DID with which the user signs in a chat, or the avatar id of an identity without one. */
export function speakerDidIn(context: ChatContext, chatId: string): string {
  const id = speakerIdIn(context, chatId)
  return context.avatarDidCache.get(id) || id
}
