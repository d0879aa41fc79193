import { errorMessageOf } from '@/base/errors'
import type { ChatContext } from '@/chat/chat-context'
import { untilMembership } from '@/chat/membership/membership-changed'
import type { OwnIdentity } from '@/chat/ports'
import { getSigningKeys } from '@/chat/send/signing-keys'
import { collectBootstrap } from '@/invites/bootstrap'
import { poolFields } from '@/invites/issue-invite'
import { cardFromMember, type PeerCard, verifyParticipantCard } from '@/protocol/contact/cards'
import {
  buildDirectRequest,
  type DirectRequest,
  isDirectRefusedKnock,
} from '@/protocol/contact/knock-messages'
import type { KnockMessage } from '@/protocol/contact/knocks'
import { computeMailboxChatId } from '@/protocol/crypto/vault-keys'
import { getDefaultPoolConfig } from '@/relay/runtime-config'
import type { ChatDatabase } from '@/storage/database'
import type { SeatRow } from '@/storage/schema'
import { goneSince } from '@/storage/user/identities'
import {
  answerFromDb,
  KnockBeaconTimeout,
  KnockNotPossible,
  KnockRefused,
  knockUntilAnswered,
  relayRefusals,
} from './beacon'
import {
  buildKnock,
  KNOCK_CONTENT_MAX_BYTES,
  knockContentBytes,
  type KnockContext,
} from './send-knock'

export const KNOCK_VERDICT_WAIT_MS = 4000

/** Returns the contact card from a member's active seat, if the seat has all that a knock needs. */
export async function cardOfMember(
  db: ChatDatabase,
  chatId: string,
  did: string,
): Promise<PeerCard | null> {
  return cardOfSeat(await db.getIntroductionByAvatarId(chatId, did, did))
}

export async function cardOfSeat(seat: SeatRow | undefined): Promise<PeerCard | null> {
  const card = seat ? cardFromMember(seat) : null
  return card && (await verifyParticipantCard(card)).ok ? card : null
}

/** Whether the peer has joined the chat. A seat that somebody announced for them does not count. */
export async function peerJoined(db: ChatDatabase, chatId: string, did: string): Promise<boolean> {
  const seat = await db.getIntroductionByAvatarId(chatId, did, did)
  return Boolean(seat?.didProofSignature) && !seat?.awaitedSince
}

/**
 * Returns whose join a request waits for: the peer's, or ours if we have left the chat and the peer is in it.
 * Returns undefined if nobody is missing, or if we are only just joining.
 */
export async function awaitedJoin(
  db: ChatDatabase,
  chatId: string,
  ownDid: string,
  peerDid: string,
): Promise<string | undefined> {
  if (!(await peerJoined(db, chatId, peerDid))) return peerDid
  const own = await db.getIntroductionByDid(chatId, ownDid)
  return own && goneSince(own) ? ownDid : undefined
}

/** Waits for somebody to join the chat, and returns whether they have. */
export async function waitForJoin(
  db: ChatDatabase,
  chatId: string,
  did: string,
  timeoutMs: number,
): Promise<boolean> {
  const hasJoined = async () => (await peerJoined(db, chatId, did)) || null
  return (await untilMembership(hasJoined, timeoutMs, chatId)) ?? false
}

export interface SealKnockInput {
  avatarId: string
  avatarDid: string
  mailboxPublicKey: string
  hotPublicKey: string
  content: KnockMessage
}

/**
 * Sends one knock without waiting for the relay's verdict. Returns false if the identity's keys are
 * missing, and rejects if the relay's price cannot be learnt or paid.
 */
export async function sealKnockToPeer(
  context: KnockContext,
  { avatarId, avatarDid, mailboxPublicKey, hotPublicKey, content }: SealKnockInput,
): Promise<boolean> {
  try {
    const frame = await buildKnock(context, {
      sender: { id: avatarId, did: avatarDid },
      mailboxChatId: computeMailboxChatId(mailboxPublicKey),
      hotPublicKey,
      content,
    })
    context.wsAdapter.getPoolRouter().sendTransportEnvelope(frame)
    return true
  } catch (error) {
    if (!(error instanceof KnockNotPossible)) throw error
    console.warn(`[knocks] ${content.kind} not sealed:`, error.message)
    return false
  }
}

export interface DirectKnockParams {
  avatarId: string
  avatarDid: string
  avatarName: string
  card: PeerCard
  chatId: string
  chatName: string
  /** The chat's current keys, as exported for the knock. */
  metaKey: string
  contentKey: string
  encryptionMode: 'basic' | 'enhanced'
  note?: string | undefined
  /** Called after every attempt that the relay did not refuse. */
  onKnockAccepted?: ((verdict: 'accepted' | 'unknown') => void) | undefined
  capMs?: number | undefined
}

export type DirectKnockResult = { chatId: string; mailboxChatId: string } & (
  | { verdict: 'accepted' | 'unknown' }
  | { verdict: 'refused'; refusalCode: string }
)

