import { Dexie } from 'dexie'
import { relayTimeOf } from '@/protocol/events/envelope'
import type { MessageView } from '@/protocol/types'
import { createDidResolver, type DidResolver } from '@/storage/messages/changes'
import { orderKeyOf } from '@/storage/messages/order'
import { buildReactionId } from '@/storage/messages/reactions'
import { orderKeyNow } from '@/storage/messages/relay-clock'
import { retractEvents } from '@/storage/messages/retract-events'
import { localAvatars } from '@/storage/user/local-avatars'
import type { ChatContext } from '../../chat-context'
import { anySeatOf } from '../../membership/any-seat-of'
import { chatFormRule } from '../../membership/channels'
import { mayDeleteAny } from '../../membership/may-delete-any'
import { holdOwnMessages } from './hold-own-messages'
import { keepOneExit } from './keep-one-exit'
import { toReaction, toTimelineMessage } from './verified-event'
import { decodeLoggedEvents, type LoggedEvent } from '../logged-events'

/** The log is indexed by the senders' own clocks, which may be behind the relays' by this much. */
const CLOCK_SLACK_US = 600_000_000
/** How old a removal may be to take effect backwards, unless the remover may delete anything. */
const RECENT_US = 600_000_000

/** An applied event, and the message or reaction that it made or changed. */
interface Effect {
  event: LoggedEvent
  messageId: string
  reactionId?: string
}

/**
 * Takes back what a member wrote after her exit, if it arrived before the exit did. Devices that got
 * the exit first never applied it. The caller must hold the chat's lock.
 */
export async function retractAfterExit(context: ChatContext, exit: MessageView): Promise<void> {
  const { chatId, technicalData, senderAvatarId } = exit
  const did = technicalData?.participantDid ?? senderAvatarId
  const remover = exit.type === 'leave' ? undefined : (technicalData?.removedBy ?? senderAvatarId)
  const at = orderKeyOf(exit)
  await keepOneExit(context, exit)
  if (await mayRetract(context, chatId, at, remover))
    await retractSince(context, chatId, new Map([[did, at]]))
}

/**
 * Takes back what people wrote when they were no members.
 *
 * @param exits for each DID, the time (µs) from which on
 */
export async function retractSince(
  context: ChatContext,
  chatId: string,
  exits: ReadonlyMap<string, number>,
): Promise<void> {
  const { db, seatWaits } = context
  const firstExit = Math.min(...exits.values())
  const written = (await appliedSince(context, chatId, firstExit)).filter(
    ({ event: { metadata, transport } }) =>
      relayTimeOf(metadata, transport.ts) >= (exits.get(metadata.S) ?? Infinity),
  )
  if (!written.length) return
  const avatars = await db.avatars
    .where('did')
    .anyOf([...exits.keys()])
    .toArray()
  const own = avatars.map(({ did }) => did)
  for (const did of own) {
    const changes = written.filter(({ event }) => event.metadata.S === did)
    await holdAfterExit(context, chatId, did, changes)
  }
  const canUndo = undoRule(context, chatId, createDidResolver(await localAvatars(db)))
  const late: Effect[] = []
  for (const effect of written)
    if (!own.includes(effect.event.metadata.S) && (await canUndo(effect))) late.push(effect)
  if (!late.length) return

  // What she changed is built again from the remaining events.
  const subjects = new Set(late.map(subjectOf))
  const messages = await db.messagesView.bulkGet(late.map(({ messageId }) => messageId))
  const since = Math.min(firstExit, ...messages.flatMap((row) => (row ? orderKeyOf(row) : [])))
  const related = (await appliedSince(context, chatId, since)).filter((effect) =>
    subjects.has(subjectOf(effect)),
  )
  await retractEvents(db, chatId, {
    eventIds: related.map(({ event }) => event.row.id),
    messageIds: late.flatMap(({ messageId, reactionId }) => (reactionId ? [] : messageId)),
    reactionIds: late.flatMap(({ reactionId }) => reactionId ?? []),
  })
  seatWaits.noteLogWaiting(chatId)
}

/**
 * Returns a function that tells whether a message can be built again without an event. We would refuse to show the
 * posts of a channel's former author once more, so these keep a late edit.
 */
