/*
 * Gives an own identity its seat in a chat and republishes its details when they change. A call to
 * ensureIntroduced settles the invite token and goes on to sendIntroductionMessage, which picks a
 * join or an update; both build one signed record and hand it to the membership code. A set of
 * joins under way, kept for each context, stops a second join of the same identity in the same
 * chat. Failures are logged, and only the lasting ones are thrown, so a call that returns normally
 * does not prove that the seat exists.
 */
import {
  ColdKeyDidMismatchError,
  ColdKeyLockedError,
  ColdKeyUnavailableError,
} from '@/keys/identity/access'
import type { AvatarRow } from '@/keys/ports'
import { omitNullish } from '@/protocol/encoding'
import type { TechnicalData } from '@/protocol/types'
import { chatIsLeft } from '@/storage/log/events'
import type { ChatContext } from '../context'
import { ownAct, publishMembership } from './membership'

/** The own identity cannot prove that the hot key is its own. */
export class MissingDidProofError extends Error {
  override readonly name = 'MissingDidProofError'

  constructor(avatarId: string) {
    super(
      `У аватара ${avatarId} нет cold-ключа: вступление без доказательства владения DID не отправляется`,
    )
  }
}

/** The chat refuses the own join for good. */
export class JoinRightDeniedError extends Error {
  override readonly name = 'JoinRightDeniedError'

  constructor(
    chatId: string,
    readonly reason?: string,
  ) {
    super(`Вступление в чат ${chatId} отвергнуто: ${reason ?? 'причина не названа'}`)
  }
}

/** Only these reach the caller: nothing that happens later will make the join succeed. */
const LASTING_ERRORS = [
  MissingDidProofError,
  JoinRightDeniedError,
  ColdKeyUnavailableError,
  ColdKeyDidMismatchError,
  ColdKeyLockedError,
]

export interface IntroductionOptions {
  /** Joins again, though the identity sits there or an earlier join still waits. */
  force?: boolean
  /**
   * Wins over the token in the chat's row and over the one from an earlier own join.
   */
  inviteToken?: string
  /** Older hot keys that the join is to prove as well. */
  keyProofsFor?: readonly string[]
}

export type OwnAvatar = Pick<AvatarRow, 'id' | 'did' | 'name' | 'image' | 'imageStamp' | 'language'>

/** Joins a chat unless the identity sits there. */
export async function ensureIntroduced(
  context: ChatContext,
  avatar: OwnAvatar,
  chatId: string,
  { inviterDid, ...options }: IntroductionOptions & { inviterDid?: string } = {},
): Promise<void> {
  const { db, membership, ports } = context
  if (!avatar.did || ports.node()) return
  const chat = await db.chats.get(chatId)
  // A chat that was left goes on to a join even if a seat is still stored, since that seat belongs
  // to the earlier stay.
  if (!options.force && !chatIsLeft(chat) && (await seatOf(context, avatar, chatId))) return

  const inviteToken =
    options.inviteToken ?? chat?.inviteToken ?? (await membership.ownJoinToken(chatId, avatar.did))
  // The resolved token is spread last, so it replaces whatever the options held.
  await sendIntroductionMessage(context, avatar, chatId, inviterDid ?? chat?.inviterDid, {
    ...options,
    ...omitNullish({ inviteToken }),
  })
}

/**
 * Keys are `chatId:avatarId`. The map is weak, so an entry here does not keep a discarded context
 * in memory.
 */
const joinsUnderWay = new WeakMap<ChatContext, Set<string>>()

/** Joins a chat as an own identity, or tells it of a changed one. */
export async function sendIntroductionMessage(
  context: ChatContext,
  avatar: OwnAvatar,
  chatId: string,
  inviterDid?: string,
  { isUpdate = false, ...options }: IntroductionOptions & { isUpdate?: boolean } = {},
): Promise<void> {
  const told = `${avatar.name} in chat ${chatId}`
  if (!avatar.did) return console.warn(`[ChatService] No introduction of ${told}: no DID`)
  // Updates bypass the guard below: one that comes during a join carries changed details and must
  // not be dropped.
  if (isUpdate) return introduce(told, () => update(context, avatar, chatId, inviterDid, options))

  const underWay = joinsUnderWay.get(context) ?? new Set()
  joinsUnderWay.set(context, underWay)
  const key = `${chatId}:${avatar.id}`
  // Nothing is awaited between this check and the add, so two calls cannot both pass. The second
  // caller returns at once, before the first join has ended.
  if (underWay.has(key)) return console.log(`[ChatService] Introduction of ${told} is under way`)
  underWay.add(key)
  try {
    await introduce(told, () => join(context, avatar, chatId, inviterDid, options))
  } finally {
    // Runs after a failure too, or every later attempt would be reported as under way until the
    // page is reloaded.
    underWay.delete(key)
  }
}

