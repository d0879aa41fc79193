import type { MessageView } from '@/protocol/types'
import { countWork } from '@/base/counters'
import { liveQuery } from '@/storage/db/live-query'
import { readOwnPeople } from '@/storage/user/own-people'
import type { ChatContext } from '../context'
import { didOf, senderAmong } from './identity'

// A chat whose messages cannot be sent yet is parked with a text of all that may have to change
// first. Nothing is tried again before that text changes: no timer runs.

/** Tries to send; when that fails, the chat's messages wait until the chat has changed. */
export async function sendOrWaitForChat(
  context: ChatContext,
  chatId: string,
  attempt: () => Promise<boolean>,
): Promise<boolean> {
  if (await attempt()) return true
  // What changes during the second attempt differs from this text.
  const sendability = await chatSendability(context, chatId)
  if (await attempt()) return true
  context.blockedChats.set(chatId, sendability)
  watchBlockedChats(context)
  return false
}

export const sendPendingMessage = (context: ChatContext, message: MessageView): Promise<boolean> =>
  sendOrWaitForChat(context, message.chatId, () => context.trySendMessage(message))

export async function resendPendingForPool(context: ChatContext, poolId: string): Promise<void> {
  const { localOps } = context.state
  // Another tab may have been closed before it could send.
  await localOps.rehydratePending(context.db)
  const router = context.wsAdapter.getPoolRouter()
  const waiting = localOps.getMessagesForRetry().filter(({ id, chatId }) => {
    const isUnderWay = ['queued', 'sent'].includes(localOps.getEnvelopeState(id) ?? '')
    return !isUnderWay && router.getPoolIdForChat(chatId) === poolId
  })
  if (!waiting.length) return
  console.log(`[ChatService] Pool ready: sending ${waiting.length} pending messages`)
  await resend(context, waiting, 'msg.resend.poolReady')
}

/** Tries the waiting chats again when own keys open or arrive. The answer stops that. */
export function followOwnKeys(context: ChatContext): () => void {
  const { keyStore, hotKeyPending } = context.keys
  const retry = () => retryBlockedChats(context, [...context.blockedChats.keys()])
  const stops = [
    hotKeyPending.onChanged(retry),
    keyStore.onOpened(() => {
      retry()
      void context.seatWaits.wakeLogWaiting()
    }),
  ]
  return () => stops.forEach((stop) => stop())
}

async function chatSendability(context: ChatContext, chatId: string): Promise<string> {
  const { db } = context
  const chat = await db.chats.get(chatId)
  // Read anew, so that the watch follows the own identities.
  const sender = senderAmong(await readOwnPeople(db), context, chat?.participantAvatarId)
  // A message needs the seat of its sender, and in a direct chat the other one's key.
  const needed = [sender && didOf(sender), chat?.targetDid].filter((did) => did !== undefined)
  const seatsWithKey = db.chatIntroductions
    .where('avatarDid')
    .anyOf(needed)
    .filter((seat) => seat.chatId === chatId && seat.isActive)
    .filter(({ hotPublicKey, wrapPublicKey }) => Boolean(hotPublicKey || wrapPublicKey))
  const counts = await Promise.all([
    db.chatKeys.where({ chatId }).count(),
    db.chatIntroductions.where({ chatId }).count(),
    seatsWithKey.count(),
  ])
  const { assemblyMissing, encryptionMode } = chat ?? {}
  return [assemblyMissing, encryptionMode, ...counts, sender?.currentHotKeyId].join('|')
}

const watches = new WeakMap<ChatContext, { unsubscribe(): void }>()

/** Watches exactly the chats that are parked now. */
function watchBlockedChats(context: ChatContext): void {
  watches.get(context)?.unsubscribe()
  watches.delete(context)
  const chatIds = [...context.blockedChats.keys()]
  if (!chatIds.length) return

  const query = liveQuery(() =>
    Promise.all(chatIds.map((chatId) => chatSendability(context, chatId))),
  )
  const watch = query.subscribe({
    next(now) {
      const { blockedChats } = context
      const changed = chatIds.filter(
        (chatId, at) => blockedChats.has(chatId) && blockedChats.get(chatId) !== now[at],
      )
      retryBlockedChats(context, changed)
    },
    error: (error) => console.error('[ChatService] Watch of blocked chats failed:', error),
  })
  watches.set(context, watch)
}

function retryBlockedChats(context: ChatContext, chatIds: readonly string[]): void {
  if (!chatIds.length) return
  const { blockedChats, state } = context
  for (const chatId of chatIds) blockedChats.delete(chatId)
  watchBlockedChats(context)
  const waiting = state.localOps
    .getMessagesForRetry()
    .filter(({ id, chatId }) => chatIds.includes(chatId) && isUnbuilt(context, id))
  resend(context, waiting, 'msg.resend.chatChanged').catch((error: unknown) => {
    console.error('[ChatService] Waiting messages were not tried again:', error)
  })
}

const isUnbuilt = ({ state }: ChatContext, id: string): boolean =>
  state.localOps.getEnvelopeState(id) === 'unbuilt'

/** One after the other, so that they leave in their order. */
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
