import { ChatKeyAsk, type ChatKeyPeer, type EpochRoomDeps } from '@/keys/epochs/chat-key-ask'
import { answerOf, type EpochAnswer, keyOfEpoch, ofType } from '@/keys/epochs/chat-key-records'
import { readTransport } from '@/protocol/events/envelope'
import type { TransportEnvelope } from '@/protocol/types'
import type { SuspiciousEventRow } from '@/storage/schema'
import type { ChatContext } from '../context'
import type { OwnIdentity } from '../ports'
import { senderOf } from '../send/identity'

// Whoever lacks a chat's key asks other members for it, and gets it sealed to their own key.

const asking = new WeakMap<ChatContext, ChatKeyAsk>()

/** Null while nobody is there who could ask. */
export function chatKeyAsk(context: ChatContext): ChatKeyAsk | null {
  if (!context.currentAvatarId) return null
  const ask = asking.get(context) ?? createChatKeyAsk(context)
  asking.set(context, ask)
  return ask
}

/** Asks the members of a chat for missing keys; nobody waits for it. */
export function askForChatKey(context: ChatContext, chatId: string): void {
  chatKeyAsk(context)
    ?.ask(chatId)
    .catch((error: unknown) => {
      console.warn('[ChatService] Вопрос о ключе чата не задан:', error)
    })
}

function createChatKeyAsk(context: ChatContext): ChatKeyAsk {
  const { chatKeys } = context.keys
  const seatOf = async (chatId: string, did: string) =>
    (await context.permissions.getActiveIntroduction(chatId, did)) ?? null

  return new ChatKeyAsk({
    ...epochRoom(context),
    fingerprints: (chatId) => chatKeys.askFingerprints(chatId),
    currentEpoch: (chatId) => chatKeys.currentEpochForAnswer(chatId),
    importEpoch: (chatId, keyText) => chatKeys.importChatKey(chatId, keyText),
    peers: (chatId) => peersIn(context, chatId),
    async seal(peer, message) {
      const member = await memberOf(context, message.chatId)
      return context.ports.knocks.seal(member, peer, message)
    },
    async blindEnvelopes(chatId) {
      return (await blindRows(context, chatId)).map(({ id }) => id)
    },
    epochOfEnvelope: (chatId, id) => epochOfEnvelope(context, chatId, id),
    async myMailbox(chatId) {
      return context.ports.knocks.mailboxKey(await memberOf(context, chatId))
    },
    seatPeer: seatOf,
    async seatActive(chatId, did) {
      return (await seatOf(chatId, did)) !== null
    },
    async mySeatActive(chatId) {
      return (await seatOf(chatId, (await memberOf(context, chatId)).did)) !== null
    },
    wake: (chatId) => openWaiting(context, chatId),
  })
}

/** The own identity that takes part in a chat, whoever is on screen. */
async function memberOf(context: ChatContext, chatId: string): Promise<OwnIdentity> {
  const chat = await context.db.chats.get(chatId)
  const member = await senderOf(context, chat?.participantAvatarId)
  if (!member) throw new Error(`No own identity in chat ${chatId}`)
  return member
}

async function peersIn(context: ChatContext, chatId: string): Promise<ChatKeyPeer[]> {
  const { did: ownDid } = await memberOf(context, chatId)
  const seats = await context.db.getActiveIntroductions(chatId)
  return seats.flatMap(({ avatarDid: did, mailboxPublicKey, hotPublicKey }) =>
    did !== ownDid && mailboxPublicKey && hotPublicKey
      ? [{ did, mailboxPublicKey, hotPublicKey }]
      : [],
  )
}

async function openWaiting({ seatWaits, ports }: ChatContext, chatId: string): Promise<void> {
  seatWaits.noteLogWaiting(chatId)
  await seatWaits.wake(chatId)
  ports.sync.requestSync(chatId).catch((error: unknown) => {
    console.warn(
      `[ChatService] Повторный запрос истории после вручения ключа не удался для ${chatId.slice(-12)}:`,
      error,
    )
  })
}

// ── Envelopes that no key opens ──

/** What decides whether an offered key may be stored. */
export const epochRoom = (context: ChatContext): EpochRoomDeps => ({
  epochMaterials: (chatId, keyText) => context.keys.chatKeys.epochMaterials(chatId, keyText),
  async opensBlind(chatId, keyText) {
    const rows = await blindRows(context, chatId)
    const frames = rows.flatMap(({ transport }) => framesIn(transport))
    return context.keys.chatKeys.materialOpensAny(keyText, frames)
  },
})

/** The oldest first. */
const blindRows = ({ db }: ChatContext, chatId: string): Promise<SuspiciousEventRow[]> =>
  db.suspiciousEvents
    .where({ chatId })
    .filter(({ reason }) => reason === 'epoch-key')
    .sortBy('receivedAt')

function framesIn(text: string): { sealed: string; payload: string }[] {
  const transport = transportIn(text)
  return transport ? [{ sealed: transport.e, payload: transport.p ?? '' }] : []
}

function transportIn(text: string): TransportEnvelope | null {
  try {
    return readTransport(JSON.parse(text))
  } catch {
    return null
  }
}

/** Both keys under which an envelope of the own log was sealed. */
async function epochOfEnvelope(
  { db, keys }: ChatContext,
  chatId: string,
  id: string,
): Promise<EpochAnswer | null> {
  const row = await db.rawEvents.get(id)
  const transport = row?.chatId === chatId ? transportIn(row.envelope) : null
  const meta = transport && (await keys.envelopes.epochThatOpens(chatId, transport.e))
  if (!meta) return null

  // Without content, or with one that is wrapped for each reader, the metadata tells the epoch.
  const content =
    (transport.p && (await keys.envelopes.contentEpochThatOpens(chatId, transport.p))) ||
    keyOfEpoch(ofType(await keys.chatKeys.getChatKeyChain(chatId), 'content'), meta.version)
  return content ? answerOf(meta, content) : null
}
