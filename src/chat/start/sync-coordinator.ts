/*
 * Sets up the sync of chat history and connects it to the chats. The coordinator gets functions
 * that look up identities, members and stored events, and it answers through sendEnvelope, which
 * seals a frame and hands it to the relay. What it receives goes to the history handler, or to the
 * collections for their records. The rest of the chat code reaches it through a small set of hooks
 * on the context, which are in place before the opening of chats is told that sync is ready.
 */
import { logError } from '@/base/errors'
import { syncFrameKind } from '@/protocol/events/envelope'
import { opaqueId } from '@/protocol/encoding'
import { microsToDate, nowMicroseconds } from '@/protocol/time'
import type { EncryptionMode, TransportEnvelope } from '@/protocol/types'
import { logSendFailure } from '@/keys/identity/hot-key-pending'
import { getDeviceId } from '@/relay/device-id'
import type { SyncCoordinator } from '@/sync/coordinator'
import type { SyncFrame } from '@/sync/wire/frames'
import { setMissingHistory } from '@/sync/missing-history'
import { initSyncCoordinator } from '@/sync/init-coordinator'
import type { ChatContext } from '../chat-context'
import { isPersonBlocked } from '../devices/is-person-blocked'
import { receiveQueueDepth } from '../receive/relay-listeners'
import { receiveSyncedRecord } from '../receive/apply/receive-synced-record'
import { handleSyncedEvents } from '../receive/history/history'
import { getChatEncryptionMode, holdsChatKeys } from '../send/encryption-mode'
import { sealEvent, sealUnsigned } from '../send/sealing'
import { lastJoinOf } from '../send/seat/repeat-refused-join'
import { ChatHorizons } from './horizons'
import type { SyncHooks } from './sync-hooks'

/** Creates the sync coordinator, unless there is one. */
export async function initializeSyncCoordinator(context: ChatContext): Promise<void> {
  if (context.syncCoordinator) return
  const { db, wsAdapter, opening } = context
  const horizons = new ChatHorizons()
  await horizons.refreshChatHorizons(db)
  // A concurrent call may have created the coordinator during the await.
  if (context.syncCoordinator) return
  // Watching starts only after the second check, so a call that lost the race leaves no watcher
  // behind.
  horizons.watchChatHorizons(db)
  const horizonMs = (chatId: string) => horizons.historyHorizonOf(chatId)
  // The database and the coordinator share this one function, so both work with the same horizon
  // for a chat.
  db.horizonMsOfChat = horizonMs

  const router = wsAdapter.getPoolRouter()
  const identityOf = async (chatId: string) =>
    context.identities.participantOf(await db.chats.get(chatId))
  const coordinator = initSyncCoordinator({
    db,
    // Asked anew at each call, so the coordinator follows when the user switches identity.
    currentDid: () => context.identities.current()?.did ?? '',
    instanceId: getDeviceId(),
    didOf: async (chatId) => (await identityOf(chatId))?.did ?? '',
    // Counts all identities stored on this device, not just the one that takes part in the chat.
    isOwnDid: async (did) => (await db.avatars.where({ did }).count()) > 0,
    memberDids: async (chatId) =>
      (await context.state.membershipCache.ensureLoaded(chatId, db)).getActiveDids(),
    sendEnvelope: (frame, chatId) => sendEnvelope(context, frame, chatId),
    onSyncEventsReceived: (chatId, rows) => handleSyncedEvents(context, chatId, rows),
    eventsOf: async (chatId, did, types) =>
      (await context.membership.eventsOf(chatId, did, types)).map(({ row }) => row),
    isPersonBlocked: async (did, chatId) => isPersonBlocked(context, await identityOf(chatId), did),
    async waitsToJoinSince(chatId, did) {
      // The join time is kept in microseconds, while the coordinator takes a Date. Undefined is
      // passed on, as it means that there is no such join.
      const joinedAt = await lastJoinOf(context, chatId, did, undefined)
      return joinedAt === undefined ? undefined : microsToDate(joinedAt)
    },
    horizonMs,
    onMissingHistory: setMissingHistory,
    receiveLoad: () => receiveQueueDepth(context),
    relayBacklog: router.relayBacklog,
    wakeWhenQuiet: router.wakeWhenQuiet,
  })
  context.syncCoordinator = coordinator
  context.sync = createSyncHooks(context, coordinator)
  attachStateSync(context, coordinator)
  console.log('[ChatService] SyncCoordinator initialized')
  // Comes last, so that an opening which goes on at this signal finds the coordinator, the hooks
  // and the collections ready.
  opening.onSyncCoordinatorReady()
}

