import { logError } from '@/base/errors'
import { isGenesisEnvelope, isJoinEnvelope, isNeverLoggedType, TrustLevel } from '@/protocol/codes'
import { mergeEnvelope, relayTimeOf } from '@/protocol/events/envelope'
import type { MessageView } from '@/protocol/types'
import type { ReactionItem } from '@/storage/messages/reactions'
import type { TimelineEntry } from '@/storage/messages/timeline'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../../chat-context'
import type { ChatFeature, PromiseVerdict } from '../../membership/chat-promises'
import { acceptByChatForm } from '../../membership/channels'
import { isAfterOwnExclusion } from '../../membership/own-exclusion'
import { refusedSignal } from '../../signals/promise-verdicts'
import type { IncomingReceipt } from '../../signals/receipts'
import { applyLoggedEvent } from '../apply/apply'
import {
  type ApplyOutcome,
  hasOtherGenesis,
  isJoinMessage,
  isMembershipMessage,
  isPastExit,
  processMembershipMessage,
  reportKeeperAccess,
  saveMembershipLine,
} from '../apply/apply-message'
import {
  affectsMembership,
  toReaction,
  toReadReceipt,
  toTimelineMessage,
} from '../apply/verified-event'
import {
  findApplyBlocker,
  type LoggedEvent,
  notByAuthor,
  type WaitingEvent,
} from '../logged-events'
import { isStrangersDeclaration, violatesStrictBinding } from '../verify'

/** State shared by the events of a slice, and the writes collected to be made in bulk. */
export interface SyncBatchSide {
  signalVerdicts: Map<ChatFeature, PromiseVerdict>
  messages: (TimelineEntry & { logged: RawEventRow })[]
  reactions: ReactionItem[]
  receiptItems: IncomingReceipt[]
  /** Ids of events that only need to be marked as materialized. */
  done: string[]
  /** Ids of applied events that affected the chat's members, keys or class. */
  touched: Set<string>
}

export const newSide = (): SyncBatchSide => ({
  signalVerdicts: new Map(),
  messages: [],
  reactions: [],
  receiptItems: [],
  done: [],
  touched: new Set(),
})

export async function verifyAndPrepare(
  context: ChatContext,
  event: LoggedEvent,
  side: SyncBatchSide,
): Promise<WaitingEvent | undefined> {
  const { row, transport, metadata, wasEncrypted, verdict } = event
  try {
    if (await pruneIfNotLogged(context, row.id, metadata.T)) return undefined
    const objection = await findIdObjection(context, event, side)
    if (objection) return { row, why: objection, isUnverified: true }
    // Other events were judged when they were decrypted. The sender's role can depend on the ones before these.
    const isJudgedNow = wasEncrypted && affectsMembership(metadata)
    if (isJudgedNow && !(await acceptByChatForm(context, row.chatId, metadata)))
      return notByAuthor(row)
    const why = await findApplyBlocker(context, event)
    // A genesis and a join carry their own key, so their signature alone vouches for nothing.
    const isUnverified =
      verdict.level !== TrustLevel.VERIFIED ||
      isGenesisEnvelope(metadata) ||
      isJoinEnvelope(metadata)
    if (why) return { row, why, isUnverified }
    const time = relayTimeOf(metadata, transport.ts)
    if (!affectsMembership(metadata) && (await isAfterOwnExclusion(context, row.chatId, time)))
      return { row }
    const outcome = await prepareSyncEvent(context, event, side)
    if (outcome === 'applied' && affectsMembership(metadata)) side.touched.add(row.id)
    // Calls also need some events from the history. The exit of a member may reach us only there,
    // while this device still tries to restore their call. And only the offer says who has started
    // a call that rings: the heartbeats can come from anybody in it.
    if (outcome === 'applied' && ['CO', 'CX', 'CE'].includes(metadata.T))
      context.ports.calls?.handleEvent(row.chatId, mergeEnvelope(metadata, event.content), {
        arrival: 'history',
        sentAt: Math.round(row.timestamp / 1000),
      })
    return outcome === 'waiting' ? { row } : undefined
  } catch (error) {
    console.error('[ChatService] Failed to process synced event:', row.id, error)
    return { row }
  }
}

