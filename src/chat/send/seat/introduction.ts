import { hasLanguageOf } from '@/account/identity/languages'
import { logError } from '@/base/errors'
import { perOwner } from '@/base/per-owner'
import { KeyedQueue } from '@/base/keyed-queue'
import { omitNullish } from '@/base/values'
import {
  ColdKeyDidMismatchError,
  ColdKeyLockedError,
  ColdKeyUnavailableError,
} from '@/keys/identity/key-access'
import type { AvatarRow, SeatRow } from '@/keys/rows'
import { parseInviteToken } from '@/protocol/contact/invites'
import { nowMicroseconds } from '@/protocol/time'
import type { TechnicalData } from '@/protocol/types'
import { chatIsLeft } from '@/storage/log/events'
import type { ChatRow } from '@/storage/schema'
import type { ChatContext } from '../../chat-context'
import { accessChangesOf } from '../../membership/access-changes'
import { anySeatOf } from '../../membership/any-seat-of'
import { joinTokenFor } from '../../membership/join-token-for'
import { readOwnStanding } from '../../membership/read-own-standing'
import { askForChatKey, chatKeyAsk } from '../../rotation/key-requests'
import { noteOwnReturn } from '../../rotation/resend-own-join'
import { avatarImageFileFor, readableSince } from './avatar-image-file'
import { datedAfter, newSystemMessage, publishMembershipEvent } from '../membership'
import { isLocked } from '../when-keys-open'

/** Thrown when an identity lacks the keys to prove that its hot key belongs to its DID. */
export class MissingDidProofError extends Error {
  override readonly name = 'MissingDidProofError'

  constructor(avatarId: string) {
    super(
      `У аватара ${avatarId} нет cold-ключа: вступление без доказательства владения DID не отправляется`,
    )
  }
}

/** Thrown when the chat's membership rules permanently reject our join event. */
export class JoinRightDeniedError extends Error {
  override readonly name = 'JoinRightDeniedError'
  readonly code = 'join-denied'

  constructor(
    chatId: string,
    readonly reason?: string,
  ) {
    super(`Вступление в чат ${chatId} отвергнуто: ${reason ?? 'причина не названа'}`)
  }
}

/** The errors that are rethrown to the caller, because waiting will not make the join succeed. */
const PERMANENT_ERRORS = [
  MissingDidProofError,
  JoinRightDeniedError,
  ColdKeyUnavailableError,
  ColdKeyDidMismatchError,
  ColdKeyLockedError,
]

export interface IntroductionOptions {
  /** Sends a join event even if the identity already has a seat or a pending join. */
  force?: boolean
  /** Set if the members have refused our earlier join, to which we may owe a seat on this device alone. */
  afterRefusal?: boolean
  inviteToken?: string | undefined
  /** Earlier hot keys for which the join event should also carry ownership proofs. */
  keyProofsFor?: readonly string[]
  /** A new end of the mute, in milliseconds. By default the seat keeps its mute, also over an absence. */
  mutedUntil?: number
}

export type OwnAvatar = Pick<
  AvatarRow,
  'id' | 'did' | 'name' | 'image' | 'imageStamp' | 'language' | 'languageAt'
>

/** Sends a join event unless the identity already has a seat in the chat. */
export async function ensureIntroduced(
  context: ChatContext,
  avatar: OwnAvatar,
  chatId: string,
  { inviterDid, ...options }: IntroductionOptions & { inviterDid?: string } = {},
): Promise<void> {
  const { db, ports } = context
  if (!avatar.did || ports.node?.()) return
  const chat = await db.chats.get(chatId)
  const isSeated = !chatIsLeft(chat) && Boolean(await seatOf(context, avatar, chatId))
  // The seat may be from before a removal that is yet to arrive, and then a new link has to bring the user back.
  if (!options.force && isSeated && !hasNewLink(context, chatId)) return

  const inviteToken = await joinTokenFor(context, chatId, avatar.did, options.inviteToken)
  await sendIntroductionMessage(context, avatar, chatId, inviterDid ?? chat?.inviterDid, {
    ...options,
    inviteToken,
  })
}

const joinsInFlightOf = perOwner<ChatContext, Map<string, Promise<void>>>(() => new Map())

/** When the user opened a link to a chat (ms, on the relays' clock), if we have not tried to join it since. */
const openedLinksOf = perOwner<ChatContext['db'], Map<string, number>>(() => new Map())

/**
 * Lets the next introduction send a join event even if an earlier one waits. Members judge a join by its own
 * time, and the chat may have been closed then and open now, which a guest without its key cannot know.
 */
