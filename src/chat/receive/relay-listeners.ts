import { combineStops } from '@/base/combine-stops'
import { isStateType } from '@/protocol/codes'
import { logError } from '@/base/errors'
import type { ChatContext } from '../chat-context'
import { noteSent } from '../send/add-missed-readers'
import { announceMissedProfiles } from '../send/seat/announce-missed-profile'
import { catchUpPool, ensureServicesReady } from '../start/connecting'
import { type DecodedEnvelope, receiveLaneOf } from './lanes'
import { dropIfLogged } from './decode'
import { type RouteOutcome, staysInQuarantine } from './outcomes'
import type { HeldEnvelope } from './quarantine'
import { markChangeSent, markMessageSent } from './apply/mark-sent'
import { noteDropped } from './resync-dropped'
import { verifyAndRouteEnvelope } from './verify'

/**
 * Queues a decoded file or sync frame in its lane. Verifies and routes any other envelope directly.
 */
export async function routeDecodedEnvelope(
  context: ChatContext,
  decoded: DecodedEnvelope,
): Promise<void> {
  const { transport, metadata, content, arrival, needsDecryption } = decoded
  const lane = receiveLaneOf(metadata.T)
  if (lane === 'blob') return context.blobQueue.push(decoded)
  if (lane === 'sync') return context.syncQueue.push(decoded)
  const outcome = await verifyAndRouteEnvelope(
    context,
    transport,
    metadata,
    content,
    arrival,
    needsDecryption,
  )
  if (isStateType(metadata.T) && outcome !== 'unlogged') {
    // Records are not quarantined. A sync fetches this one once its seat or hot key has arrived.
    context.collections.recordDropped(transport.c)
    noteDropped(context, transport.c)
  }
  // Remove a retried envelope from the quarantine here: `SeatWait`, which normally does that, never
  // sees the outcome of one that was waiting for its key.
  const { quarantine } = context
  if (arrival === 'quarantine' && !staysInQuarantine(outcome) && quarantine.has(transport.id))
    await quarantine.reject(transport.id, `no-intake:${outcome}`)
}

/** Retries a quarantined envelope. Returns the outcome if it went straight to verification. */
export async function rerouteHeldEnvelope(
  context: ChatContext,
  { transport, metadata, content, reason }: HeldEnvelope,
): Promise<RouteOutcome | void> {
  if (reason === 'epoch-key') return context.receiveIntake.admit(transport, 'quarantine')
  // Another event may have been logged under this id in the meantime.
  if (await dropIfLogged(context, transport)) return
  return verifyAndRouteEnvelope(context, transport, metadata, content, 'quarantine')
}

/** Subscribes to incoming envelopes and relay acknowledgements. Returns an unsubscribe function. */
export function setupEventHandlers(context: ChatContext): () => void {
  const { wsAdapter } = context
  return combineStops(
    wsAdapter.onV3Envelope((transport) => void context.receiveIntake.admit(transport, 'live')),
    wsAdapter.onEnvelopeState((id, chatId, state) => {
      if (state === 'sent') noteSent(context, chatId, id)
      if (state !== 'acked') return context.state.localOps.setEnvelopeState(id, state)
      markMessageSent(context, chatId, id)
      markChangeSent(context, chatId, id)
    }),
  )
}

/**
 * Subscribes to connection changes, ready pools and peers coming online. Returns an unsubscribe
 * function.
 */
export function setupConnectionHandler(context: ChatContext): () => void {
  const { wsAdapter, state } = context
  return combineStops(
    wsAdapter.onConnectionChange((isConnected) => {
      if (isConnected) retryStickers(context)
    }),
    wsAdapter.getPoolRouter().onPoolReady((poolId, chatIds) => {
      handlePoolReady(context, poolId, chatIds).catch(
        logError('[ChatService] Services did not start for a ready pool:'),
      )
    }),
    state.presence.onCameOnline((did) => {
      context.fileService
        ?.holderMayHaveAppeared(did)
        .catch(logError('[ChatService] Stalled downloads were not woken:'))
    }),
  )
}

function retryStickers({ stickers }: Pick<ChatContext, 'stickers'>): void {
  stickers
    ?.retryPendingManifests()
    .catch(logError('[ChatService] Failed to retry sticker manifests:'))
}

/**
 * Catches up with a pool that became ready. If the services are not up yet, their start-up does it.
 */
async function handlePoolReady(
  context: ChatContext,
  poolId: string,
  chatIds: readonly string[],
): Promise<void> {
  const wereServicesUp = context.servicesUp
  if (!wereServicesUp) context.poolsReadyBeforeServices.set(poolId, chatIds)
  await ensureServicesReady(context)
  if (wereServicesUp) catchUpPool(context, poolId, chatIds)
  console.log(`[ChatService] Pool ready with ${chatIds.length} chats (sync owned by CLM)`)
  if (!chatIds.length) return
  context.ports.refreshOwnJoins?.(chatIds)
  announceMissedProfiles(context, chatIds).catch(
    logError('[ChatService] Changed profiles not announced:'),
  )
}

export interface ReceiveLanes {
  blob: number
  bytes: number
  decodeWaiting: number
  decoding: number
  peakDecoding: number
  /** The ten chats with the most queued envelopes. */
  lanes: { chat: string; queued: number }[]
}

export const receiveQueueDepth = ({ blobQueue, syncQueue, receiveIntake }: ChatContext): number =>
  blobQueue.pending + syncQueue.pending + receiveIntake.bytesPending + receiveIntake.decodeWaiting

export function receiveQueueLanes(context: ChatContext): ReceiveLanes {
  const { blobQueue, syncQueue, receiveIntake } = context
  const queued = blobQueue.pendingByChat()
  for (const [chat, count] of syncQueue.pendingByChat())
    queued.set(chat, (queued.get(chat) ?? 0) + count)
  const { bytesPending: bytes, decodeWaiting, decoding, peakDecoding } = receiveIntake
  return {
    blob: blobQueue.pending,
    bytes,
    decodeWaiting,
    decoding,
    peakDecoding,
    lanes: [...queued]
      .map(([chat, count]) => ({ chat, queued: count }))
      .sort((a, b) => b.queued - a.queued)
      .slice(0, 10),
  }
}
