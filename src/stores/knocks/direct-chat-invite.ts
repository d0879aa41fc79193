import { currentIdentity, isOwnIdentity, ownIdentities } from '@/account/current-user'
import { logError } from '@/base/errors'
import { SingleFlight } from '@/base/single-flight'
import { keySharingConfirmed } from '@/keys/epochs/sharing-consent'
import { once, watchUntil } from '@/client/contract/once'
import type {
  ChatRow,
  CommandParams,
  ContractClient,
  MembersValue,
  ViewValues,
} from '@/client/contract/types'
import { valueOrThrow } from '@/client/contract/value-or-throw'
import { KeySharingNotConfirmedError } from '@/keys/epochs/key-sharing'
import type { RefusalInfo } from '@/locales/refusal-words'
import type { PeerCard } from '@/protocol/contact/cards'
import { KNOCK_BEACON_CAP_MS } from '@/protocol/contact/knock-messages'
import { abbreviateDid } from '@/protocol/crypto/did'
import { isRecord } from '@/protocol/encoding'
import { localStorageKeys, readLocalStorageJson } from '@/platform/local-storage'
import { keepPageNote, takePageNote } from '@/platform/tabs/page-notes'
import { withTabLock } from '@/platform/tabs/with-tab-lock'
import { chatContract } from '../chat/chat-contract'
import { createDirectChat, createConfirmedInvite } from '../chat/invite-commands'
import { isMemberOf } from '../chat/open-chat-row'
import { chatStorePorts } from '../chat/ports'
import { waitForMembersLoaded } from '../member-waits'
import { holdKnockNote } from './knock-notes'
import {
  isInvitedByLink,
  noteInvitedByLink,
  noteRequestRefused,
  noteRequestUnanswered,
  REQUEST_NOTE_PREFIX,
} from './request-notes'

export interface DirectInviteOutcome {
  chatId: string
  /** Whether a knock reached the person's mailbox. */
  delivered: boolean
  /** Why no knock reached it. With code "request-waits", one follows by itself. */
  refusal?: RefusalInfo
  /** A link that only this person can use. */
  inviteUrl?: string
  /** The person is already in the chat, so nothing was sent. */
  alreadyExisted?: boolean
}

export interface DirectChatOrder {
  targetDid: string
  targetName: string
  poolSlug: string
  creatorAvatarId: string
  /** The person's contact card. Its keys reach them even if the account has never met them. */
  card?: PeerCard
  /** If this is aborted, no chat is created that still waits for a local node. */
  signal?: AbortSignal
}

export interface DirectChat {
  chatId: string
  existed: boolean
  /** Whether the person has made the chat, and so needs no invite. */
  isTheirs?: boolean
  /** Whether the user has left the chat or was removed from it. */
  isOutside?: boolean
  /** Whether the user has agreed to share the chat's keys. If undefined, they are asked. */
  confirmed?: boolean
}

/** Thrown for a person whom no invite can be sealed to. No chat has been created. */
export class UnknownRecipientError extends Error {
  override readonly name = 'UnknownRecipientError'
  readonly code = 'unknown-recipient'
}

type DirectKnock = Omit<CommandParams['knock.send'], 'text' | 'confirmed'> & {
  chat: string
  note?: string | undefined
}

interface NotedKnock extends DirectKnock {
  /** When the user asked for it (ms). */
  askedAt: number
  /** When the engine began to repeat it (ms). */
  sentAt?: number
}

/** After a day, the request would be shown again to a person who has declined it. */
const GIVE_UP_MS = 23 * 3_600_000
/** After these refusals, the engine or the relay may still send the request. */
const PASSING_REFUSALS: readonly unknown[] = ['timeout', 'knock_rate_limited']

const creations = new SingleFlight<object, DirectChat>()

/**
 * Returns the direct chat with a person, and creates it if there is none. All that can be refused is
 * asked before that, so a refusal leaves nothing behind.
 */
export function createOrFindDirectChat(order: DirectChatOrder): Promise<DirectChat> {
  // The answer depends on the identity that writes.
  const key = `${order.creatorAvatarId} ${order.targetDid}`
  // A user who cancels and asks again must not get the answer to the cancelled order.
  return creations.share(order.signal ?? creations, key, () =>
    // Another tab or an earlier order may be creating the chat.
    withTabLock(`kiv-direct-chat:${order.targetDid}`, () => findOrCreate(order)),
  )
}

