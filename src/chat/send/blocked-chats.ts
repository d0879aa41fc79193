import { watch } from 'vue'
import { combineStops } from '@/base/combine-stops'
import { logError } from '@/base/errors'
import { relayTimeOf } from '@/protocol/events/envelope'
import type { MessageView } from '@/protocol/types'
import { countWork } from '@/base/counters'
import { storageFull } from '@/storage/cleanup/quota'
import { liveQuery } from '@/storage/db/live-query'
import type { RawEventRow } from '@/storage/schema'
import { readLocalAvatars } from '@/storage/user/local-avatars'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from '../membership/any-seat-of'
import { acceptByChatForm } from '../membership/channels'
import { storedEventOf } from '../membership/membership-storage'
import { didOrAvatarId } from '../own-identities'
import { addMissedReaders } from './add-missed-readers'
import { loggedBefore } from './build-event'
import { queueEnvelope } from './queue-envelope'
import { directPeerOf } from './recipients'
import { trySendMessage } from './try-send-message'

// A chat whose messages cannot be sent yet is recorded as blocked, with a fingerprint of the state
// that sending depends on. Messages are retried when the fingerprint changes, not on a timer.

/**
 * Tries to send. On failure, marks the chat as blocked so that its messages are retried when it
 * changes.
 */
export async function sendOrWaitForChat(
  context: ChatContext,
  chatId: string,
  attempt: () => Promise<boolean>,
): Promise<boolean> {
  if (await attempt()) return true
  // Take the fingerprint, then try again, so that a change during the first attempt is not missed.
  const sendability = await chatSendability(context, chatId)
  if (await attempt()) return true
  context.blockedChats.set(chatId, sendability)
  watchBlockedChats(context)
  return false
}

export const sendPendingMessage = (context: ChatContext, message: MessageView): Promise<boolean> =>
  sendOrWaitForChat(context, message.chatId, () => trySendMessage(context, message))

export async function resendPendingForPool(context: ChatContext, poolId: string): Promise<void> {
  const { localOps } = context.state
  // Pick up messages left behind by a tab that was closed before it could send them.
  await localOps.rehydratePending(context.db)
  const router = context.wsAdapter.getPoolRouter()
  // First, so that the others never see the old text of an edited message that is sent again.
  await resendChanges(context, (chatId) => router.getPoolIdForChat(chatId) === poolId)
  const waiting = localOps.getMessagesForRetry().filter(({ id, chatId }) => {
    const isUnderWay = ['queued', 'sent'].includes(localOps.getEnvelopeState(id) ?? '')
    return !isUnderWay && router.getPoolIdForChat(chatId) === poolId
  })
  if (waiting.length) {
    console.log(`[ChatService] Pool ready: sending ${waiting.length} pending messages`)
    await resend(context, waiting, 'msg.resend.poolReady')
  }
}

/**
 * Resends edits, deletions and file events, which are no longer queued if the page was closed meanwhile.
 * What somebody has changed after leaving or a removal waits for the return, since the members refuse it.
 */
export async function resendChanges(
  context: ChatContext,
  isMeant: (chatId: string) => boolean,
): Promise<void> {
  const { unsentChanges } = context.state
  for (const id of unsentChanges.eventIds()) {
    const own = await loggedBefore(context, id)
    // The chat's history may have been deleted.
    if (!own) unsentChanges.remove(id)
    else if (isMeant(own.rawEvent.chatId) && (await isAccepted(context, own.rawEvent)))
      queueEnvelope(context, (await addMissedReaders(context, own.rawEvent)) ?? own.transport)
  }
}

async function isAccepted(
  context: ChatContext,
  { chatId, envelope, timestamp }: RawEventRow,
): Promise<boolean> {
  const { db, identities, keys, state } = context
  const did = (await identities.seatIdentityOf(chatId))?.did
  if (!did || !(await acceptByChatForm(context, chatId, { T: 'M', S: did }))) return false
  if ((await anySeatOf(context, chatId, did))?.isActive) return true
  const event = await storedEventOf(chatId, envelope, keys.chatKeys)
  if (!event) return false
  return state.membershipPeriods.seatedForEvent(chatId, did, relayTimeOf(event, timestamp), db)
}