const createSyncHooks = ({ opening }: ChatContext, coordinator: SyncCoordinator): SyncHooks => ({
  // Gives a snapshot of the moment of the call. A caller that waits in between has to ask again.
  sessionOf: (chatId) => ({
    tag: coordinator.sessionTag(chatId),
    hasOpenRequest: coordinator.hasOpenRequest(chatId),
    busyReceiving: coordinator.busyReceiving(),
  }),
  initiateSync: (chatId) => coordinator.initiateSync(chatId),
  // Unlike initiateSync, this leaves it to the opening when and how the sync is started.
  requestSync: (chatId) => opening.requestSync(chatId),
  // Returns at once. The caller's membership change stands even if telling the others fails, which
  // is only logged.
  notifyMembershipChanged(chatId) {
    coordinator
      .notifyMembershipChanged(chatId)
      .catch(logError(`[ChatService] New members of ${chatId} were told nothing:`))
  },
  handleSyncEnvelope: (...frame) => coordinator.handleSyncEnvelope(...frame),
  noteOthersResponse: coordinator.noteOthersResponse,
  noteUnreadable: coordinator.noteUnreadable,
  cleanupChat: (chatId) => coordinator.cleanupChat(chatId),
})

/** Connects collections to the coordinator, so that their records sync along with the history. */
export function attachStateSync(context: ChatContext, coordinator: SyncCoordinator): void {
  const { collections } = context
  // Lets the collections hand each received envelope back to the chat code, which knows the
  // context needed to take it in.
  const open = (envelope: TransportEnvelope) => receiveSyncedRecord(context, envelope)
  coordinator.setStateSync({
    announce: (chatId) => collections.announce(chatId),
    partitions: collections.partitionIds,
    envelopes: collections.envelopesByIds,
    wanted: (chatId, ids) => collections.intake.wanted(chatId, ids),
    receive: (chatId, envelopes) => collections.intake.receiveBatch(chatId, envelopes, open),
  })
}

// ── Frames ──

/**
 * Signs, encrypts and sends a sync frame without waiting for an acknowledgement. Failures are only
 * logged.
 */
export async function sendEnvelope(
  context: ChatContext,
  frame: SyncFrame,
  chatId: string,
): Promise<void> {
  const { wsAdapter } = context
  // The frame is dropped, not queued for later.
  if (!wsAdapter.isConnected())
    return console.warn('[ChatService] Cannot send sync envelope - not connected')
  try {
    // The signer is the identity named in the frame, which need not be the current one.
    const [sender, mode] = await Promise.all([
      context.identities.findSigner(frame.S),
      frameMode(context, chatId),
    ])
    // Either the identity cannot sign here or the chat's keys are lacking. Both can change later,
    // so this is logged as a normal state and not as a failure.
    if (!sender || !mode)
      return console.log(`[ChatService] No key yet for a sync envelope in ${chatId}`)
    const binding = { chatId, id: opaqueId(), ts: nowMicroseconds() }
    const cl = syncFrameKind(frame.T)
    // A chat with a pending hot key gets its frames unsigned, but only if they are encrypted. In a
    // chat without encryption the frame takes the signed path in any case.
    const mustNotSign = mode !== 'none' && context.keys.hotKeyPending.has(chatId)
    const transport = mustNotSign
      ? await sealUnsigned(context, frame, binding, cl)
      : await sealEvent(context, sender, frame, binding, { mode, cl })
    // Repeats this field of the frame on the transport envelope, outside the sealed content, and
    // leaves it off when the frame has none.
    const { rt } = frame as { rt?: string }
    wsAdapter.sendTransportEnvelopeNoAck({ ...transport, ...(rt && { rt }) })
  } catch (error) {
    logSendFailure('[ChatService] Failed to send V3 sync envelope:', error)
  }
}

/**
 * Returns the encryption mode for a chat's sync frames, or undefined if the chat is encrypted and
 * we lack its keys: its frames must never be sent in the clear.
 */
async function frameMode(
  context: ChatContext,
  chatId: string,
): Promise<EncryptionMode | undefined> {
  const mode = await getChatEncryptionMode(context, chatId)
  if (mode === 'none') return mode
  // Holding the keys settles it, even if the mode is not known yet.
  if (await holdsChatKeys(context, chatId)) return 'basic'
  // Without keys the known mode decides, and failing that the hint on the chat row. With the hint
  // 'basic' the answer is undefined and the frame is not sent; with 'none' it goes out
  // unencrypted.
  const hint = mode ?? (await context.db.chats.get(chatId))?.classHint?.encryption
  return hint && hint !== 'none' ? undefined : 'none'
}