async function findOrCreate(order: DirectChatOrder): Promise<DirectChat> {
  const found = await findDirectChat(order)
  const isIn = found && isMemberOf(found)
  if (isIn && (await peerIsActiveMember(found.id, order.targetDid)))
    return { chatId: found.id, existed: true }
  const offered = await acceptOffer(order)
  if (offered) return { chatId: offered, existed: true, isTheirs: true }
  if (found) return { chatId: found.id, existed: true, ...(!isIn && { isOutside: true }) }
  if (!order.card) await requireRecipient(order.targetDid)
  const { targetDid, targetName, poolSlug, creatorAvatarId, signal } = order
  await confirmSharing('')
  const chat = {
    name: targetName || abbreviateDid(targetDid),
    poolSlug,
    creatorAvatarId,
    targetDid,
  }
  const { chatId } = valueOrThrow(await createDirectChat(chat, { signal }))
  return { chatId, existed: false, confirmed: true }
}

async function findDirectChat({
  targetDid: did,
  creatorAvatarId,
}: DirectChatOrder): Promise<ChatRow | undefined> {
  const chats = await once(chatContract(), 'chats', {})
  const direct: ChatRow[] = []
  for (const chat of chats) {
    if (chat.type !== 'direct' || chat.peer !== did || chat.duplicateOf) continue
    if (await isClosedToBoth(chat, did)) continue
    if (await mayBeOf(creatorAvatarId, chat.id)) direct.push(chat)
  }
  const open = direct.filter(isMemberOf)
  // There are several if the person lost a device and created another chat. Choose one that they are in.
  if (open.length > 1)
    for (const chat of open) if (await peerIsActiveMember(chat.id, did)) return chat
  return open[0] ?? direct[0]
}

/**
 * Whether no other identity of the user has the chat instead. In that one, the person would learn that
 * both identities are the same user.
 */
async function mayBeOf(avatarId: string | undefined, chatId: string): Promise<boolean> {
  const own = ownIdentities()
  if (own.length < 2) return true
  const members = await waitForMembersLoaded(chatContract(), chatId)
  const dids = new Set(
    [...(members?.active ?? []), ...(members?.former ?? [])].map(({ did }) => did),
  )
  const seated = own.filter(({ did }) => dids.has(did))
  return !seated.length || seated.some(({ id }) => id === avatarId)
}

/**
 * Whether the user left the chat so long ago that its content was erased, and the person is not in it either. They may
 * have deleted it, too, and nobody can enter a chat without its first events.
 */
export async function isClosedToBoth(
  { id, isErased }: Pick<ChatRow, 'id' | 'isErased'>,
  did: string,
): Promise<boolean> {
  const members = isErased ? await waitForMembersLoaded(chatContract(), id) : null
  return members !== null && !hasJoined(members, did)
}

/**
 * Joins the direct chat that the person has offered, even if the user declined it. With another one,
 * the two would have two chats.
 */
async function acceptOffer(
  order: Pick<DirectChatOrder, 'targetDid' | 'targetName' | 'card'>,
): Promise<string | undefined> {
  const { targetDid: to, targetName: name, card } = order
  const { pageEngine } = await chatStorePorts.get().loadEngine()
  const waiting = once(chatContract(), 'knocks', {}).catch(() => undefined)
  const chat = await pageEngine.acceptOfferOf(to).catch((error: unknown) => {
    console.warn('[DirectChatInvite] Their offer cannot be accepted:', error)
    return undefined
  })
  if (!chat) return undefined
  // If they have deleted that chat since, this asks them into it. Otherwise they see nothing of it.
  void sendDirectKnock({ to, chat, name, ...(card && { card }) })
  // Their request leaves the list now, perhaps unread.
  const request = (await waiting)?.knocks.find(({ from, refusal }) => from.id === to && !refusal)
  if (request?.text) holdKnockNote(chat, { from: name || abbreviateDid(to), text: request.text })
  return chat
}

/** An invite is encrypted with the person's cold key, which a DID alone does not reveal. */
async function requireRecipient(did: string): Promise<void> {
  if (isOwnIdentity(did)) throw new UnknownRecipientError('own DID')
  const { pageEngine } = await chatStorePorts.get().loadEngine()
  await pageEngine.requireColdKey(did).catch((error: unknown) => {
    throw new UnknownRecipientError('The cold key is unknown', { cause: error })
  })
}

