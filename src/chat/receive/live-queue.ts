import { perOwner } from '@/base/per-owner'
import { pause } from '@/base/steps'
import { isMessageEnvelope } from '@/protocol/codes'
import { relayTimeOf } from '@/protocol/events/envelope'
import type { ChatContext } from '../chat-context'
import { applyLiveDeclarations, applyLiveLogged, applyLiveMessages } from './apply/apply'
import { affectsMembership, isBatchable, type VerifiedEvent } from './apply/verified-event'
import { isChatStored, logUnappliedEnvelope } from './event-log'

/** The maximum number of live events that are written in one transaction. */
export const LIVE_BATCH_SIZE = 100

/** How long a batch may wait for others that have arrived with it and are being decrypted. */
const GATHER_MS = 100

/** The errors of the events that could not be applied. */
type Failures = Map<VerifiedEvent, unknown>

type Write = (context: ChatContext, events: readonly VerifiedEvent[]) => Promise<void>

/** Consecutive events of one chat and kind that share a turn at its lock. */
interface Batch {
  write: Write
  events: VerifiedEvent[]
  applied: Promise<Failures>
}

/** By chat, the batch that is still waiting for the lock and that further events may join. */
const openBatchesOf = perOwner<ChatContext, Map<string, Batch>>(() => new Map())

/**
 * Logs and applies a verified event under its chat's lock, in order of arrival. Messages that pile
 * up while the lock is held are written together, because every commit wakes all views of the chat,
 * and so are declarations. There is no timer, so a lone event is not delayed.
 */
export async function queueLiveEvent(context: ChatContext, event: VerifiedEvent): Promise<void> {
  const { c: chatId } = event.transport
  const open = openBatchesOf(context)
  if (!isBatchable(event.metadata)) {
    // Later events must not overtake this one.
    open.delete(chatId)
    return applyLive(context, chatId, async () => {
      if (await isChatStored(context, chatId)) await applySingly(context, event)
    })
  }
  const write = isMessageEnvelope(event.metadata) ? applyLiveMessages : applyLiveDeclarations
  const last = open.get(chatId)
  const batch = last?.write === write ? last : openBatch(context, chatId, open, write)
  if (batch.events.push(event) === LIVE_BATCH_SIZE) open.delete(chatId)
  const failures = await batch.applied
  if (failures.has(event)) throw failures.get(event)
}

function openBatch(
  context: ChatContext,
  chatId: string,
  open: Map<string, Batch>,
  write: Write,
): Batch {
  const events: VerifiedEvent[] = []
  const applied = applyLive(context, chatId, async () => {
    await gather(context, chatId, events)
    if (open.get(chatId)?.events === events) open.delete(chatId)
    return (await isChatStored(context, chatId)) ? applyBatch(context, events, write) : new Map()
  })
  const batch = { write, events, applied }
  open.set(chatId, batch)
  return batch
}

/**
 * Waits for what arrived together with the first event of a batch. That one would otherwise be written
 * alone, and all others would wait for it.
 */
async function gather(
  { receiveIntake }: ChatContext,
  chatId: string,
  events: readonly VerifiedEvent[],
): Promise<void> {
  const end = performance.now() + GATHER_MS
  do await pause()
  while (
    events.length < LIVE_BATCH_SIZE &&
    receiveIntake.isOpening(chatId) &&
    performance.now() < end
  )
}

/** Applies live events under their chat's lock, and has its views show the last of them at once. */
async function applyLive<Result>(
  context: ChatContext,
  chatId: string,
  apply: () => Promise<Result>,
): Promise<Result> {
  const leave = context.state.historyBatches.enterLive(chatId)
  try {
    return await context.locks.withLiveChatLock(chatId, apply)
  } finally {
    leave()
  }
}

/** Falls back to one write per event, so that a bad one does not take the others with it. */
async function applyBatch(
  context: ChatContext,
  events: VerifiedEvent[],
  write: Write,
): Promise<Failures> {
  const failures: Failures = new Map()
  if (events.length > 1 && !events.some((event) => isFromFormerMember(context, event))) {
    try {
      await write(context, events)
      return failures
    } catch (error) {
      console.warn(`[ChatService] ${events.length} events are retried one by one:`, error)
    }
  }
  for (const event of events)
    await applySingly(context, event).catch((error: unknown) => failures.set(event, error))
  return failures
}

async function applySingly(context: ChatContext, event: VerifiedEvent): Promise<void> {
  const { transport, metadata, content } = event
  // The sender's exit may have been applied while her event was waiting for the lock.
  if (isFromFormerMember(context, event)) {
    const { db, state } = context
    const at = relayTimeOf(metadata, transport.ts)
    if (!(await state.membershipPeriods.seatedForEvent(transport.c, metadata.S, at, db)))
      return logUnappliedEnvelope(context, transport, metadata)
  }
  await applyLiveLogged(context, transport, metadata, content)
}

const isFromFormerMember = ({ state }: ChatContext, { transport, metadata }: VerifiedEvent) =>
  state.membershipCache.get(transport.c)?.get(metadata.S)?.isActive === false &&
  !affectsMembership(metadata)
