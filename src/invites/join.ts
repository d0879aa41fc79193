import { logError } from '@/base/errors'
import { omitNullish } from '@/base/values'
import type { ChatContext } from '@/chat/chat-context'
import {
  announceChatMembership,
  relistChat,
  unblockJoinedChat,
} from '@/chat/devices/chat-list-sync'
import { readPackChat } from '@/chat/membership/pack-chat'
import { purgeChatData } from '@/chat/participation/erase-chat-data'
import type { OwnIdentity } from '@/chat/ports'
import { resumeWithKey } from '@/chat/rotation/key-requests'
import { keepLinkForReturn, noteOpenedLink } from '@/chat/send/seat/introduction'
import { whenKeysOpen } from '@/chat/send/when-keys-open'
import { isFutureEpoch } from '@/keys/epochs/chat-key-ask'
import { digestInviteKeys, parseInviteToken, verifyInviteToken } from '@/protocol/contact/invites'
import { computePoolId } from '@/protocol/crypto/pool-proofs'
import { isVaultChatId } from '@/protocol/crypto/vault-keys'
import { microsToDate } from '@/protocol/time'
import { PoolSlugTakenError } from '@/relay/pool-registry'
import type { PoolRouter } from '@/relay/router'
import { chatIsLeft } from '@/storage/log/events'
import { orderKeyNow, relayTimeNow } from '@/storage/messages/relay-clock'
import { newChatRow } from '@/storage/new-chat-row'
import type { ChatRow } from '@/storage/schema'
import { ingestBootstrap } from './bootstrap'
import { type InviteData, inviteCarriesChatKeys, serializeInviteKey } from './link'

export interface JoinOptions {
  /** Set when joining as part of an account import, which brings its own read positions. */
  imported?: boolean
}

/**
 * Sets up an invite's chat on this device without waiting for a relay. The identity must still send
 * its join event, using the token saved on the chat's row.
 */
export async function joinChatWithInvite(
  context: ChatContext,
  invite: InviteData,
  identity: OwnIdentity,
  { imported = false }: JoinOptions = {},
): Promise<void> {
  const { chatId } = invite
  if (!identity.id || !identity.did)
    throw new Error('joinChatWithInvite: avatar with id and did is required')
  // Read first: a removal that comes while the chat is being set up must not be undone.
  const openedAt = orderKeyNow(chatId) / 1000
  await ensurePoolExists(context.wsAdapter.getPoolRouter(), invite)

  // The user may be joining again while the chat is still being erased. Or a sticker has called it a pack, and
  // brought keys of its sender's own making.
  const isPurged = (await context.db.chats.get(chatId))?.isPurged
  if (isPurged || (await readPackChat(context, chatId)).kind === 'unproven')
    await purgeChatData(context, chatId)

  const seated = await seatedIdentities(context, chatId)
  const isPublic = !inviteCarriesChatKeys(invite)
  if (isPublic) console.log('[InvSvc] Subscription to a public channel:', chatId)
  else if (seated.length) await importMissingKeys(context, invite, identity.did)
  else await importInviteKeys(context, invite)
  context.state.keylessChats.delete(chatId)
  // A personal invite lets the user into a closed chat, too.
  if (parseInviteToken(invite.inviteToken ?? '')?.to) context.state.closedChats.delete(chatId)
  if (seated.includes(identity.id)) {
    await rememberLink(context, invite, openedAt)
    // A removal that has arrived meanwhile may not have found the link yet.
    if ((await seatedIdentities(context, chatId)).includes(identity.id)) return
  }

  if (!imported) noteOpenedLink(context, chatId, openedAt)
  await saveChatRow(context, invite, identity.id)
  if (invite.bootstrap) await ingestBootstrap(context, chatId, invite.bootstrap)
  if (!isPublic) {
    sendJoinMessage(chatId)
    context.ports.account?.scheduleVaultUpdate()
  }
  if (!imported)
    await context.state.readCursors.markJoinRead(chatId, { invitedAtKey: readUpTo(invite) })
  // Nothing can be written to the account's records while the keys are locked.
  whenKeysOpen(context, chatId)
    // The user may have blocked the chat since, which erases it.
    .then(async () => (await context.db.chats.get(chatId)) && unblockJoinedChat(context, chatId))
    .catch(logError('[InvSvc] The block of the chat was not lifted:'))
    .then(() => announceChatMembership(context, chatId))
    // A chat that the user had left cannot be listed until their join is applied.
    .then(() => relistChat(context, chatId))
    .catch(logError('[InvSvc] The other devices were not told of the chat:'))
}