/**
 * Invites the person to the direct chat: by a knock, and by a link in case the knock fails. The link
 * needs keys that the account knows, so there is none for the owner of a card. Nor is there one in a chat
 * that the user or its founder has left: only the founder may issue invites, and only while they are in it.
 */
export async function deliverDirectInvite({
  chatId,
  existed,
  isTheirs,
  isOutside,
  confirmed,
  targetDid,
  targetName,
  card,
  note,
}: DirectChat &
  Pick<DirectChatOrder, 'targetDid' | 'targetName' | 'card'> & {
    note?: string | undefined
  }): Promise<DirectInviteOutcome> {
  // Somebody outside the chat cannot send the note there, but can ask with it to come back.
  const asksToReturn = isOutside && note
  if (isTheirs || (existed && !asksToReturn && (await peerIsActiveMember(chatId, targetDid)))) {
    console.log('[DirectChatInvite] The direct chat exists, so no invite is sent')
    await sendNote(chatId, note)
    return { chatId, delivered: false, alreadyExisted: true }
  }
  if (!confirmed) await confirmSharing(chatId)
  const knock = { to: targetDid, chat: chatId, name: targetName, note, ...(card && { card }) }
  const outcome = await whileNoted(knock, async () => {
    const hasLink = !card && (!existed || (await mayInvite(chatId, targetDid)))
    const inviteUrl = hasLink && (await issueDirectInvite(chatId, targetDid, targetName))
    return { chatId, ...(await sendDirectKnock(knock)), ...(inviteUrl && { inviteUrl }) }
  })
  // The link carries no note, so the person reads it in the chat. The link is needed even if that fails.
  if (outcome.inviteUrl && isInvitedByLink(chatId))
    await sendNote(chatId, note).catch(logError('[DirectChatInvite] The note was not sent:'))
  return outcome
}

/**
 * Sends the note of an unanswered request to come back as a message, once the user has come back without an answer. The
 * request disappears then, perhaps unread. `leftAt` is when the user had left the chat (ms).
 */
export async function sendNoteAfterReturn(chat: string, leftAt: number): Promise<void> {
  const request = readLocalStorageJson(REQUEST_NOTE_PREFIX + chat)
  // An earlier request was answered before the user left.
  if (!isNotedKnock(request) || request.askedAt <= leftAt) return
  // Somebody who has left the chat, too, keeps the request with its note.
  if (await peerIsActiveMember(chat, request.to)) await sendNote(chat, request.note)
}

async function sendNote(chat: string, note: string | undefined): Promise<void> {
  if (note) valueOrThrow(await chatContract().command('send', { chat, text: note }))
}

/** Asks the other person of a direct chat to join it, or to let the user in again. */
export const sendDirectRequest = (knock: DirectKnock) =>
  whileNoted(knock, () => sendDirectKnock(knock))

/**
 * Notes a request while it is being sent and repeated. The chat says from the start that it waits for the
 * person, who hears of the request only while they are online. So if this page closes earlier, the next
 * one sends the request again.
 */
async function whileNoted<Outcome extends Pick<DirectInviteOutcome, 'delivered' | 'refusal'>>(
  knock: DirectKnock,
  send: () => Promise<Outcome>,
  askedAt = Date.now(),
): Promise<Outcome> {
  const request = { ...knock, askedAt }
  const changeNote = keepPageNote(REQUEST_NOTE_PREFIX + knock.chat, request)
  noteRequestUnanswered(knock.chat, false)
  let isRepeated = false
  try {
    const outcome = await send()
    isRepeated = outcome.delivered || PASSING_REFUSALS.includes(outcome.refusal?.code)
    // There is no link for the owner of a card.
    noteInvitedByLink(knock.chat, !isRepeated && !knock.card)
    noteRequestRefused(knock.chat, !isRepeated && Boolean(knock.card))
    // The engine goes on trying, so the user need not.
    const waits = outcome.refusal?.code === 'timeout' && { refusal: { code: 'request-waits' } }
    return { ...outcome, ...waits }
  } finally {
    if (isRepeated)
      repeatUnlessRefused({ ...request, sentAt: Date.now() }, changeNote).catch(noteEndOfRepeats)
    else changeNote()
  }
}