function undoRule(context: ChatContext, chatId: string, didOf: DidResolver) {
  const fitsForm = chatFormRule(context, chatId)
  return async ({ event, messageId, reactionId }: Effect): Promise<boolean> => {
    if (reactionId || event.row.id === messageId) return true
    const message = await context.db.messagesView.get(messageId)
    return !message || fitsForm({ T: 'M', S: didOf(message.senderAvatarId) })
  }
}

/** Retracts nothing on the author's own device, so that they keep what they wrote. */
async function holdAfterExit(
  context: ChatContext,
  chatId: string,
  did: string,
  late: readonly Effect[],
): Promise<void> {
  const hasReturned = (await anySeatOf(context, chatId, did))?.isActive
  if (hasReturned || !late.length) return
  const ids = late.flatMap(({ event, messageId }) => (event.row.id === messageId ? messageId : []))
  // The others refuse her edits and deletions too, and go on seeing the messages as they were.
  for (const { event, messageId, reactionId } of late)
    if (!reactionId && !ids.includes(messageId))
      context.state.unsentChanges.add(messageId, event.row.id)
  await holdOwnMessages(context, chatId, ids)
}

/**
 * Whether what a member wrote after her exit may be taken back. Backdating a removal must not let a mere
 * inviter erase all that her guest has written.
 *
 * @param remover undefined if she left of her own accord
 */
export async function mayRetract(
  { db }: Pick<ChatContext, 'db'>,
  chatId: string,
  at: number,
  remover: string | undefined,
): Promise<boolean> {
  if (remover === undefined || orderKeyNow(chatId) - at <= RECENT_US) return true
  return mayDeleteAny(db, { id: chatId }, remover, at)
}

const subjectOf = ({ messageId, reactionId }: Effect): string => reactionId ?? messageId

/** Returns what was written in the chat since the given relay time (µs). */
async function appliedSince(
  context: ChatContext,
  chatId: string,
  since: number,
): Promise<Effect[]> {
  const { messagesView, rawEvents } = context.db
  const loggedSince = Math.max(0, since - CLOCK_SLACK_US)
  const from = new Date(loggedSince / 1000)
  const idsIn = (stream: string) =>
    rawEvents
      .where('[chatId+streamType+wallClockTime]')
      .between([chatId, stream, from], [chatId, stream, Dexie.maxKey])
      .primaryKeys()
  // A large offset places a message far from the time under which it is logged.
  const shown = messagesView
    .where('[chatId+pos]')
    .between([chatId, since], [chatId, Dexie.maxKey])
    .primaryKeys()
  const ids = new Set((await Promise.all([idsIn('messages'), idsIn('reactions'), shown])).flat())
  // Most of them are messages from before `since`, which would take long to decrypt. A row with an order
  // key of its own does not tell when it was sent.
  const earlier = await messagesView
    .where('[chatId+pos]')
    .between([chatId, loggedSince], [chatId, since])
    .toArray()
  for (const { id, orderKey } of earlier) if (orderKey === undefined) ids.delete(id)
  if (!ids.size) return []
  // A newcomer's log is full of pending events, which need not be loaded.
  const pending = new Set(
    await rawEvents
      .where('[chatId+pending+timestamp]')
      .between([chatId, 1, Dexie.minKey], [chatId, 1, Dexie.maxKey])
      .primaryKeys(),
  )
  const rows = await rawEvents.bulkGet([...ids].filter((id) => !pending.has(id)))
  const applied = rows.flatMap((row) => (row && row.streamType !== 'membership' ? row : []))
  const { events } = await decodeLoggedEvents(context, chatId, applied, { areApplied: true })
  return events.flatMap(effectOf)
}

function effectOf(event: LoggedEvent): Effect | [] {
  if (event.row.streamType === 'reactions') {
    const reaction = toReaction(event)
    if (!reaction) return []
    const { messageId, emoji, senderDid } = reaction
    return { event, messageId, reactionId: buildReactionId(messageId, emoji, senderDid) }
  }
  const message = toTimelineMessage(event)
  return message ? { event, messageId: message.targetMessageId ?? message.id } : []
}