/** For how long a request for a direct chat is repeated. Its sender may write there meanwhile. */
const REQUEST_REPEATED_MS = 86_400_000

/**
 * Returns the order key up to which a newly joined chat counts as read, or 0 for the present: a link to a group may
 * be months old, and the messages sent since then should not count as unread. In a direct chat they do, but not the
 * history from before the request, which somebody who has lost the chat has read.
 */
function readUpTo({ chatType, inviteToken }: InviteData): number {
  const askedAt = chatType === 'direct' && inviteToken && parseInviteToken(inviteToken)?.ts
  return askedAt ? (askedAt - REQUEST_REPEATED_MS) * 1000 : 0
}

/**
 * Adds the invite's pool if it is new, and starts connecting to it. Throws `PoolSlugTakenError` if
 * the slug belongs to another pool, because the chat would then be looked for on the wrong relay.
 */
async function ensurePoolExists(
  router: PoolRouter,
  { poolSlug: slug, poolKey, poolHints = {} }: InviteData,
): Promise<void> {
  // Only the account sets up mailbox pools. One from a link would catch the knocks that we send to
  // that mailbox.
  if (!slug || !poolKey || isVaultChatId(slug)) return
  await router.initialize()
  const id = await computePoolId(slug, poolKey)
  const known = router.getPoolBySlug(slug)
  if (known && known.id !== id) throw new PoolSlugTakenError(slug, known.name)

  const { serverUrl, poolName, poolIcon: icon, poolColor } = poolHints
  if (known || !serverUrl) return
  // Chats are also found by the name of their pool.
  const name = poolName && !isVaultChatId(poolName) ? poolName : slug
  const pool = { id, slug, name, serverUrl, poolKey, createdAt: new Date() }
  // Links carry colours without the leading "#".
  const color = poolColor && `#${poolColor}`
  await router.addPool({ ...pool, ...omitNullish({ icon, color }) })
  router
    .connectToServer(serverUrl, [id])
    .catch((error: unknown) =>
      console.warn('[InviteService] The pool is there, its relay is not yet:', error),
    )
}

/** Returns the ids of the local identities that are members of the chat. */
async function seatedIdentities({ db }: ChatContext, chatId: string): Promise<string[]> {
  const chat = await db.chats.get(chatId)
  if (chatIsLeft(chat)) return []
  // A chat restored from a copy of the account has its keys, but no seats until it is assembled.
  const isRestored = chat?.assemblyMissing === 'genesis' && !chat.inviteToken
  const restoredFor = isRestored ? chat.participantAvatarId : undefined
  const identities = await db.avatars.toArray()
  const seats = await Promise.all(
    identities.map(({ id, did }) => db.getJoinedIntroduction(chatId, id, did)),
  )
  return identities.filter(({ id }, at) => seats[at] || id === restoredFor).map(({ id }) => id)
}

const importInviteKeys = ({ keys }: ChatContext, invite: InviteData) =>
  keys.chatKeys.importDualKeys(invite.chatId, ...keyTextsOf(invite))

/**
 * Imports those of the invite's keys that a member lacks. A stranger's link may bring only older keys,
 * and so cannot replace the one that we encrypt with.
 */
