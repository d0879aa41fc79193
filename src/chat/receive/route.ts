import { logError } from '@/base/errors'
import { isNonEmptyString } from '@/base/values'
import {
  isCallEnvelopeType,
  isEphemeralType,
  isLoggedType,
  isNewSyncEnvelope,
  isReadPositionEnvelope,
  isStateType,
} from '@/protocol/codes'
import type { ChatKeyRecord } from '@/keys/epochs/chat-key-records'
import {
  type EventContent,
  isOpenPayload,
  mergeEnvelope,
  relayTimeOf,
} from '@/protocol/events/envelope'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { orderKeyNow } from '@/storage/messages/relay-clock'
import { CLOSED, REOPENED } from '@/sync/wire/frames'
import type { ChatContext } from '../chat-context'
import { repeatOwnReturn } from '../rotation/resend-own-join'
import { repeatOwnRotations } from '../rotation/resend-own-rotations'
import { judgeOwnReturnAgain } from './apply/judge-joins-again'
import { handleEphemeralEvent } from './ephemeral'
import { pauseForHistory } from './pause-for-history'
import { queueLiveEvent } from './live-queue'
import type { Arrival } from './outcomes'

/**
 * Logs and applies a verified event or, if its type is not logged, dispatches it to its service.
 */
export async function routeVerifiedEvent(
  context: ChatContext,
  transport: TransportEnvelope,
  metadata: ProtocolEvent,
  content: EventContent | null,
  arrival: Arrival,
): Promise<'intake' | 'unlogged'> {
  const { id, p: contentPart } = transport
  const { T: type } = metadata
  // Only its content names the device that a call event comes from. It can be encrypted for others: for the member to
  // whom a signal goes, or for everybody but us, if we have been removed and do not know it yet.
  const isCallOfOthers = isCallEnvelopeType(type) && contentPart !== undefined && !content
  if (isLoggedType(type)) {
    if (!isCallOfOthers) notifyCalls(context, transport, mergeEnvelope(metadata, content), arrival)
    await queueLiveEvent(context, { transport, metadata, content })
    return 'intake'
  }
  if (context.quarantine.has(id)) await context.quarantine.release(id)
  if (!isCallOfOthers) await routeUnlogged(context, transport, metadata, content, arrival)
  return 'unlogged'
}

const ARRIVAL_LABELS: Record<Arrival, string> = {
  live: 'вживую',
  history: 'историей',
  quarantine: 'перепроверкой карантина',
}

/** Forwards logged call events to the call service. An offer rings only if it arrived live. */
function notifyCalls(
  { ports: { calls } }: ChatContext,
  { c: chatId, ts }: TransportEnvelope,
  event: ProtocolEvent,
  arrival: Arrival,
): void {
  const { T: type, cid } = event
  if (!calls || !['CO', 'CN', 'CX', 'CE'].includes(type) || !isNonEmptyString(cid)) return
  if (type === 'CO' && arrival !== 'live')
    console.log(
      `[ChatService] Объявление звонка ${cid.slice(-6)} приехало ${ARRIVAL_LABELS[arrival]} — карточка не поднимается, запись в ленте остаётся`,
    )
  else {
    // By our clock: if that is wrong, a call that has just begun must not seem to be an old one.
    const ageMs = (orderKeyNow(chatId) - relayTimeOf(event, ts)) / 1000
    calls.handleEvent(chatId, event, { arrival, sentAt: ts ? Date.now() - ageMs : undefined })
  }
}

export async function routeUnlogged(
  context: ChatContext,
  transport: TransportEnvelope,
  metadata: ProtocolEvent,
  content: EventContent | null,
  arrival: Arrival,
): Promise<void> {
  const { c: chatId } = transport
  const { T: type, S: sender, lrt } = metadata
  if (isReadPositionEnvelope(metadata)) {
    if (typeof lrt === 'number')
      await context.state.readPosition.handleIncoming(chatId, sender, lrt)
    return
  }
  const event = mergeEnvelope(withBytes(metadata, transport), content)
  if (isStateType(type)) return context.collections.intake.receiveValue(chatId, transport, event)

  if (!isEphemeralType(type))
    return console.warn(`[ChatService] Unknown envelope type (not message, not ephemeral): ${type}`)
  if (arrival === 'live') {
    if (isNewSyncEnvelope(metadata)) {
      // A history bot counts too, since the other person leaves it to the bot to answer.
      if (!context.identities.all().some(({ did }) => did === sender)) {
        context.state.heardAt.set(chatId, Date.now())
        context.state.silentChats.delete(chatId)
      }
      repeatOwnRotations(context, transport, sender).catch(
        logError('[ChatService] Rotation not repeated:'),
      )
      repeatOwnReturn(context, chatId, sender).catch(logError('[ChatService] Return not repeated:'))
    }
    if (type === 'CRQ') {
      const usedKey = isOpenPayload(transport.e)
        ? null
        : await context.keys.envelopes.epochThatOpens(chatId, transport.e)
      helpRequester(context, chatId, event, usedKey).catch(
        logError('[ChatService] Missed key changes or a removal not sent again:'),
      )
      return handleEphemeralEvent(context, event, chatId, { keyId: usedKey?.id })
    }
    if (type === 'CRS' && event.why === CLOSED) {
      context.state.closedChats.add(chatId)
      return judgeOwnReturnAgain(context, chatId, event)
    }
    if (type === 'CRS' && event.why === REOPENED) {
      const { joinReopenedChat } = await import('../rotation/reopened-chat')
      return joinReopenedChat(context, chatId)
    }
    await pauseForHistory(transport)
    if (isCallEnvelopeType(type)) {
      const sentAt = Math.round(transport.ts / 1000)
      return handleEphemeralEvent(context, event, chatId, { sentAt })
    }
    return handleEphemeralEvent(context, event, chatId)
  }
  console.log(
    `[ChatService] Эфемерное ${type} приехало ${ARRIVAL_LABELS[arrival]} — не действует: живость доказывает дорога приезда`,
  )
}

/** Sends the key changes that the requester has missed, or why they are no member. */
async function helpRequester(
  context: ChatContext,
  chatId: string,
  request: ProtocolEvent,
  usedKey: ChatKeyRecord | null,
): Promise<void> {
  // No request arrives before there is a connection, and the page's start must not wait for these.
  const { helpOutdatedMember } = await import('../rotation/help-outdated-member')
  const { resendClosing } = await import('../rotation/resend-closing')
  const { resendRemoval } = await import('../rotation/resend-removal')
  await Promise.all([
    helpOutdatedMember(context, chatId, request, usedKey),
    resendClosing(context, chatId, request, usedKey),
    resendRemoval(context, chatId, request, usedKey),
  ])
}

/**
 * Attaches a file chunk's bytes to its event. They travel outside the event, which signs only their
 * hash.
 */
function withBytes(event: ProtocolEvent, { b }: TransportEnvelope): ProtocolEvent {
  const { bh, ...rest } = event
  return b === undefined || !isNonEmptyString(bh) ? event : { ...rest, bchunks: [{ h: bh, d: b }] }
}
