import type { ChatContext } from '@/chat/chat-context'
import { dropChatMembership } from '@/chat/devices/chat-list-sync'
import { untilMembership } from '@/chat/membership/membership-changed'
import { purgeChatData } from '@/chat/participation/erase-chat-data'
import type { OwnIdentity } from '@/chat/ports'
import { leaveChat } from '@/chat/send/leaving'
import {
  type AssignmentRefusal,
  type BuddyIntroduction,
  isBuddyIntroduction,
  type LobbyDescriptor,
  verifyBuddyAssignment,
} from '@/protocol/contact/keepers'
import type { KnockRecord, SeatRow } from '@/storage/schema'
import { enterOfferedChat, joinOfferedChat } from '../accept-knock'
import { waitForJoin } from '../direct-knocks'
import { grantAccessToBuddy } from './grant-access'
import { isDirectChatOf } from './invite-keeper'

export const KEEPER_INTRO_SYNC_WAIT_MS = 5000
export const KEEPER_INTRO_SEAT_WAIT_MS = 15_000

export type IntroductionOutcome =
  | { handled: true; chatId: string; buddyDid: string }
  /** With "buddy_absent", a later knock may still bring the keeper's first events. */
  | { handled: false; reason?: string }

const NOT_HANDLED: IntroductionOutcome = { handled: false }

export type IntroductionCheck =
  | { ok: true; introduction: BuddyIntroduction }
  | { ok: false; reason: 'malformed' | 'no_lobby' | AssignmentRefusal }

/** Whether the lobby has sent this knock's sender to be the owner's keeper. */
export async function checkKeeperIntroduction(
  { content, senderDid }: Pick<KnockRecord, 'content' | 'senderDid'>,
  lobbyCard: LobbyDescriptor | null,
  ownerDid: string,
): Promise<IntroductionCheck> {
  if (!isBuddyIntroduction(content)) return { ok: false, reason: 'malformed' }
  if (!lobbyCard?.mailboxPublicKey) return { ok: false, reason: 'no_lobby' }
  const expected = { lobbyCard, ownerDid, buddyDid: senderDid }
  const check = await verifyBuddyAssignment(content.assignment, expected)
  return check.ok ? { ok: true, introduction: content } : check
}

/**
 * Joins the chat that a keeper offers, its management chat, and gives the keeper access to the
 * account's storage. The caller has checked the introduction. If anybody else is in the chat, the
 * keeper gets nothing, and the chat is dropped again. It gets nothing either once the signal aborts.
 */
export async function handleBuddyIntroduction(
  context: ChatContext,
  knock: KnockRecord,
  request: BuddyIntroduction,
  avatar: OwnIdentity,
  signal?: AbortSignal,
): Promise<IntroductionOutcome> {
  const { db } = context
  const { senderDid: keeperDid, senderHotPublicKey } = knock
  const { chatId } = request.invite
  const isKnown = Boolean(await db.chats.get(chatId))
  const offer = { request, senderDid: keeperDid, senderHotPublicKey, avatar }
  const identity = await joinOfferedChat(context, offer)
  context.wsAdapter.subscribe(chatId)
  await catchUp(context, chatId)
  await waitForJoin(db, chatId, keeperDid, KEEPER_INTRO_SEAT_WAIT_MS)

  const findFlaw = () => checkManagementChat(context, chatId, { keeperDid, ownerDid: avatar.did })
  const refuse = async (reason: string) => {
    console.error('[BuddyBot] Introduction refused:', reason)
    if (!isKnown) await dropChat(context, chatId)
    return { handled: false, reason } as const
  }
  const early = await findFlaw()
  if (early) return refuse(early)
  const { opened } = await enterOfferedChat(context, identity, offer)
  await opened
  if (!(await waitForJoin(db, chatId, avatar.did, KEEPER_INTRO_SEAT_WAIT_MS))) {
    console.error('[BuddyBot] No seat of our own in the management chat')
    return NOT_HANDLED
  }
  // Only members get the history, so others may come to light only now. Nothing tells that the
  // history is complete, so give it some time.
  await catchUp(context, chatId)
  const findLateFlaw = async () => (await findFlaw()) ?? null
  const late = await untilMembership(findLateFlaw, KEEPER_INTRO_SYNC_WAIT_MS, chatId)
  if (late) return refuse(late)
  if (signal?.aborted) return NOT_HANDLED
  await grantAccessToBuddy(context, keeperDid, chatId)
  return { handled: true, chatId, buddyDid: keeperDid }
}

async function catchUp({ sync, syncCoordinator }: ChatContext, chatId: string): Promise<void> {
  try {
    await sync?.requestSync(chatId)
    await syncCoordinator?.waitForSync(chatId, KEEPER_INTRO_SYNC_WAIT_MS)
  } catch (error) {
    console.warn('[BuddyBot] The management chat was not synced yet:', error)
  }
}

/** Returns why a chat is unfit for talking to the keeper alone, or undefined if it is fit. */
export async function checkManagementChat(
  context: Pick<ChatContext, 'db' | 'membership'>,
  chatId: string,
  { keeperDid, ownerDid }: { keeperDid: string; ownerDid: string },
): Promise<string | undefined> {
  const seats: SeatRow[] = await context.db.getActiveIntroductions(chatId)
  const outsider = seats.find(({ avatarDid: did }) => did !== keeperDid && did !== ownerDid)
  if (outsider) return `outsider ${outsider.avatarDid}`
  if (!seats.some(({ avatarDid }) => avatarDid === keeperDid)) return 'buddy_absent'
  const creator = (await context.membership.getGenesisFacts(chatId))?.creatorDid
  const isTheirs =
    creator === keeperDid && (await isDirectChatOf(context, chatId, [keeperDid, ownerDid]))
  return isTheirs ? undefined : `foreign_chat ${creator ?? ''}`
}

async function dropChat(context: ChatContext, chatId: string): Promise<void> {
  await leaveChat(context, chatId)
  await purgeChatData(context, chatId)
  await dropChatMembership(context, chatId).catch((error: unknown) =>
    console.warn('[BuddyBot] The dropped chat is still listed in the account:', error),
  )
}