export const noteOpenedLink = (
  { db }: Pick<ChatContext, 'db'>,
  chatId: string,
  openedAt: number,
): void => void openedLinksOf(db).set(chatId, openedAt)

/** Whether the user has opened a link to the chat in this page, whose join is yet to be sent. */
export const hasNewLink = ({ db }: Pick<ChatContext, 'db'>, chatId: string): boolean =>
  openedLinksOf(db).has(chatId)

/** Each seat update is dated after the one before, so they must not overlap. */
const seatUpdates = new KeyedQueue()

/**
 * Sends a join event for a local identity. With `isUpdate`, it announces a profile change instead
 * of a new member, and rejects on any failure.
 */
export async function sendIntroductionMessage(
  context: ChatContext,
  avatar: OwnAvatar,
  chatId: string,
  inviterDid?: string,
  { isUpdate = false, ...options }: IntroductionOptions & { isUpdate?: boolean } = {},
): Promise<void> {
  const subject = `${avatar.name} in chat ${chatId}`
  if (!avatar.did) return console.warn(`[ChatService] No introduction of ${subject}: no DID`)
  if (isUpdate)
    return seatUpdates.run(
      chatId,
      () => update(context, avatar, chatId, inviterDid, options),
      context,
    )

  const inFlight = joinsInFlightOf(context)
  const key = `${chatId}:${avatar.id}`
  for (let other = inFlight.get(key); other; other = inFlight.get(key)) {
    if (!hasNewLink(context, chatId))
      return console.log(`[ChatService] Introduction of ${subject} is under way`)
    // It began before the user opened the link, for example at the start of the app, and may send no join.
    await other.catch(() => {})
  }
  const introduction = introduce(subject, () => join(context, avatar, chatId, inviterDid, options))
  inFlight.set(key, introduction)
  try {
    await introduction
  } finally {
    inFlight.delete(key)
  }
}

async function introduce(subject: string, publish: () => Promise<string>): Promise<void> {
  try {
    console.log(`[ChatService] Introduction of ${subject}: ${await publish()}`)
  } catch (error) {
    console.error(`[ChatService] Introduction of ${subject} failed:`, error)
    if (PERMANENT_ERRORS.some((kind) => error instanceof kind)) throw error
  }
}

const seatOf = ({ db }: ChatContext, { id, did }: OwnAvatar, chatId: string) =>
  db.getJoinedIntroduction(chatId, id, did)

async function join(
  context: ChatContext,
  avatar: OwnAvatar,
  chatId: string,
  inviterDid: string | undefined,
  options: IntroductionOptions,
): Promise<string> {
  const { db, membership, seatWaits, state } = context
  const openedAt = openedLinksOf(db).get(chatId)
  openedLinksOf(db).delete(chatId)
  const chat = await db.chats.get(chatId)
  const isLeft = chatIsLeft(chat)
  const hasWaitingJoin = async () =>
    !isLeft && (await membership.hasPendingJoinFrom(chatId, avatar.did))
  const currentSeat = async () => (isLeft ? undefined : seatOf(context, avatar, chatId))
  // A newer link may have brought the key that our earlier join waits for, and the log may hold a removal that
  // followed it. If we have not joined before, ours goes first: members give a guest the key only after they have
  // seen the join.
  if (!options.force && ((await currentSeat()) || (await hasWaitingJoin()))) {
    await seatWaits.applyLog(chatId)
    await context.finishBacklog(chatId)
  }
  const seat = await currentSeat()
  const isSeated = Boolean(seat)
  const isWaiting = !isSeated && (await hasWaitingJoin())
  const { leftAt, leftReason } = (await anySeatOf(context, chatId, avatar.did)) ?? {}
  const isReturn = leftReason === 'removed'
  if (!options.force) {
    // The members may have refused the earlier invite, so a newer one needs a join of its own.
    const isSameInvite =
      !options.inviteToken ||
      options.inviteToken === (await membership.ownJoinToken(chatId, avatar.did))
    if (seat && (isSameInvite || !(await isVoid(context, seat)))) {
      // It may be an earlier join that was applied only now, from before a removal that is yet to arrive.
      if (openedAt)
        await keepLinkForReturn(context, chatId, (await db.chats.get(chatId)) ?? {}, openedAt)
      return 'already introduced'
    }
    if (isWaiting && isSameInvite && !openedAt) {
      // Opening the link again has made the chat forget what it waits for.
      if (isReturn || (await membership.lacksNewestKey(chatId))) awaitNewKey(context, chatId)
      if (leftAt) state.returns.set(chatId, leftAt.getTime())
      return 'own join waits already'
    }
  }
  // Nothing else would tell after the unlocking that the user wants to come back.
  if (leftAt && openedAt && (await isLocked(context.keys.hotKeys, avatar.id)))
    await keepLinkForReturn(context, chatId, chat ?? {}, openedAt)
  const message = await buildJoinMessage(context, avatar, chatId, inviterDid, options)
  const { accepted, retryable, reason } = await publishMembershipEvent(context, message, {
    // The members show only the join that has let us in.
    isShown: !isSeated || Boolean(options.afterRefusal),
    // The members show only the first join that counts, which may be the one that waits already.
    isShownWaiting: !isWaiting,
  })
  // Somebody who comes back after a removal has asked for the new key in vain until now.
  if (!isSeated) chatKeyAsk(context)?.allowNow(chatId)
  if (isReturn) noteOwnReturn(context, chatId)
  // Even a join that counts here can turn out to be void, once we hear that the chat has been closed.
  if (leftAt && (accepted || retryable)) state.returns.set(chatId, leftAt.getTime())
  if (accepted) return 'sent'
  // The members can help a guest who lacks their key only once they know her join.
  if (isReturn && reason === 'seat_not_announced') awaitNewKey(context, chatId)
  // A repeated join does not begin the wait anew, or the user would never learn that it takes long.
  else if (!isWaiting && state.keylessChats.has(chatId)) state.keylessChats.set(chatId, Date.now())
  if (!retryable) throw new JoinRightDeniedError(chatId, reason)
  return `sent, the seat opens later (${reason})`
}