/** Offers a direct chat to a peer with one knock, and waits briefly for the relay's verdict. */
export async function knockForDirect(
  context: ChatContext,
  params: DirectKnockParams,
  signal?: AbortSignal,
): Promise<DirectKnockResult> {
  const { avatarId, avatarDid, card, chatId } = params
  const mailboxChatId = computeMailboxChatId(card.mailboxPublicKey)
  const frame = await buildKnock(context, {
    sender: { id: avatarId, did: avatarDid },
    mailboxChatId,
    hotPublicKey: card.hotPublicKey,
    content: await directRequest(context, params),
    signal,
  })
  const router = context.wsAdapter.getPoolRouter()
  const verdict = await router.sendKnockAwaitingVerdict(frame, KNOCK_VERDICT_WAIT_MS)
  return verdict.outcome === 'refused'
    ? { chatId, mailboxChatId, verdict: 'refused', refusalCode: verdict.code }
    : { chatId, mailboxChatId, verdict: verdict.outcome }
}

/**
 * Repeats a direct request until the peer has joined the chat, or until we are back if the peer is in it.
 * Returns false if that does not happen within ten minutes.
 */
export async function knockUntilJoined(
  context: ChatContext,
  params: DirectKnockParams,
): Promise<boolean> {
  const { card, chatId, capMs, onKnockAccepted } = params
  const awaited = (await awaitedJoin(context.db, chatId, params.avatarDid, card.did)) ?? card.did
  const mailboxChatId = computeMailboxChatId(card.mailboxPublicKey)
  const router = context.wsAdapter.getPoolRouter()
  try {
    return await knockUntilAnswered<true>({
      async knock(signal) {
        const result = await knockForDirect(context, params, signal)
        if (result.verdict === 'refused') throw new KnockRefused(result.refusalCode)
        if (!signal.aborted) onKnockAccepted?.(result.verdict)
      },
      answers: answerFromDb(async () => (await peerJoined(context.db, chatId, awaited)) || null),
      whenReady: (signal) => router.whenChatRoutable(mailboxChatId, signal),
      refused(deliver) {
        const stopRelay = relayRefusals(router, mailboxChatId)(deliver)
        const stopPeer = onPeerRefused(context.db, card.did, deliver)
        const stopOwn = onOwnExit(context.db, params, deliver)
        return () => {
          stopRelay()
          stopPeer()
          stopOwn()
        }
      },
      capMs,
    })
  } catch (error) {
    if (error instanceof KnockBeaconTimeout) return false
    throw error
  }
}

/** Calls the listener when the peer answers that they don't want to be written to. */
function onPeerRefused(
  db: ChatDatabase,
  did: string,
  listener: (refusal: KnockRefused) => void,
): () => void {
  const since = new Date()
  const readRefusal = async () => {
    const knocks = await db.knocks.where({ senderDid: did }).toArray()
    const newer = knocks.filter(({ receivedAt }) => receivedAt >= since)
    return newer.map(({ content }) => content).find(isDirectRefusedKnock)
  }
  return answerFromDb(readRefusal)(({ reason }) => listener(new KnockRefused(reason)))
}

/** Calls the listener when we leave the chat, or delete it: somebody who asks to come back has left it before. */
function onOwnExit(
  db: ChatDatabase,
  { chatId, avatarDid }: DirectKnockParams,
  listener: (reason: KnockNotPossible) => void,
): () => void {
  let wasIn = false
  const hasLeft = async () => {
    const isIn = (await db.getIntroductionByDid(chatId, avatarDid))?.isActive === true
    wasIn ||= isIn
    return (wasIn && !isIn) || !(await db.chats.get(chatId)) || null
  }
  return answerFromDb(hasLeft)(() => listener(new KnockNotPossible('we have left the chat')))
}

async function directRequest(
  context: ChatContext,
  params: DirectKnockParams,
): Promise<DirectRequest> {
  const { avatarId, avatarDid, avatarName, note, card } = params
  const { chatId, chatName, metaKey, contentKey, encryptionMode } = params
  const identity: OwnIdentity = { id: avatarId, did: avatarDid, name: avatarName }
  const hotKeys = await getSigningKeys(context, identity, chatId)
  const inviteToken = await hotKeys.signInviteToken(avatarId, chatId, avatarDid)
  const replyTo = await ownMailbox(context, identity)
  const bootstrap = await collectBootstrap(context, chatId)
  const { poolHints, poolKey } = await poolFields(context, chatId)
  // The recipient's app has the deployment's default pool, and the size of a request is limited.
  const pool = poolKey !== getDefaultPoolConfig()?.key && { pool: { poolKey, poolHints } }
  const invite = { chatId, chatName, metaKey, contentKey, inviteToken, encryptionMode, ...pool }

  const build = (more: { bootstrap?: unknown }) =>
    buildDirectRequest({
      invite: { ...invite, ...more },
      name: avatarName,
      note,
      replyTo,
      pass: card.pass,
    })
  const whole = build(bootstrap ? { bootstrap } : {})
  if (knockContentBytes(whole) <= KNOCK_CONTENT_MAX_BYTES) return whole
  // The creator's picture makes the bootstrap large. The peer can get these events by sync, too.
  const bare = build({})
  if (knockContentBytes(bare) <= KNOCK_CONTENT_MAX_BYTES) return bare
  throw new KnockNotPossible('the request is too large for a mailbox')
}

/** Without a mailbox the request still goes out, but no refusal can reach us. */
async function ownMailbox(
  { ports }: KnockContext,
  identity: OwnIdentity,
): Promise<string | undefined> {
  try {
    return await ports.mailbox?.mailboxKey(identity)
  } catch (error) {
    console.warn('[knocks] There will be no answer to our knock:', errorMessageOf(error))
    return undefined
  }
}
