import { perOwner } from '@/base/per-owner'
import { logError } from '@/base/errors'
import type { ChatKeyRecord } from '@/keys/epochs/chat-key-records'
import { CHATKEY_ASK_COOLDOWN_SECONDS } from '@/protocol/contact/knock-messages'
import { isSignedWithAny } from '@/protocol/crypto/signatures'
import type { ProtocolEvent } from '@/protocol/types'
import { ServeGuard } from '@/sync/exchange/guards'
import type { ChatContext } from '../chat-context'
import { untilMembership } from '../membership/membership-changed'
import { callRefusedGuest } from './reopened-chat'
import { resendRotations } from './resend-rotations'

const FIRST_WAIT_MS = 2000
const WAIT_PER_MEMBER_MS = 200
const MAX_WAIT_MS = 30_000
const PAUSE_MS = 30_000
/** A guest repeats a request only after this time, and may be let in at any moment until then. */
const JOIN_WAIT_MS = CHATKEY_ASK_COOLDOWN_SECONDS * 1000
const MAX_GUESTS = 20

/** By chat and member: the timer of our help, or of the pause after it. */
const timersOf = perOwner<ChatContext, Map<string, ReturnType<typeof setTimeout>>>(() => new Map())

/** Ends the help for a member who never uses the key. Everybody would otherwise send everything on and on. */
const guardOf = perOwner<ChatContext, ServeGuard>(() => new ServeGuard())

/** The guests whose joins are awaited to send them what they have missed. */
const guestsOf = perOwner<ChatContext, AwaitedGuests>(() => new Map())

/**
 * Helps a member who requests history under a chat key that has been replaced, because he cannot open
 * any response. He was away, or is a guest who joined while everybody else was. The members wait for
 * random times, and those who hear him use the new key before that do nothing.
 *
 * @param usedKey the key under which the request came
 */
export async function helpOutdatedMember(
  context: ChatContext,
  chatId: string,
  request: ProtocolEvent,
  usedKey: ChatKeyRecord | null,
): Promise<void> {
  const { db, keys, membership, permissions } = context
  const { S: did, since } = request
  if (!(await db.chats.get(chatId))?.keyEpochAt) return
  const timers = timersOf(context)
  const key = `${chatId} ${did}`
  const current = await keys.chatKeys.getCurrentMetaKey(chatId)
  if (!current || !usedKey || usedKey.version >= current.version) {
    clearTimeout(timers.get(key))
    timers.delete(key)
    return
  }
  const members = await db.getActiveIntroductions(chatId)
  if (typeof since !== 'number' || timers.has(key)) return
  const seat = members.find(({ avatarDid }) => avatarDid === did)
  // Somebody who was removed and invited back has the new key once they accept that invite. What we send under the
  // old one would only tell others who have it, like refused guests, who the members are.
  if (seat?.awaitedSince) return
  const waitMs = Math.random() * Math.min(members.length * WAIT_PER_MEMBER_MS, MAX_WAIT_MS)
  if (!seat) {
    callRefusedGuest(context, usedKey, request, waitMs).catch(
      logError('[ChatService] A guest was not told to join again:'),
    )
    // A guest may request history before his join has arrived, and only once.
    if (await joinsSoon(context, chatId, did, guestsOf(context)))
      await helpOutdatedMember(context, chatId, request, usedKey)
    return
  }

  const help = async () => {
    // A guest's join, which names the key that signs his requests, may arrive after the request.
    if (!(await permissions.getActiveIntroduction(chatId, did))) return
    // A device that still signs with a replaced key has missed the change, and may need older chat keys to read of it.
    if (!(await isSignedWithAny(request, await membership.provenKeys(chatId, did)))) return
    if (guardOf(context).holdFor(key, current.id) > 0) return
    await resendRotations(context, chatId, since, { members: [did] })
  }
  const start = () => {
    timers.set(
      key,
      setTimeout(() => timers.delete(key), PAUSE_MS),
    )
    help().catch(logError(`[ChatService] Key rotations of ${chatId} not resent:`))
  }
  timers.set(key, setTimeout(start, FIRST_WAIT_MS + waitMs))
}

/** By chat and DID, until when (ms) the joins of guests are awaited. */
export type AwaitedGuests = Map<string, number>

/**
 * Waits for somebody to become a member. Resolves with false for a flood of made-up guests, and for a repeated request,
 * which only prolongs the wait of the first one.
 *
 * @param guests those who are awaited for the same reason
 */
export async function joinsSoon(
  context: ChatContext,
  chatId: string,
  did: string,
  guests: AwaitedGuests,
): Promise<boolean> {
  const key = `${chatId} ${did}`
  const isAwaited = guests.has(key)
  if (!isAwaited && guests.size >= MAX_GUESTS) return false
  guests.set(key, Date.now() + JOIN_WAIT_MS)
  if (isAwaited) return false
  const findSeat = async () =>
    (await context.permissions.getActiveIntroduction(chatId, did)) ?? null
  const leftMs = () => guests.get(key)! - Date.now()
  try {
    while (leftMs() > 0) if (await untilMembership(findSeat, leftMs(), chatId)) return true
    return false
  } finally {
    guests.delete(key)
  }
}
