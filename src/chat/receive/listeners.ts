/*
 * Connects the relay adapter and the presence state to the receive code, and measures its backlog.
 * Raw transports go to `ingestTransport`. Once an envelope is decoded, `routeDecoded` either
 * pushes it to the blob or sync queue or verifies and routes it at once. Both setup functions
 * return a closure that ends their subscriptions. The depth and lane functions only read the
 * counters of the queues and the intake.
 */
import type { ChatContext } from '../context'
import { type DecodedEnvelope, receiveLaneOf } from './lanes'
import { keepsWaiting } from './outcomes'
import { noteSent } from './sent'
import { verifyAndRouteEnvelope } from './verify'

/** Hands an opened envelope to its lane. */
export async function routeDecoded(context: ChatContext, decoded: DecodedEnvelope): Promise<void> {
  const { transport, metadata, content, arrival, needsDecryption } = decoded
  const lane = receiveLaneOf(metadata.T)
  // Queued envelopes leave here, so the quarantine step below concerns only those verified
  // directly.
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
  // Nobody else hears what became of an envelope that waited for its key.
  const { quarantine } = context
  // Routing may already have released the envelope, since logging it does so. Hence the quarantine
  // is asked again before rejecting.
  if (arrival === 'quarantine' && !keepsWaiting(outcome) && quarantine.has(transport.id))
    await quarantine.reject(transport.id, `no-intake:${outcome}`)
}

/** Takes in what the relays deliver and acknowledge. The answer stops that. */
export function setupEventHandlers(context: ChatContext): () => void {
  const { wsAdapter } = context
  const stops = [
    wsAdapter.onV3Envelope((transport) => void context.ingestTransport(transport, 'live')),
    wsAdapter.onEnvelopeState((id, chatId, state) => {
      // An acknowledgement goes through `noteSent`, while other states are merely recorded for the
      // envelope.
      if (state === 'acked') noteSent(context, chatId, id)
      else context.state.localOps.setEnvelopeState(id, state)
    }),
  ]
  return () => stops.forEach((stop) => stop())
}

/** Follows connections, pools and peers. The answer stops that. */
export function setupConnectionHandler(context: ChatContext): () => void {
  const { wsAdapter, state } = context
  const stops = [
    wsAdapter.onConnectionChange((isConnected) => {
      if (isConnected) retryStickers(context)
    }),
    wsAdapter.getPoolRouter().onPoolReady((poolId, chatIds) => {
      // Nobody awaits this callback, so a failed service start has to be caught here.
      takePool(context, poolId, chatIds).catch((error: unknown) => {
        console.error('[ChatService] Services did not start for a ready pool:', error)
      })
    }),
    state.presence.onCameOnline((did) => context.ports.files?.holderMayHaveAppeared(did)),
  ]
  return () => stops.forEach((stop) => stop())
}

function retryStickers({ ports }: ChatContext): void {
  // Without a sticker port the optional chain ends before `.catch`, and nothing happens.
  ports.stickers?.retryPendingManifests().catch((error: unknown) => {
    console.error('[ChatService] Failed to retry sticker manifests:', error)
  })
}

/** A pool that is ready before the services is caught up with when they are there. */
async function takePool(
  context: ChatContext,
  poolId: string,
  chatIds: readonly string[],
): Promise<void> {
  // Read before the await, because the services may come up during it. Both branches must use this
  // one answer, or a pool could be noted for later and also caught up here.
  const wereServicesUp = context.servicesUp
  if (!wereServicesUp) context.poolsReadyBeforeServices.set(poolId, chatIds)
  await context.ensureServicesReady()
  if (wereServicesUp) context.catchUpPool(poolId, chatIds)
  console.log(`[ChatService] Pool ready with ${chatIds.length} chats (sync owned by CLM)`)
  if (chatIds.length) context.ports.screens.ownJoinsMayBeStale(chatIds)
}

export interface ReceiveLanes {
  blob: number
  bytes: number
  decodeWaiting: number
  decoding: number
  peakDecoding: number
  /** The busiest chats, at most ten. */
  lanes: { chat: string; queued: number }[]
}

/**
 * Envelopes being decoded right now are not counted, only those still waiting.
 */
export const receiveQueueDepth = ({ blobQueue, syncQueue, receiveIntake }: ChatContext): number =>
  blobQueue.pending + syncQueue.pending + receiveIntake.bytesPending + receiveIntake.decodeWaiting

export function receiveQueueLanes(context: ChatContext): ReceiveLanes {
  const { blobQueue, syncQueue, receiveIntake } = context
  const queued = blobQueue.pendingByChat()
  // Adds the sync counts to the blob counts: a chat with 3 blob and 2 sync envelopes is listed
  // with 5. Envelopes still in the intake appear in no chat's count.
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
