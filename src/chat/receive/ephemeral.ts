/*
 * Routes short-lived chat events by their type code through one lookup table. Sync, file and call
 * events are handed to services that may be absent, in which case the event is dropped. Activity
 * signals go to the activity service under a resolved display name. Presence queries are answered
 * here, but only after the asker's membership and the right to reveal presence in this chat have
 * been checked.
 */
import { logError } from '@/base/errors'
import { isNonEmptyString, omitNullish } from '@/base/values'
import { buildPresenceAnswerEnvelope } from '@/protocol/events/builders'
import { isChatDirect } from '@/protocol/codes'
import { relayTimeOf } from '@/protocol/events/envelope'
import type { ProtocolEvent } from '@/protocol/types'
import { personIsLooking } from '@/platform/window/window-visibility'
import { clientPlatform } from '@/platform/client-platform'
import { APP_VERSION } from '@/storage/journal/version'
import { orderKeyNow } from '@/storage/messages/relay-clock'
import type { ChatContext } from '../chat-context'
import { sendEphemeralEnvelope } from '../send/sealing'
import { presenceMode } from '../signals/presence-mode'

interface EnvelopeFacts {
  /** The time (ms) by the sender's clock. Only calls need it. */
  sentAt?: number
  /** The chat key that opened the envelope. Only history requests need it. */
  keyId?: string | undefined
}

/**
 * The result is unknown so that synchronous and asynchronous handlers both fit. The dispatcher
 * awaits it, so a returned promise that rejects also rejects the dispatch.
 */
type Handler = (
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
  facts?: EnvelopeFacts,
) => unknown

/** Dispatches an ephemeral event (sync, file transfer, typing, call, presence) to its service. */
export async function handleEphemeralEvent(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
  facts?: EnvelopeFacts,
): Promise<void> {
  const handle = HANDLERS.get(event.T)
  if (handle) await handle(context, event, chatId, facts)
  else console.warn('[ChatService] Unknown ephemeral event type:', event.T)
}

const toSync: Handler = async ({ sync }, event, chatId, { keyId } = {}) => {
  if (sync) await sync.handleSyncEnvelope(chatId, event, keyId)
  else console.warn('[ChatService] Received sync event but SyncCoordinator not initialized')
}

const toFiles: Handler = ({ fileService }, event, chatId) =>
  fileService?.handleBlobFrame(event, chatId)

const toFilesAndSync: Handler = (context, event, chatId, facts) => {
  // Not awaited: a failure to wake downloads is only logged, and the sync below goes ahead
  // regardless.
  context.fileService
    ?.handlePeerSync(event, chatId)
    .catch(logError('[ChatService] Stalled downloads were not woken:'))
  return toSync(context, event, chatId, facts)
}

const toCalls: Handler = ({ ports }, event, chatId, { sentAt = Date.now() } = {}) => {
  // Order keys count microseconds, so sentAt is multiplied by 1000 and the difference divided by
  // 1000. With keys of 5,000,000 and 4,800,000 the delay is 200 ms.
  const delayMs = (orderKeyNow(chatId) - relayTimeOf(event, sentAt * 1000)) / 1000
  ports.calls?.handleEvent(chatId, event, { arrival: 'live', sentAt, delayMs })
}

/**
 * The arrow handlers are constants and must be declared above this map. The two function
 * declarations are hoisted and may follow it.
 */
const HANDLERS: ReadonlyMap<string, Handler> = new Map([
  ['CSA', toFilesAndSync],
  ['CRQ', toFilesAndSync],
  ['CRS', toSync],
  ['BRQ', toFiles],
  ['BRS', toFiles],
  ['BRN', toFiles],
  ['BRA', toFiles],
  ['BRC', toFiles],
  ['BSC', toFiles],
  ['TY', showActivity],
  ['CJ', toCalls],
  ['CQ', toCalls],
  ['CL', toCalls],
  ['CD', toCalls],
  ['CS', toCalls],
  ['PR', answerPresenceQuery],
])

function showActivity(
  { state, ports, identities }: ChatContext,
  { S: sender, act, on }: ProtocolEvent,
  chatId: string,
): void {
  if (!isNonEmptyString(act)) return
  // An empty name falls through like a missing one; the last resort is the final eight characters
  // of the sender's id.
  const name =
    ports.nickname?.(identities.current()?.id ?? '', sender) ||
    state.membershipCache.resolveName(chatId, sender) ||
    sender.slice(-8)
  // Only an explicit false ends the activity; a missing flag counts as on.
  state.activityService.handleIncoming(chatId, sender, name, act, on !== false)
}

// ── Presence ──

/**
 * Answers a presence query from the other member of a direct chat or from one of our own devices.
 */
async function answerPresenceQuery(
  context: ChatContext,
  { S: asker, pq, pa }: ProtocolEvent,
  chatId: string,
): Promise<void> {
  if (!isNonEmptyString(pq) || pa) return
  const { db, state } = context
  const [me, device, roster] = await Promise.all([
    db.chats.get(chatId).then((chat) => context.identities.participantOf(chat)),
    db.localUsers.toCollection().first(),
    state.membershipCache.ensureLoaded(chatId, db),
  ])
  // Without an own identity, a device row or an active asker, the query gets no reply at all.
  if (!me || !device || !roster.isActive(asker)) return
  if (!(await mayRevealPresence(context, chatId, me))) return
  const platform = clientPlatform()
  const client = omitNullish({ kind: 'web', version: APP_VERSION, platform })
  const answer = buildPresenceAnswerEnvelope(me.did, pq, device.deviceId, personIsLooking(), client)
  await sendEphemeralEnvelope(context, answer, chatId)
}

async function mayRevealPresence(
  { membership, ports }: ChatContext,
  chatId: string,
  me: { id: string; did: string },
): Promise<boolean> {
  const facts = await membership.getGenesisFacts(chatId)
  // If the chat's class is not known, the chat does not count as direct, and only the storage chat
  // check below can still allow an answer. That check ignores the presence mode.
  const isDirect = facts?.classKnown && isChatDirect(facts.chatForm)
  if (isDirect && presenceMode(ports) === 'full') return true
  const { account } = ports
  if (!account?.syncEnabled()) return false
  return (await account.storageChat(me)) === chatId
}