/**
 * Whether our seat counts on this device alone, because we learned only after taking it that its inviter had left
 * before. The members have refused that join.
 */
async function isVoid(
  context: ChatContext,
  { chatId, inviterDid = '', introducedAt }: SeatRow,
): Promise<boolean> {
  const inviter = await anySeatOf(context, chatId, inviterDid)
  return Boolean(inviter?.leftAt && !inviter.isActive && inviter.leftAt < introducedAt)
}

/** Stores a link that was opened while the user had a seat, or with locked keys, for `returnByNewerLink`. */
export async function keepLinkForReturn(
  { db }: Pick<ChatContext, 'db'>,
  chatId: string,
  {
    inviteToken,
    inviterDid,
    linkMadeAt,
  }: Pick<ChatRow, 'inviteToken' | 'inviterDid' | 'linkMadeAt'>,
  openedAt: number,
): Promise<void> {
  if (!inviteToken || !inviterDid || !linkMadeAt) return
  // A link dated ahead must not undo a removal that is yet to come.
  const at = Math.min(linkMadeAt, openedAt)
  await db.chats.update(chatId, { linkOpenedAsMember: { inviteToken, inviterDid, at, openedAt } })
}

/** Asks for the key that has replaced ours. While nobody writes, no envelope comes that would make us ask. */
function awaitNewKey(context: ChatContext, chatId: string): void {
  context.state.keylessChats.set(chatId, Date.now())
  askForChatKey(context, chatId)
  // The request may overtake the join. Members wait for that when they are asked for history.
  context.sync?.requestSync(chatId).catch(logError('[ChatService] No sync after returning:'))
}

async function update(
  context: ChatContext,
  avatar: OwnAvatar,
  chatId: string,
  inviterDid: string | undefined,
  options: IntroductionOptions,
): Promise<void> {
  // The user may have left while the update waited for its turn. The members would take it for a return.
  if (!(await seatOf(context, avatar, chatId))) return
  const message = await buildJoinMessage(context, avatar, chatId, inviterDid, options, true)
  const { accepted, retryable, reason } = await publishMembershipEvent(context, message, {
    isShown: false,
  })
  if (accepted || retryable) return
  throw new Error(`Обновление своего места отвергнуто движком членства: ${reason}`)
}