/**
 * Returns why an event has no claim to its id, or undefined. No signature ties a genesis or an
 * unbound event to an id, so anybody can repeat them under any.
 */
async function findIdObjection(
  context: ChatContext,
  { row: { id, chatId }, metadata }: LoggedEvent,
  { messages }: SyncBatchSide,
): Promise<string | undefined> {
  if (await violatesStrictBinding(context, chatId, metadata))
    return `[ChatService] Rejected synced envelope ${id} (${metadata.T}): строгий чат, событие без подписанных копий`
  if (await isStrangersDeclaration(context, chatId, metadata))
    return `[ChatService] Rejected synced envelope ${id}: a declaration by a stranger`
  if (!isGenesisEnvelope(metadata)) return undefined
  const isRepeated =
    messages.some(({ message }) => message.type === 'genesis') ||
    (await hasOtherGenesis(context, chatId, id))
  return isRepeated ? `[ChatService] Rejected synced envelope ${id}: a second genesis` : undefined
}

/** Deletes the event if its type must never be logged. Returns whether it did. */
async function pruneIfNotLogged({ db }: ChatContext, id: string, type: string): Promise<boolean> {
  if (!isNeverLoggedType(type)) return false
  console.warn(
    `[ChatService] Эфемерное событие в журнале — удаляю: тип=${type} id=${id.slice(-12)}`,
  )
  await db.deleteRawEventsTracked([id])
  return true
}

const SIGNALS: ReadonlyMap<string, ChatFeature> = new Map([
  ['RC', 'reactions'],
  ['RX', 'reactions'],
  ['RR', 'readReceipts'],
])

/**
 * Adds a message, reaction or receipt to the slice's bulk writes. Applies other events directly.
 */
async function prepareSyncEvent(
  context: ChatContext,
  event: LoggedEvent,
  side: SyncBatchSide,
): Promise<ApplyOutcome> {
  const { row, metadata } = event
  const feature = SIGNALS.get(metadata.T)
  if (feature) return prepareSignal(context, event, feature, side)

  const message = toTimelineMessage(event)
  if (message === null)
    console.warn(`[ChatService] Конверт не превратился в сообщение: тип=${metadata.T}`)
  if (!message) return applyLoggedEvent(context, event, row, 'history', message)
  if (isMembershipMessage(message)) {
    const verdict = await processMembershipMessage(context, message, 'history')
    const { accepted, retryable } = verdict
    if (!accepted && retryable) return 'waiting'
    // Saved at once, because the next exit may come from the same stay.
    if (isPastExit(message, verdict)) return saveMembershipLine(context, message, row)
    if (!accepted) {
      side.done.push(row.id)
      return 'refused'
    }
    if (isJoinMessage(message)) reportJoin(context, message)
  }
  reportKeeperAccess(context, message)
  side.messages.push({ message, logged: row })
  return 'applied'
}

/** One of the user's keepers may have joined while this device was away. */
function reportJoin({ ports }: ChatContext, { chatId, technicalData }: MessageView): void {
  const { avatarDid, avatarName } = technicalData ?? {}
  if (avatarDid)
    ports.keepers
      ?.onBotJoined(chatId, avatarDid, avatarName)
      .catch(logError('[ChatService] Keeper not completed:'))
}

async function prepareSignal(
  context: ChatContext,
  event: LoggedEvent,
  feature: ChatFeature,
  side: SyncBatchSide,
): Promise<ApplyOutcome> {
  const { id, chatId } = event.row
  const refused = await refusedSignal(context, chatId, feature, id, side.signalVerdicts)
  if (refused === 'wait') return 'waiting'
  const reaction = refused || feature !== 'reactions' ? undefined : toReaction(event)
  if (reaction) side.reactions.push(reaction)
  else side.done.push(id)
  if (!refused && feature === 'readReceipts') side.receiptItems.push(toReadReceipt(event))
  return refused ? 'refused' : 'applied'
}
