import { logError } from '@/base/errors'
import { omitNullish } from '@/base/values'
import { waitWithin } from '@/base/wait-within'
import type { ChatContext } from '@/chat/chat-context'
import type { OwnIdentity } from '@/chat/ports'
import { relistChat } from '@/chat/devices/chat-list-sync'
import { untilMembership } from '@/chat/membership/membership-changed'
import { isForeignDirectChat } from '@/chat/send/direct-chat-titles'
import { ensureIntroduced } from '@/chat/send/seat/introduction'
import { readBootstrap } from '@/invites/bootstrap'
import { joinChatWithInvite } from '@/invites/join'
import { type InviteData, readInvite } from '@/invites/link'
import type { AvatarRow } from '@/keys/rows'
import { cardFromMember } from '@/protocol/contact/cards'
import {
  type DirectInvite,
  type DirectRequest,
  isDirectRequestKnock,
} from '@/protocol/contact/knock-messages'
import { isRecord } from '@/protocol/encoding'
import { readName } from '@/protocol/events/event-to-message'
import { parseChatId } from '@/protocol/events/genesis'
import { getDefaultPoolConfig } from '@/relay/runtime-config'
import type { ChatDatabase } from '@/storage/database'
import { orderKeyNow } from '@/storage/messages/relay-clock'
import type { KnockRecord } from '@/storage/schema'
import { firstLocalUser } from '@/storage/user/local-user'
import { waitForJoin } from './direct-knocks'
import { knockDirectInWindow } from './direct/knock-direct-in-window'
import { asksToComeBack, withoutBlockedChats } from './inbox/answers-elsewhere'
import { answerPendingKnock } from './inbox/knock-rows'
import { knockedIdentity } from './inbox/knocked-identity'
import { noteAcceptedReturn } from './inbox/return-request'

export const OWN_SEAT_WAIT_MS = 15_000
/** How long accepting a request waits for the user's join. That of a founder needs the sender to be online. */
const JOIN_WAIT_MS = 5000
/** How long the chat's history may take to tell that the sender of an accepted request has left. */
const EXIT_WAIT_MS = 15_000

/**
 * Accepts a pending knock and joins the chat that it offers, or lets the sender come back to it. Returns
 * that chat's id, or an empty string if the knock offers none. If this fails, the knock stays pending.
 */
export async function acceptKnock(context: ChatContext, id: string): Promise<string> {
  const knock = await context.db.knocks.get(id)
  if (knock?.status !== 'pending') throw new Error('There is no knock to answer')
  return acceptOffer(context, knock)
}

/**
 * Joins the direct chat that somebody has offered the current identity last, also if we declined it. Returns
 * its id, or undefined if there is no such offer, or the user has blocked that chat.
 */
export async function acceptLastOfferOf(
  context: ChatContext,
  senderDid: string,
): Promise<string | undefined> {
  const knocks = await context.db.knocks.where({ senderDid }).sortBy('receivedAt')
  const offers = knocks.filter(
    ({ status, content }) =>
      (status === 'pending' || status === 'declined') && isDirectRequestKnock(content),
  )
  // If another identity answered, the person would learn that it belongs to the same user.
  for (const offer of (await withoutBlockedChats(context.db, offers)).toReversed())
    if ((await addresseeOf(context, offer)).id === context.ports.identity.current()?.id)
      return acceptOffer(context, offer)
  return undefined
}

/** Like `acceptKnock`, whatever has been answered to the knock before. */
export async function acceptOffer(context: ChatContext, knock: KnockRecord): Promise<string> {
  let chatId = ''
  if (isDirectRequestKnock(knock.content)) {
    const { senderDid, senderHotPublicKey, content: request } = knock
    const avatar = await addresseeOf(context, knock)
    const input = { request, senderDid, senderHotPublicKey, avatar }
    chatId = (await asksToComeBack(context.db, knock))
      ? await offerChatAgain(context, input)
      : await acceptDirectRequest(context, input)
  }
  await answerPendingKnock(context.db, knock.id, 'accepted')
  return chatId
}