async function buildJoinMessage(
  context: ChatContext,
  avatar: OwnAvatar,
  chatId: string,
  inviterDid: string | undefined,
  { inviteToken, keyProofsFor = [], mutedUntil }: IntroductionOptions,
  isUpdate = false,
) {
  const { keys, ports } = context
  const { id, did, name } = avatar
  // If the user leaves while the message is being built, it must not bring them back. So it counts from
  // now, and only an earlier exit can be the one before a return.
  const now = nowMicroseconds()
  const last = await anySeatOf(context, chatId, did)
  const ts = isUpdate || last?.leftAt ? now : await joinTimeOf(context, chatId, did, now)
  const [hotPublicKey, seat, mailboxPublicKey] = await Promise.all([
    keys.hotKeys.publicKey(id),
    seatOf(context, avatar, chatId),
    ports.mailbox?.mailboxKey({ id, did, name }),
  ])
  if (!hotPublicKey) throw new MissingDidProofError(id)

  const updated = isUpdate ? seat : undefined
  const hasPicture = updated && (await hasPictureOf(context, avatar, updated))
  const hasLanguage = updated && hasLanguageOf(avatar, updated)

  // The members find the inviter in the token. Our row may name none if another device opened the link.
  const invitedBy = inviteToken && parseInviteToken(inviteToken)?.i
  const type = 'avatar_introduction'
  const introduction: TechnicalData = omitNullish({
    type,
    chatId,
    avatarId: id,
    avatarDid: did,
    avatarName: name,
    hotPublicKey,
    coldPublicKeyHash: keys.avatarKeys.getColdPublicKeyHash(id) ?? '',
    timestamp: new Date().toISOString(),
    inviterDid: invitedBy ?? inviterDid,
    ...(!hasPicture && (await pictureFields(context, avatar, chatId, Boolean(seat)))),
    avatarLanguage: hasLanguage ? undefined : avatar.language,
    mutedUntil: mutedUntil ?? (isUpdate ? undefined : (last?.mutedUntil ?? 0)),
    inviteToken,
    mailboxPublicKey: mailboxPublicKey || undefined,
    didProof: await keys.coldKeys.proveOwnership(id, did, hotPublicKey),
    keyProofs: keyProofsFor.length
      ? await keys.coldKeys.proveHotKeys(id, did, [...keyProofsFor])
      : undefined,
  })
  const signature = await keys.hotKeys.signData(id, introduction)
  const message = newSystemMessage(context, chatId, id, {
    type,
    ts,
    content: `${name} joined the chat`,
    technicalData: { ...introduction, signature },
  })
  // The last profile, or the exit before a return, may come from a device whose clock is ahead of ours.
  return datedAfter(context, datedAfter(context, message, last?.profileAt), last?.leftAt)
}

/**
 * Dates a first join that had to wait for the keys' password to before what the user has written meanwhile. Once
 * they have gone, newcomers accept only what they wrote after joining. Members judge a join by the invite mode of
 * its time, so it stays after the last change of that.
 */
async function joinTimeOf(
  { db, membership, state }: ChatContext,
  chatId: string,
  did: string,
  now: number,
): Promise<number> {
  const written = state.localOps.getMessagesForRetry().filter((each) => each.chatId === chatId)
  if (!written.length || (await membership.eventsOf(chatId, did, ['J'])).length) return now
  const firstAt = Math.min(now, ...written.map(({ ts }) => ts - 1000))
  const changedAt = accessChangesOf(await db.chats.get(chatId)).at(-1)?.at ?? 0
  return Math.min(now, Math.max(firstAt, (changedAt + 1) * 1000))
}

/** Whether the members see the identity in this seat as it is now. */
export const showsProfileOf = async (
  context: ChatContext,
  avatar: OwnAvatar,
  seat: SeatRow,
): Promise<boolean> =>
  seat.avatarName === avatar.name &&
  hasLanguageOf(avatar, seat) &&
  (!avatar.imageStamp || (await hasPictureOf(context, avatar, seat)))

// An update leaves out the mute, and the language and the picture that the seat has already. If another device has
// changed them meanwhile, ours are outdated, and the update would bring them back.

async function hasPictureOf(
  { db }: ChatContext,
  { imageStamp = 0 }: OwnAvatar,
  { chatId, pictureAt }: SeatRow,
): Promise<boolean> {
  const at = Number(pictureAt ?? 0)
  return at > imageStamp && at >= (await readableSince(db, chatId))
}

/**
 * Returns the fields that announce the identity's picture. An empty file id removes it. The picture
 * is sent inline if its file cannot be sent, or if the members would refuse a file from us: before
 * we have a seat, and if we only read a channel.
 */
async function pictureFields(
  context: ChatContext,
  { did, image, imageStamp }: OwnAvatar,
  chatId: string,
  isSeated: boolean,
): Promise<Pick<TechnicalData, 'avatarImage' | 'avatarImageFile'>> {
  if (!image) return imageStamp ? { avatarImageFile: '' } : {}
  const mayPost = isSeated && (await readOwnStanding(context, chatId, did)).mayPost
  if (!mayPost) return { avatarImage: image }
  try {
    return { avatarImageFile: await avatarImageFileFor(context, chatId, did, image) }
  } catch (error) {
    console.warn(`[ChatService] The picture was not sent as a file to ${chatId}:`, error)
    return { avatarImage: image }
  }
}