/**
 * Retries blocked chats when our keys are unlocked, a hot key arrives, or the device has storage
 * again. Returns an unsubscribe function.
 */
export function retryWhenUnblocked(context: ChatContext): () => void {
  const { keyStore, hotKeyPending } = context.keys
  const retry = () => retryBlockedChats(context, [...context.blockedChats.keys()])
  return combineStops(
    hotKeyPending.onChanged(retry),
    keyStore.onOpened(() => {
      retry()
      void context.seatWaits.wakeLogWaiting()
    }),
    watch(storageFull, (full) => {
      if (!full) retry()
    }),
  )
}

async function chatSendability(context: ChatContext, chatId: string): Promise<string> {
  const { db, identities } = context
  const chat = await db.chats.get(chatId)
  // Bypass the cache, so that the live query also observes our identities.
  const sender = identities.pickSender(await readLocalAvatars(db), chat?.participantAvatarId)
  // Sending needs the sender's seat and, in a direct chat, the peer's key.
  const needed = [sender && didOrAvatarId(sender), directPeerOf(chat, sender?.did)].filter(
    (did) => did !== undefined,
  )
  const [keyCount, seatCount, ...seats] = await Promise.all([
    db.chatKeys.where({ chatId }).count(),
    db.chatIntroductions.where({ chatId }).count(),
    ...needed.map((did) => db.seatsOf(chatId, did)),
  ])
  const seatsWithKey = seats
    .flat()
    .filter((seat) => seat.isActive && (seat.hotPublicKey || seat.wrapPublicKey))
    // The roles decide who may post in a channel.
    .map(({ avatarDid, roles }) => [avatarDid, roles])
  const { assemblyMissing, encryptionMode } = chat ?? {}
  const hotKeyId = sender?.currentHotKeyId
  return [assemblyMissing, encryptionMode, keyCount, seatCount, seatsWithKey, hotKeyId].join('|')
}

const watches = new WeakMap<ChatContext, { unsubscribe(): void }>()

/** Restarts the live query so that it observes exactly the chats that are blocked now. */
function watchBlockedChats(context: ChatContext): void {
  watches.get(context)?.unsubscribe()
  watches.delete(context)
  const chatIds = [...context.blockedChats.keys()]
  if (!chatIds.length) return

  const query = liveQuery(() =>
    Promise.all(chatIds.map((chatId) => chatSendability(context, chatId))),
  )
  const subscription = query.subscribe({
    next(now) {
      const { blockedChats } = context
      const changed = chatIds.filter(
        (chatId, at) => blockedChats.has(chatId) && blockedChats.get(chatId) !== now[at],
      )
      retryBlockedChats(context, changed)
    },
    error: (error) => console.error('[ChatService] Watch of blocked chats failed:', error),
  })
  watches.set(context, subscription)
}

function retryBlockedChats(context: ChatContext, chatIds: readonly string[]): void {
  if (!chatIds.length) return
  const { blockedChats, state } = context
  for (const chatId of chatIds) blockedChats.delete(chatId)
  watchBlockedChats(context)
  const waiting = state.localOps
    .getMessagesForRetry()
    .filter(({ id, chatId }) => chatIds.includes(chatId) && isUnbuilt(context, id))
  resend(context, waiting, 'msg.resend.chatChanged').catch(
    logError('[ChatService] Waiting messages were not tried again:'),
  )
}

const isUnbuilt = ({ state }: ChatContext, id: string): boolean =>
  state.localOps.getEnvelopeState(id) === 'unbuilt'

/** Resends messages one at a time to preserve their order. */
async function resend(
  context: ChatContext,
  messages: readonly MessageView[],
  work: string,
): Promise<void> {
  for (const message of messages) {
    countWork(work, 1, message.chatId)
    await sendPendingMessage(context, message)
  }
}