/** Offers our direct chat, with its present keys, to the person who was in it before. */
async function offerChatAgain(
  context: ChatContext,
  { request: { invite }, senderDid: to, avatar }: AcceptDirectRequestInput,
): Promise<string> {
  const { chatId: chat, chatName: name } = invite
  await requireOwnDirectChat(context.db, chat, to)
  const seat = await context.db.getIntroductionByDid(chat, to)
  const card = seat && cardFromMember(seat)
  return knockDirectInWindow(context, { to, chat, name, ...(card && { card }) }, avatar)
}

/** Returns the identity with which to answer a knock. */
export async function addresseeOf(
  { db, ports }: ChatContext,
  knock: KnockRecord,
): Promise<OwnIdentity> {
  const identity = (await knockedIdentity(db, knock)) ?? ports.identity.current()
  if (!identity?.did) throw new Error('No identity is chosen to accept the knock with')
  return identity
}

export interface AcceptDirectRequestInput {
  request: DirectRequest
  senderDid: string
  senderHotPublicKey: string
  avatar: OwnIdentity
}

/**
 * Joins the chat of a direct request and returns its id. Connecting and announcing our seat go on
 * in the background. If they are cut off, the next start finishes them, or for a founder who had left, the next
 * time that the sender repeats the request.
 */
export async function acceptDirectRequest(
  context: ChatContext,
  input: AcceptDirectRequestInput,
): Promise<string> {
  const { chatId } = input.request.invite
  const identity = await joinOfferedChat(context, input)
  const isFounder = await isReturningFounder(context.db, chatId, identity.did)
  if (isFounder) await noteAcceptedReturn(context.db, chatId, input.senderDid)
  const acceptedAt = orderKeyNow(chatId) / 1000
  const entering = enterOfferedChat(context, identity, input)
  entering
    .then(async ({ opened }) => {
      await opened
      // The history may have told of the user's earlier exit just when the chat was to be listed.
      relistChat(context, chatId).catch(
        logError('[knocks] The other devices were not told of the accepted chat:'),
      )
      await inviteKeepersAfterJoin(context, chatId, identity.did)
      // If the sender had left before, they are still outside, and the chat's key may have been replaced.
      if (await learnsOfExit(context.db, chatId, input.senderDid, acceptedAt))
        await offerChatAgain(context, input)
    })
    .catch(logError('[knocks] The accepted chat was not entered yet:'))
  // If the user had left, the history says so, and would close the chat that has just been opened.
  await waitWithin(entering, JOIN_WAIT_MS, 'own join').catch(() => {})
  return chatId
}

/** Whether the history, which may still be arriving, tells that the person had left the chat before a time. */
async function learnsOfExit(
  db: ChatDatabase,
  chatId: string,
  did: string,
  beforeMs: number,
): Promise<boolean> {
  const hadLeft = async () => {
    const seat = await db.getIntroductionByDid(chatId, did)
    return (seat?.isActive === false && Number(seat.leftAt) < beforeMs) || null
  }
  return (await untilMembership(hadLeft, EXIT_WAIT_MS, chatId)) ?? false
}

/**
 * Whether the identity has founded the chat and is not known here to have left it. A request brings the founder's
 * last join, but not their exit since, so somebody who has deleted the chat must join again.
 */
async function isReturningFounder(db: ChatDatabase, chatId: string, did: string): Promise<boolean> {
  const seat = await db.getIntroductionByDid(chatId, did)
  if (seat) return seat.isActive && Boolean(seat.roles?.includes('creator'))
  // If they had come back before, that join gives them a seat only once the history tells who had let them in.
  return (await db.chats.get(chatId))?.creatorDid === did
}

