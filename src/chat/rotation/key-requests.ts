import { logError } from '@/base/errors'
import { perOwner } from '@/base/per-owner'
import { ChatKeyAsk, type ChatKeyPeer, type EpochKeyLimitDeps } from '@/keys/epochs/chat-key-ask'
import {
  exportEpoch,
  type EpochAnswer,
  keyUsedInEpoch,
  UNANNOUNCED,
} from '@/keys/epochs/chat-key-records'
import { CHATKEY_GIVE_KIND } from '@/protocol/contact/knock-messages'
import { parseTransport } from '@/protocol/events/envelope'
import type { QuarantineRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'
import type { OwnIdentity } from '../ports'
import { acceptAnnouncedKeys } from './given-keys'
import { mayBeRefused, noteReceiver } from './keys-of-guests'
import { mayGiveEpoch } from './withheld-epochs'

// A member who lacks a chat key requests it from other members, who reply with the key encrypted
// for the requester.

const askOf = perOwner(createChatKeyAsk)

/** Returns the client's key request handler, or null if there is no current identity. */
export const chatKeyAsk = (context: ChatContext): ChatKeyAsk | null =>
  context.identities.current() ? askOf(context) : null

/** Requests missing keys from the chat's members in the background. */
export function askForChatKey(context: ChatContext, chatId: string, pauseMs?: number): void {
  requestKey(context, chatId, pauseMs).catch((error: unknown) => {
    console.warn('[ChatService] Вопрос о ключе чата не задан:', error)
  })
}

/** By chat, the timer of the next request. */
const postponedOf = perOwner<ChatContext, Map<string, ReturnType<typeof setTimeout>>>(
  () => new Map(),
)

/** Lets the next request follow soon, even if it was put off for long. */
export function endKeyRequestPause(context: ChatContext, chatId: string): void {
  const postponed = postponedOf(context)
  clearTimeout(postponed.get(chatId))
  postponed.delete(chatId)
}

/**
 * During the cooldown, the request is postponed. The one before may have been refused, for example
 * because our join had not reached anybody yet, and no further envelope may come to repeat it. While we
 * wait to be let in, it is repeated after ever longer pauses.
 */
async function requestKey(context: ChatContext, chatId: string, pauseMs = 0): Promise<void> {
  const requests = chatKeyAsk(context)
  const postponed = postponedOf(context)
  const outcome = (await requests?.ask(chatId))?.outcome
  const { keylessChats } = context.state
  // If we were refused because the chat was closed, a member answers this as soon as it is open.
  if (outcome === 'asked' && keylessChats.has(chatId))
    context.sync?.requestSync(chatId).catch(logError('[ChatService] No sync while waiting:'))
  const isRepeated = outcome === 'cooldown' || (outcome === 'asked' && keylessChats.has(chatId))
  if (!isRepeated || postponed.has(chatId)) return
  const nextPauseMs = Math.max(requests!.cooldownLeft(chatId), pauseMs * 2)
  const repeat = async () => {
    postponed.delete(chatId)
    if (keylessChats.has(chatId) || (await undecryptableRows(context, chatId)).length)
      askForChatKey(context, chatId, nextPauseMs)
  }
  const timer = setTimeout(() => {
    repeat().catch(logError('[ChatService] The chat key was not requested again:'))
  }, nextPauseMs)
  postponed.set(chatId, timer)
}

function createChatKeyAsk(context: ChatContext): ChatKeyAsk {
  const { chatKeys } = context.keys
  const seatOf = async (chatId: string, did: string) =>
    (await context.permissions.getActiveIntroduction(chatId, did)) ?? null

  return new ChatKeyAsk({
    ...epochRoomDeps(context, true),
    fingerprints: (chatId) => chatKeys.askFingerprints(chatId),
    currentEpoch: (chatId) => chatKeys.currentEpochForAnswer(chatId),
    mayGive: async (chatId, did, epoch) =>
      !(await mayBeRefused(context, chatId, did)) && mayGiveEpoch(context, chatId, did, epoch),
    importEpoch: (chatId, keyText) => chatKeys.importChatKey(chatId, keyText, 'meta', UNANNOUNCED),
    peers: (chatId) => listKeyPeers(context, chatId),
    async seal(peer, message) {
      const { chatId, kind } = message
      const member = await participantIdentity(context, chatId)
      if (kind === CHATKEY_GIVE_KIND) noteReceiver(context, chatId, peer.did)
      return context.ports.knocks?.seal(member, peer, message) ?? false
    },
    async blindEnvelopes(chatId) {
      return (await undecryptableRows(context, chatId)).map(({ id }) => id)
    },
    epochOfEnvelope: (chatId, id) => epochOfEnvelope(context, chatId, id),
    async myMailbox(chatId) {
      const member = await participantIdentity(context, chatId)
      return (await context.ports.mailbox?.mailboxKey(member)) ?? ''
    },
    seatPeer: seatOf,
    async seatActive(chatId, did) {
      return (await seatOf(chatId, did)) !== null
    },
    async mySeatActive(chatId) {
      const { did } = await participantIdentity(context, chatId)
      // The key also tells us whether the members have let us in again.
      return (
        (await seatOf(chatId, did)) !== null || context.membership.hasPendingJoinFrom(chatId, did)
      )
    },
    async wake(chatId) {
      await acceptAnnouncedKeys(context, chatId)
      await resumeWithKey(context, chatId)
    },
  })
}

/** Returns the local identity that is a member of the chat, which need not be the current one. */
async function participantIdentity(context: ChatContext, chatId: string): Promise<OwnIdentity> {
  const chat = await context.db.chats.get(chatId)
  const member = await context.identities.findSender(chat?.participantAvatarId)
  if (!member) throw new Error(`No own identity in chat ${chatId}`)
  return member
}

async function listKeyPeers(context: ChatContext, chatId: string): Promise<ChatKeyPeer[]> {
  const { did: ownDid } = await participantIdentity(context, chatId)
  const seats = await context.db.getActiveIntroductions(chatId)
  return seats.flatMap(({ avatarDid: did, mailboxPublicKey, hotPublicKey }) =>
    did !== ownDid && mailboxPublicKey && hotPublicKey
      ? [{ did, mailboxPublicKey, hotPublicKey }]
      : [],
  )
}

/** Retries what was waiting for a key that has come from a member, and syncs the rest. */
export async function resumeWithKey(
  { seatWaits, state, sync }: ChatContext,
  chatId: string,
): Promise<void> {
  state.keylessChats.delete(chatId)
  seatWaits.noteLogWaiting(chatId)
  await seatWaits.wake(chatId)
  sync?.requestSync(chatId).catch((error: unknown) => {
    console.warn(
      `[ChatService] Повторный запрос истории после вручения ключа не удался для ${chatId.slice(-12)}:`,
      error,
    )
  })
}

// ── Undecryptable envelopes ──

/**
 * Builds the dependencies of the check that decides whether an offered key may be stored. A key that a
 * rotation brings must not count those that members gave us: one of them could fill the epoch before.
 */
export const epochRoomDeps = (context: ChatContext, countsGiven: boolean): EpochKeyLimitDeps => ({
  epochMaterials: (chatId, keyText) =>
    context.keys.chatKeys.epochMaterials(chatId, keyText, countsGiven),
  async opensBlind(chatId, keyText) {
    const rows = await undecryptableRows(context, chatId)
    const frames = rows.flatMap(({ transport }) => parseFrames(transport))
    return context.keys.chatKeys.materialOpensAny(keyText, frames)
  },
})

/** Returns the chat's quarantined envelopes that are waiting for a key, oldest first. */
export const undecryptableRows = ({ db }: ChatContext, chatId: string): Promise<QuarantineRow[]> =>
  db.suspiciousEvents
    .where({ chatId })
    .filter(({ reason }) => reason === 'epoch-key')
    .sortBy('receivedAt')

function parseFrames(text: string): { sealed: string; payload: string }[] {
  const transport = parseTransport(text)
  return transport ? [{ sealed: transport.e, payload: transport.p ?? '' }] : []
}

/** Returns the meta and content keys that a logged envelope was encrypted with. */
async function epochOfEnvelope(
  { db, keys }: ChatContext,
  chatId: string,
  id: string,
): Promise<EpochAnswer | null> {
  const row = await db.rawEvents.get(id)
  const transport = row?.chatId === chatId ? parseTransport(row.envelope) : null
  const meta = transport && (await keys.envelopes.epochThatOpens(chatId, transport.e))
  if (!meta) return null

  // If there is no content, or it is wrapped per reader, use the content key of the meta key's
  // epoch.
  const content =
    (transport.p && (await keys.envelopes.contentEpochThatOpens(chatId, transport.p))) ||
    keyUsedInEpoch(await keys.chatKeys.getChatKeyChain(chatId), 'content', meta.version)
  return content ? exportEpoch(meta, content) : null
}