/**
 * The text that `publish` returns serves only the log. Other errors than the lasting ones end
 * here, so callers that need the seat must check for it themselves, as returnToChat does.
 */
async function introduce(told: string, publish: () => Promise<string>): Promise<void> {
  try {
    console.log(`[ChatService] Introduction of ${told}: ${await publish()}`)
  } catch (error) {
    console.error(`[ChatService] Introduction of ${told} failed:`, error)
    if (LASTING_ERRORS.some((kind) => error instanceof kind)) throw error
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
  const { db, membership } = context
  // Having left outweighs a stored seat. It also skips the check for a waiting join below, so that
  // a join from before the departure cannot block the return.
  const isLeft = chatIsLeft(await db.chats.get(chatId))
  const isSeated = !isLeft && Boolean(await seatOf(context, avatar, chatId))
  if (!options.force) {
    if (isSeated) return 'already introduced'
    if (!isLeft && (await membership.hasPendingJoinFrom(chatId, avatar.did)))
      return 'own join waits already'
  }
  const message = await introductionOf(context, avatar, chatId, inviterDid, options)
  // A forced join by somebody who is already seated is not shown as a new arrival.
  const { accepted, retryable, reason } = await publishMembership(context, message, {
    isShown: !isSeated,
  })
  if (accepted) return 'sent'
  // A refusal that may be retried counts as sent, because the seat can still open later. Only a
  // final one becomes an error that reaches the caller.
  if (!retryable) throw new JoinRightDeniedError(chatId, reason)
  return `sent, the seat opens later (${reason})`
}

async function update(
  context: ChatContext,
  avatar: OwnAvatar,
  chatId: string,
  inviterDid: string | undefined,
  options: IntroductionOptions,
): Promise<string> {
  const message = await introductionOf(context, avatar, chatId, inviterDid, options)
  const { accepted, retryable, reason } = await publishMembership(context, message, {
    isShown: false,
  })
  if (accepted || retryable) return 'updated'
  // A plain Error is not among the lasting ones, so a refused update is only logged. A
  // MissingDidProofError from building the record still reaches the caller.
  throw new Error(`Обновление своего места отвергнуто движком членства: ${reason}`)
}

async function introductionOf(
  context: ChatContext,
  avatar: OwnAvatar,
  chatId: string,
  inviterDid: string | undefined,
  { inviteToken, keyProofsFor = [] }: IntroductionOptions,
) {
  const { keys, ports } = context
  const { id, did, name, language } = avatar
  const [hotPublicKey, seat, mailboxPublicKey] = await Promise.all([
    keys.hotKeys.publicKey(id),
    seatOf(context, avatar, chatId),
    ports.knocks.mailboxKey({ id, did, name }),
  ])
  // Checked before the cold key is used, since the ownership proof below covers this hot key.
  if (!hotPublicKey) throw new MissingDidProofError(id)

  const type = 'avatar_introduction'
  // Nullish fields are dropped before signing, so the signed object is the one that gets
  // published. The mute is copied from the present seat, because a record without it would lose
  // the setting; with no seat it is 0. An unknown cold key hash stays in as an empty text, whereas
  // an empty mailbox key is left out.
  const introduction: TechnicalData = omitNullish({
    type,
    chatId,
    avatarId: id,
    avatarDid: did,
    avatarName: name,
    hotPublicKey,
    coldPublicKeyHash: keys.avatarKeys.getColdPublicKeyHash(id) ?? '',
    timestamp: new Date().toISOString(),
    inviterDid,
    avatarLanguage: language,
    mutedUntil: seat?.mutedUntil ?? 0,
    inviteToken,
    mailboxPublicKey: mailboxPublicKey || undefined,
    didProof: await keys.coldKeys.proveOwnership(id, did, hotPublicKey),
    keyProofs: keyProofsFor.length
      ? await keys.coldKeys.proveHotKeys(id, did, [...keyProofsFor])
      : undefined,
  })
  // The signature covers each field above, so a field that is added or changed after this line
  // would not be covered by it.
  const signature = await keys.hotKeys.signData(id, introduction)
  return ownAct(context, chatId, id, {
    type,
    content: `${name} joined the chat`,
    technicalData: { ...introduction, signature },
  })
}