/** A locked node tells nothing, perhaps for hours. Without the chats, a request would be given up. */
const untilNodeTells = () => once(chatContract(), 'chats', {}, GIVE_UP_MS)

const noteEndOfRepeats = logError('[DirectChatInvite] The request is no longer repeated:')

/** Sends a request again once the engine has stopped repeating it, unless the person has refused it. */
async function repeatUnlessRefused(
  request: NotedKnock & { sentAt: number },
  changeNote: (note?: NotedKnock) => void,
): Promise<void> {
  changeNote(request)
  const { chat, to, askedAt, sentAt } = request
  const refusalIn = ({ knocks }: ViewValues['knocks']) =>
    knocks.find(({ from, refusal, at }) => refusal && from.id === to && Date.parse(at) >= askedAt)
  const msLeft = sentAt + KNOCK_BEACON_CAP_MS - Date.now()
  acceptCrossingOffer(request, msLeft).catch(
    logError('[DirectChatInvite] The request of the same person was not accepted:'),
  )
  const isRefused = (view: ViewValues['knocks']) => refusalIn(view) !== undefined
  const refused = await watchUntil(chatContract(), 'knocks', {}, isRefused, msLeft)
  await untilNodeTells()
  const note = readLocalStorageJson(REQUEST_NOTE_PREFIX + chat)
  // If the user has asked again meanwhile, that request is repeated instead.
  if (!isNotedKnock(note) || note.askedAt !== askedAt) return
  changeNote()
  if (refused) noteRequestRefused(chat, true, refusalIn(refused)?.refusal === 'blocked')
  else await sendAgain(request)
}

/**
 * Accepts the request of a person whom the user asks, too. Otherwise each would wait in their own chat until one of
 * them answers the other's request. Only one is accepted, since a hostile person can offer any number of chats.
 */
async function acceptCrossingOffer({ chat, to, name = '', card }: DirectKnock, withinMs: number) {
  const asks = ({ knocks }: ViewValues['knocks']) =>
    knocks.some(({ from, refusal }) => from.id === to && !refusal)
  const lastExit = async () => {
    const members = await waitForMembersLoaded(chatContract(), chat)
    return Number(members?.former.find(({ did }) => did === to)?.leftAt ?? 0)
  }
  const exitBefore = await lastExit()
  if (!(await watchUntil(chatContract(), 'knocks', {}, asks, withinMs))) return
  // If the person has joined and is gone again, the user may have removed them, and decides.
  if ((await lastExit()) > exitBefore) return
  const chats = await once(chatContract(), 'chats', {})
  const shared = chats.filter((row) => row.peer === to && isMemberOf(row))
  if (shared.length !== 1 || shared[0]?.id !== chat) return
  // If another identity answered, the person would learn that it belongs to the same user.
  if (await mayBeOf(currentIdentity()?.id, chat))
    await acceptOffer({ targetDid: to, targetName: name, ...(card && { card }) })
}

/**
 * Sends the requests that closed pages have left. A local node has gone on repeating those that it got,
 * and they are sent again only once it has stopped.
 */
export async function sendLeftRequests({ hasNode }: { hasNode: boolean }): Promise<void> {
  const keys = localStorageKeys(REQUEST_NOTE_PREFIX)
  if (keys.length) await untilNodeTells()
  for (const key of keys) {
    const request = await takePageNote(key)
    if (!isNotedKnock(request)) continue
    if (hasNode && isBeingRepeated(request))
      repeatUnlessRefused(request, keepPageNote(key, request)).catch(noteEndOfRepeats)
    else await sendAgain(request)
  }
}

const isBeingRepeated = (request: NotedKnock): request is NotedKnock & { sentAt: number } =>
  Math.abs(Date.now() - Number(request.sentAt)) < KNOCK_BEACON_CAP_MS

async function sendAgain(request: NotedKnock): Promise<void> {
  const { askedAt, sentAt: _, ...knock } = request
  // A time ahead of ours comes from a clock that has been set back since.
  const isOld = Math.abs(Date.now() - askedAt) > GIVE_UP_MS
  if (isOld) return noteRequestUnanswered(knock.chat, true)
  if (!(await isStillAwaited(knock, askedAt))) return
  await whileNoted(knock, () => sendDirectKnock(knock), askedAt)
}

/**
 * Whether the user still wants to chat, and one of the two is not in the chat yet. Somebody who has joined and
 * left again since they were asked has answered.
 */