async function importMissingKeys(
  context: ChatContext,
  invite: InviteData,
  did: string,
): Promise<void> {
  const { chatId } = invite
  const keepCurrent = !(await isMadeByMemberFor(context, invite, did))
  const { chatKeys } = context.keys
  if (await chatKeys.importMissingDualKeys(chatId, ...keyTextsOf(invite), { keepCurrent }))
    await resumeWithKey(context, chatId)
}

/**
 * Whether a member has made the link, with these keys, for this identity. If she was removed and
 * invited again while she was away, she still counts as a member here, and only the link has the key
 * that replaced hers.
 */
async function isMadeByMemberFor(
  { permissions }: ChatContext,
  { chatId, createdBy, inviteToken, ...offered }: InviteData,
  did: string,
): Promise<boolean> {
  const inviter = await permissions.getActiveIntroduction(chatId, createdBy)
  if (!inviteToken || !inviter?.hotPublicKey) return false
  const now = relayTimeNow()
  const { valid, token } = await verifyInviteToken(inviteToken, chatId, inviter.hotPublicKey, now)
  const keys = keyTextsOf(offered)
  const isWhole = token.to === did && token.keys === digestInviteKeys(...keys)
  return valid && isWhole && !keys.some((key) => key && isFutureEpoch(key, now))
}

function keyTextsOf({ metaKey, chatKey }: Pick<InviteData, 'metaKey' | 'chatKey'>) {
  const text = serializeInviteKey(metaKey)
  if (!text) throw new Error('Invite must contain a metaKey (dual-key encryption required)')
  return [text, serializeInviteKey(chatKey)] as const
}

/**
 * Keeps a member's link for `returnByNewerLink`, in case we are out of the chat and do not know it yet.
 * A stranger's link changes nothing about a joined chat.
 */
async function rememberLink(
  context: ChatContext,
  invite: InviteData,
  openedAt: number,
): Promise<void> {
  const { chatId, inviteToken, createdBy: inviterDid } = invite
  if (!(await context.permissions.getActiveIntroduction(chatId, inviterDid))) return
  const link = omitNullish({ inviteToken, inviterDid, linkMadeAt: linkMadeAt(invite) })
  await keepLinkForReturn(context, chatId, link, openedAt)
}

/**
 * Returns when a link was made (ms). Prefers the relay's time, by which removals are dated too: the clock of the
 * device that made the link may be slow.
 */
function linkMadeAt({ invitedAtKey, inviteToken = '' }: InviteData): number | undefined {
  const signedAt = parseInviteToken(inviteToken)?.ts
  return signedAt && invitedAtKey ? invitedAtKey / 1000 : signedAt
}

const saveChatRow = (
  { db }: ChatContext,
  invite: InviteData,
  participantAvatarId: string,
): Promise<void> =>
  db.transaction('rw', db.chats, db.chatFolders, async () => {
    const { chatId, inviteToken, createdBy: inviterDid } = invite
    const chat = await db.chats.get(chatId)
    if (!chat) await db.chats.add(newChat(invite, participantAvatarId))
    else if (chatIsLeft(chat))
      await db.reviveChat(chatId, {
        participantAvatarId,
        isSeatless: !inviteCarriesChatKeys(invite),
      })
    if (inviteToken)
      await db.chats.update(chatId, { inviteToken, inviterDid, linkMadeAt: linkMadeAt(invite) })
  })

/**
 * Builds the row of a newly joined chat. Until its genesis supplies the type and encryption mode,
 * sending relies on the class hint.
 */
const newChat = (
  { chatId, chatName, createdBy, classHint }: InviteData,
  participantAvatarId: string,
): ChatRow =>
  newChatRow(chatId, {
    name: chatName,
    createdBy,
    participantAvatarId,
    lastActivity: microsToDate(orderKeyNow(chatId)),
    assemblyMissing: 'genesis',
    lacksHistory: true,
    ...omitNullish({ classHint }),
  })

const sendJoinMessage = (chatId: string): void =>
  void globalThis.window?.dispatchEvent(new CustomEvent('chat:joined', { detail: { chatId } }))
