import { Dexie } from 'dexie'
import { logError } from '@/base/errors'
import { perOwner } from '@/base/per-owner'
import { sleep } from '@/base/sleep'
import type { ChatContext } from '@/chat/chat-context'
import { isPersonBlocked } from '@/chat/devices/is-person-blocked'
import type { OwnIdentity } from '@/chat/ports'
import { directPeerOf } from '@/chat/send/recipients'
import { mustAskBeforeKeySharing } from '@/keys/epochs/key-sharing'
import { readLocalStorage, writeLocalStorage } from '@/platform/local-storage'
import { KNOCK_BEACON_CAP_MS } from '@/protocol/contact/knock-messages'
import type { MessageView } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import { OWN_MESSAGE_TYPES } from '@/storage/messages/changes'
import type { KnockRecord } from '@/storage/schema'
import { hasJoined } from '@/storage/user/identities'
import { acceptOffer } from '../accept-knock'
import { cardOfMember, waitForJoin } from '../direct-knocks'
import type { KnockSendParams } from '../feed'
import { withoutBlockedChats } from '../inbox/answers-elsewhere'
import { KNOCK_PENDING_TTL_MS, noteOf, sameSubject } from '../inbox/knock-rows'
import { offeredChat } from '../inbox/knock-subjects'
import { knockedIdentity } from '../inbox/knocked-identity'
import { knockDirectInWindow } from './knock-direct-in-window'
import { waitForCard } from './wait-for-card'

/** Two devices that have the chat hear each other within this time of a start or a request for news. */
const SILENCE_MS = 10_000

/** A device that has just started usually asks for news itself within this time. */
const START_MS = 5000

/**
 * How long after an offer somebody who asks for yet another chat gets the next one. Each costs us a proof of
 * work, also if they have the chat and ask on purpose.
 */
const ASKED_PAUSE_MS = 60_000

/** Starts the localStorage key of the time (ms) at which a chat was last offered again. */
const OFFERED_PREFIX = 'kiv-offered-again:'

type Offer = KnockSendParams & { chat: string }

/** The person in the chat that was opened last. Each check of them has a number, and replaces the one before. */
const followingOf = perOwner<ChatContext, { check: number; stop?: () => void }>(() => ({
  check: 0,
}))

/**
 * Offers the open direct chat again if the other person is connected, but nobody is heard there: they may have
 * restored an account file that is older than the chat, or never have got the request of another device of the
 * user. A device that has the chat ignores the offer.
 */
export async function followSilentPeer(
  context: ChatContext,
  chatId: string,
  silenceMs = SILENCE_MS,
): Promise<void> {
  const { db, state } = context
  const chat = await db.chats.get(chatId)
  const own = await context.identities.seatIdentityOf(chatId)
  const to = chat?.type === 'direct' ? directPeerOf(chat, own?.did) : undefined
  const following = followingOf(context)
  following.stop?.()
  following.check++
  if (!to) return

  const heardAt = () => state.heardAt.get(chatId) ?? 0
  const isSilent = () => (state.presence.onlineSince(to) ?? 0) > heardAt()

  const check = async () => {
    const number = ++following.check
    await sleep(Math.min(START_MS, silenceMs))
    if (number !== following.check || !isSilent() || state.silentChats.has(chatId)) return
    // A relay may report people only after their device was heard. After a short interruption, it reports
    // them as newly online, although their devices send no request that we could hear. So ask for news first.
    await context.syncCoordinator?.initiateSync(chatId, undefined, { byHand: true })
    await sleep(silenceMs)
    if (number !== following.check) return
    const offer = await offerOf(context, chatId, to, own)
    if (!offer || !isSilent()) return
    state.silentChats.add(chatId)
    // Do not repeat a recent offer: the other device may be silent only because its keys are
    // locked, or the person has declined the offer. If they were in the chat after it, they have lost it since.
    const offeredAt = offeredAtOf(chatId)
    const wasIn = heardAt() > offeredAt || (await hasActedSince(db, chatId, to, offeredAt))
    await offerAgain(context, offer, own, wasIn ? 0 : KNOCK_PENDING_TTL_MS)
  }
  following.stop = state.presence.onCameOnline((did) => {
    if (did === to) check().catch(logError('[knocks] The chat was not offered again:'))
  })
  await check()
}

/**
 * Offers our direct chat again to somebody who knocks for a new one: their device would have opened the
 * old chat, or asked to come back to it, if it had it.
 */