async function isStillAwaited({ chat, to }: DirectKnock, askedAt: number): Promise<boolean> {
  const chats = await once(chatContract(), 'chats', {})
  const row = chats.find(({ id }) => id === chat)
  if (!row || Number(row.leftAt ?? 0) >= askedAt) return false
  if (isMemberOf(row) && (await peerIsActiveMember(row.duplicateOf ?? chat, to))) return false
  const list = await once(chatContract(), 'blocked', {}).catch(() => null)
  if (list?.blocked.some(({ did }) => did === to)) return false
  const members = await waitForMembersLoaded(chatContract(), chat)
  return !members?.former.some(({ did, leftAt }) => did === to && Number(leftAt) > askedAt)
}

/** The command validates the rest. */
const isNotedKnock = (note: unknown): note is NotedKnock =>
  isRecord(note) &&
  typeof note.chat === 'string' &&
  typeof note.to === 'string' &&
  typeof note.askedAt === 'number'

export async function createAndDeliverDirectChat(
  order: DirectChatOrder & { note?: string | undefined },
): Promise<DirectInviteOutcome> {
  return deliverDirectInvite({ ...order, ...(await createOrFindDirectChat(order)) })
}

/** Starts a direct chat with the owner of a contact card. */
export function writeByCard({
  card,
  note,
  ...order
}: Pick<DirectChatOrder, 'poolSlug' | 'creatorAvatarId'> & {
  card: PeerCard
  note?: string | undefined
}): Promise<DirectInviteOutcome> {
  const targetName = card.name || abbreviateDid(card.did)
  return createAndDeliverDirectChat({ ...order, targetDid: card.did, targetName, card, note })
}

/** Whether a direct chat has no place left for an invite. When in doubt, it counts as full. */
export async function directChatFull(
  client: ContractClient | null,
  chatId: string,
): Promise<boolean> {
  const chats = client && (await once(client, 'chats', {}).catch(() => null))
  const row = chats?.find(({ id }) => id === chatId)
  const members = client && row?.peer && (await waitForMembersLoaded(client, chatId))
  if (!members) return true
  return isStartedBy(row.peer!, row, members) || hasJoined(members, row.peer!)
}

/** Only who has started a direct chat may issue invites to it. */
const isStartedBy = (
  did: string,
  chat: ChatRow | undefined,
  { active, former }: MembersValue,
): boolean =>
  chat?.createdBy === did ||
  [...active, ...former].some((member) => member.did === did && member.isCreator)

async function mayInvite(chatId: string, did: string): Promise<boolean> {
  const chats = await once(chatContract(), 'chats', {})
  const row = chats.find(({ id }) => id === chatId)
  if (row && !isMemberOf(row)) return false
  const members = await waitForMembersLoaded(chatContract(), chatId)
  return members === null || !isStartedBy(did, row, members)
}

async function peerIsActiveMember(chatId: string, did: string): Promise<boolean> {
  try {
    const members = await waitForMembersLoaded(chatContract(), chatId)
    return members !== null && hasJoined(members, did)
  } catch (error) {
    logError('[DirectChatInvite] The members were not read:')(error)
    return false
  }
}

/**
 * An invited person has a seat before they join, but proves their cold key only by joining. If they had left
 * and were invited again, that key is known, but they have no hot key until they return.
 */
const hasJoined = ({ active }: MembersValue, did: string): boolean =>
  active.some((member) => member.did === did && member.coldPublicKey && member.hotPublicKey)

async function confirmSharing(chatId: string): Promise<void> {
  const purpose = 'direct-knock'
  if (!(await keySharingConfirmed(purpose, chatId))) throw new KeySharingNotConfirmedError(purpose)
}

async function issueDirectInvite(chat: string, did: string, name: string): Promise<string> {
  const person = { personalFor: did, ...(name && { personalName: name }) }
  return valueOrThrow(await createConfirmedInvite({ chat, ...person })).url
}

async function sendDirectKnock({
  note,
  ...order
}: DirectKnock): Promise<Pick<DirectInviteOutcome, 'delivered' | 'refusal'>> {
  const text = note && { text: note }
  const answer = await chatContract().command('knock.send', { ...order, ...text, confirmed: true })
  if (answer.ok) return { delivered: true }
  console.warn('[DirectChatInvite] The knock was refused:', answer.code, answer.message)
  return { delivered: false, refusal: answer }
}