/** Sets up the chat of a direct request on this device. The other members learn nothing of it yet. */
export async function joinOfferedChat(
  context: ChatContext,
  { request, senderDid, senderHotPublicKey, avatar }: AcceptDirectRequestInput,
): Promise<AvatarRow> {
  const identity = await context.db.avatars.get(avatar.id)
  if (!identity) throw new Error('There is no identity to join with')
  const { chatId, chatName, metaKey, contentKey, inviteToken, encryptionMode } = request.invite
  await requireOwnDirectChat(context.db, chatId, senderDid)
  const bootstrap = readBootstrap(request.invite.bootstrap)
  await joinChatWithInvite(
    context,
    {
      chatId,
      // The chat bears our own name. Until its genesis tells whose it is, show who has knocked.
      chatName: readName(request.name) ?? readName(chatName) ?? '',
      metaKey,
      chatKey: contentKey,
      createdBy: senderDid,
      createdAt: new Date(),
      inviterHotPublicKey: senderHotPublicKey,
      inviteToken,
      encryptionMode,
      chatType: 'direct',
      // With the hint, our join can be sent before the genesis has arrived.
      classHint: { form: 'direct', encryption: encryptionMode, invite: 'closed' },
      ...(bootstrap && { bootstrap }),
      ...offeredPool(request.invite),
    },
    identity,
  )
  await bindAvatar(context.db, chatId, identity.id)
  return identity
}

/**
 * Returns how to reach the chat's pool. A request does not say so of the deployment's default pool, which
 * the user may have deleted.
 */
function offeredPool({ chatId, pool }: DirectInvite): Partial<InviteData> {
  const poolSlug = parseChatId(chatId)?.pool
  if (isRecord(pool)) {
    const { poolKey, poolHints } = readInvite(pool)
    return omitNullish({ poolSlug, poolKey, poolHints })
  }
  const own = getDefaultPoolConfig()
  if (!own || (own.slug ?? own.name) !== poolSlug) return {}
  const { name: poolName, key: poolKey, serverUrl } = own
  return { poolSlug, poolKey, poolHints: { serverUrl, poolName } }
}

/**
 * Throws if we know the offered chat as a group, or as a direct chat without the sender. Anybody can
 * name such a chat, and accepting would bring the identity that they have knocked at into it.
 */
async function requireOwnDirectChat(
  db: ChatDatabase,
  chatId: string,
  senderDid: string,
): Promise<void> {
  const chat = await db.chats.get(chatId)
  if (!chat) return
  const form = chat.type ?? chat.classHint?.form ?? 'direct'
  if (form !== 'direct' || isForeignDirectChat(chat, senderDid))
    throw new Error('The request does not offer a direct chat with its sender')
}

/**
 * Announces our seat in the chat of a direct request to its creator, and connects to the chat, which goes on in
 * `opened`.
 */
export async function enterOfferedChat(
  context: ChatContext,
  identity: AvatarRow,
  { request, senderDid: inviterDid }: AcceptDirectRequestInput,
): Promise<{ opened: Promise<void> }> {
  const { chatId, inviteToken } = request.invite
  const open = () =>
    context.opening
      .openChat(chatId, identity.id, identity.name, identity.did)
      .catch((error: unknown) => console.warn('[knocks] Accepted, but not connected yet:', error))
  const force = await isReturningFounder(context.db, chatId, identity.did)
  // To return, the founder needs the sender's key, which comes with the history.
  const opening = force && open()
  if (force) await waitForJoin(context.db, chatId, inviterDid, OWN_SEAT_WAIT_MS)
  // Anybody but a returning founder joins before opening the chat. If they have been in it before, another device of
  // theirs may send its history at once, and that tells only of their exit.
  await ensureIntroduced(context, identity, chatId, { inviterDid, inviteToken, force })
  return { opened: opening || open() }
}

async function bindAvatar(db: ChatDatabase, chatId: string, avatarId: string): Promise<void> {
  const owner = await firstLocalUser(db)
  if (owner) await db.saveAvatarBinding(chatId, owner.id, avatarId)
}

/** Invites the user's keepers once we have a seat, because only members may invite. */
async function inviteKeepersAfterJoin(
  { db, ports }: ChatContext,
  chatId: string,
  ownDid: string,
): Promise<void> {
  const { keepers } = ports
  if (!keepers) return
  if (await waitForJoin(db, chatId, ownDid, OWN_SEAT_WAIT_MS))
    await keepers.inviteIntoNewChat(chatId)
  else console.warn('[knocks] No seat of our own yet, so the keepers were not invited')
}