export async function offerLostChat(context: ChatContext, knock: KnockRecord): Promise<void> {
  const { db } = context
  const { senderDid: to } = knock
  const requested = offeredChat(knock)
  if (!requested || (await db.chats.get(requested))) return
  const own = await knockedIdentity(db, knock)
  const seats = await db.chatIntroductions.where({ avatarDid: to }).toArray()
  // Somebody who has left a chat asks for another one only if they have deleted it.
  const left = seats.filter(({ leftReason }) => leftReason === 'left')
  // Since their first knock, the user may have written in such a chat. All else was decided then.
  const known = knock.status === 'repeat' ? left : [...seats.filter(hasJoined), ...left]
  const shared = await db.chats.bulkGet(known.map(({ chatId }) => chatId))
  const direct = shared.flatMap((chat) =>
    chat?.type === 'direct' && directPeerOf(chat, own?.did) === to ? chat : [],
  )
  // The offer is itself repeated for that long, unless they come back.
  const pauseMs = knock.status === 'repeat' ? KNOCK_BEACON_CAP_MS : ASKED_PAUSE_MS
  for (const chat of direct) {
    const offer = await offerOf(context, chat.id, to, own)
    if (!offer) continue
    const isOffered = await offerAgain(context, offer, own, pauseMs)
    const hadLeft = left.some(({ chatId }) => chatId === chat.id)
    if (isOffered && hadLeft && direct.length === 1) await acceptAfterReturn(context, knock, offer)
    return
  }
}

/**
 * Accepts the request of somebody who comes back to our direct chat instead. The user has written to them there, so it
 * would make no sense to ask whether to let them in.
 */
async function acceptAfterReturn(
  context: ChatContext,
  knock: KnockRecord,
  { chat, to }: Offer,
): Promise<void> {
  const { db } = context
  if (!(await waitForJoin(db, chat, to, KNOCK_BEACON_CAP_MS))) return
  const same = sameSubject(knock, await db.knocks.where({ senderDid: to }).toArray())
  const isAnswered = same.some(({ status }) => status === 'accepted' || status === 'declined')
  // The user has to read a note, also that of an earlier request.
  const hasNote = same.some(({ content }) => noteOf(content))
  const [request] = isAnswered || hasNote ? [] : await withoutBlockedChats(db, [knock])
  if (request) await acceptOffer(context, request)
}

/**
 * Whether the person has left the chat or was removed from it, and nothing asks them back. Something does if they left
 * by themselves and the user has written since: that would never reach them.
 */
async function isGone(db: ChatDatabase, chat: string, did: string): Promise<boolean> {
  const seat = await db.getIntroductionByDid(chat, did)
  if (!seat || seat.isActive) return false
  if (seat.leftReason !== 'left') return true
  // The relay may not have confirmed the user's own join yet.
  const isWritten = ({ chatId, type }: MessageView) =>
    chatId === chat && OWN_MESSAGE_TYPES.has(type)
  return !(await db.pendingSends()).some(isWritten)
}

/** Returns what to offer the person, or undefined if the user has blocked them or one of the two is gone. */
async function offerOf(
  context: ChatContext,
  chat: string,
  to: string,
  own: OwnIdentity | undefined,
): Promise<Offer | undefined> {
  const isIn = own?.did && (await context.permissions.getActiveIntroduction(chat, own.did))
  if (!isIn || (await isGone(context.db, chat, to))) return undefined
  if (await isPersonBlocked(context, own, to)) return undefined
  // Somebody who was never in the chat has a card elsewhere. The device that invited them may be closed by now.
  const card =
    (await cardOfMember(context.db, chat, to)) ??
    (await waitForCard(context, { chatId: chat, targetDid: to }))
  return card ? { to, chat, name: card.name || to, card } : undefined
}

/** Returns when the chat was last offered again (ms), or 0. */
const offeredAtOf = (chat: string): number => Number(readLocalStorage(OFFERED_PREFIX + chat) ?? 0)

/** Whether the person has joined the chat or written there since a time. Unlike `heardAt`, this outlives the page. */
async function hasActedSince(
  { messagesView }: ChatDatabase,
  chat: string,
  did: string,
  sinceMs: number,
): Promise<boolean> {
  const newer = messagesView
    .where('[chatId+createdAt]')
    .between([chat, new Date(sinceMs)], [chat, Dexie.maxKey])
  return (await newer.filter(({ senderAvatarId }) => senderAvatarId === did).first()) !== undefined
}

/** Offers the chat, unless that was done within `pauseMs`. Returns whether it was offered now. */
async function offerAgain(
  context: ChatContext,
  offer: Offer,
  own: OwnIdentity | undefined,
  pauseMs: number,
): Promise<boolean> {
  if (Math.abs(Date.now() - offeredAtOf(offer.chat)) < pauseMs || mustAskBeforeKeySharing())
    return false
  // Noted first, because the proof of work takes seconds, in which they may ask again.
  writeLocalStorage(OFFERED_PREFIX + offer.chat, String(Date.now()))
  await knockDirectInWindow(context, offer, own).catch((error: unknown) => {
    writeLocalStorage(OFFERED_PREFIX + offer.chat, undefined)
    throw error
  })
  return true
}
