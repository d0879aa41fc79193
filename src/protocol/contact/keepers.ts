import { deriveAvatarDid, proveDidOwnership, verifyDidOwnership } from '../crypto/did'
import { signText, verifyText } from '../crypto/ecdsa'
import { computeMailboxChatId } from '../crypto/vault-keys'
import { canonicalJson, hasNonEmptyStrings, isRecord, safeJsonParse } from '../encoding'
import { type DirectRequest, isDirectRequestKnock } from './knock-messages'

// Keepers are bots that keep the history of a user's chats. A lobby is the service that assigns one
// to each user who asks.

// ── The lobby's card ──

/** The public card of a lobby, from the deployment's configuration. */
export interface LobbyDescriptor {
  /** Chat id of the lobby's mailbox. */
  chatId: string
  did: string
  coldPublicKey: string
  hotPublicKey: string
  /** The cold key's signature over `did` and `hotPublicKey`. */
  proof: string
  mailboxPublicKey?: string
}

export interface LobbyKeys {
  chatId: string
  coldPublicKey: string
  hotPublicKey: string
  coldPrivateKey: string
}

export async function buildLobbyDescriptor({
  chatId,
  coldPublicKey,
  hotPublicKey,
  coldPrivateKey,
}: LobbyKeys): Promise<LobbyDescriptor> {
  const did = await deriveAvatarDid(coldPublicKey)
  const { signature } = await proveDidOwnership(did, hotPublicKey, coldPrivateKey, coldPublicKey)
  return { chatId, did, coldPublicKey, hotPublicKey, proof: signature }
}

export type LobbyCheck =
  | { ok: true }
  | { ok: false; reason: 'malformed' | 'did_mismatch' | 'bad_proof' | 'mailbox_mismatch' }

const LOBBY_FIELDS = ['chatId', 'did', 'coldPublicKey', 'hotPublicKey', 'proof'] as const

export async function verifyLobbyDescriptor(card: unknown): Promise<LobbyCheck> {
  const refuse = (reason: Extract<LobbyCheck, { ok: false }>['reason']): LobbyCheck => ({
    ok: false,
    reason,
  })
  if (!isLobbyDescriptor(card)) return refuse('malformed')
  const { chatId, did, coldPublicKey, hotPublicKey, proof: signature, mailboxPublicKey } = card
  if ((await deriveAvatarDid(coldPublicKey)) !== did) return refuse('did_mismatch')
  if (!(await verifyDidOwnership(did, hotPublicKey, { coldPublicKey, signature })))
    return refuse('bad_proof')
  const isOtherMailbox = mailboxPublicKey && computeMailboxChatId(mailboxPublicKey) !== chatId
  return isOtherMailbox ? refuse('mailbox_mismatch') : { ok: true }
}

/** Checks only a lobby card's shape. Use `verifyLobbyDescriptor` to check its proof. */
const isLobbyDescriptor = (card: unknown): card is LobbyDescriptor =>
  hasNonEmptyStrings(card, LOBBY_FIELDS) &&
  card.chatId.includes(':') &&
  (!('mailboxPublicKey' in card) ||
    card.mailboxPublicKey === undefined ||
    typeof card.mailboxPublicKey === 'string')

// ── Assignments ──

export const BUDDY_ASSIGNMENT_KIND = 'buddy.assignment'
export const BUDDY_ASSIGNMENT_VERSION = 1
export const BUDDY_ASSIGNMENT_MAX_AGE_MS = 30 * 60_000
const ASSIGNMENT_MAX_SKEW_MS = 10 * 60_000

/** The lobby's signed statement that a keeper serves one user. */
export interface BuddyAssignment {
  ownerDid: string
  buddyDid: string
  /** Milliseconds since 1970. */
  ts: number
  /** The signature of the lobby's hot key. */
  sig: string
}

export interface AssignmentInput {
  lobbyDid: string
  ownerDid: string
  buddyDid: string
  ts?: number
}

export async function buildBuddyAssignment(
  { lobbyDid, ownerDid, buddyDid, ts = Date.now() }: AssignmentInput,
  lobbyHotPrivateKey: string,
): Promise<BuddyAssignment> {
  const text = signedAssignment({ lobbyDid, ownerDid, buddyDid, ts })
  return { ownerDid, buddyDid, ts, sig: await signText(text, lobbyHotPrivateKey) }
}

export type AssignmentRefusal =
  | 'bad_lobby'
  | 'malformed'
  | 'wrong_owner'
  | 'wrong_buddy'
  | 'stale'
  | 'bad_signature'

export interface AssignmentExpectation {
  lobbyCard: unknown
  ownerDid: string
  buddyDid: string
  nowMs?: number
}

/** Whether the lobby has recently assigned this keeper to this owner. Never throws. */
export async function verifyBuddyAssignment(
  assignment: unknown,
  { lobbyCard, ownerDid, buddyDid, nowMs = Date.now() }: AssignmentExpectation,
): Promise<{ ok: true } | { ok: false; reason: AssignmentRefusal }> {
  const refuse = (reason: AssignmentRefusal) => ({ ok: false, reason }) as const
  if (!isLobbyDescriptor(lobbyCard) || !(await verifyLobbyDescriptor(lobbyCard)).ok)
    return refuse('bad_lobby')
  if (!isAssignment(assignment)) return refuse('malformed')
  if (assignment.ownerDid !== ownerDid) return refuse('wrong_owner')
  if (assignment.buddyDid !== buddyDid) return refuse('wrong_buddy')

  const { ts, sig } = assignment
  if (ts < nowMs - BUDDY_ASSIGNMENT_MAX_AGE_MS || ts > nowMs + ASSIGNMENT_MAX_SKEW_MS)
    return refuse('stale')
  const text = signedAssignment({ lobbyDid: lobbyCard.did, ownerDid, buddyDid, ts })
  const holds = await verifyText(text, sig, lobbyCard.hotPublicKey).catch(() => false)
  return holds ? { ok: true } : refuse('bad_signature')
}

const signedAssignment = (fields: Required<AssignmentInput>): string =>
  canonicalJson({ kind: BUDDY_ASSIGNMENT_KIND, v: BUDDY_ASSIGNMENT_VERSION, ...fields })

const isAssignment = (value: unknown): value is BuddyAssignment =>
  hasNonEmptyStrings(value, ['ownerDid', 'buddyDid', 'sig']) &&
  'ts' in value &&
  typeof value.ts === 'number' &&
  Number.isFinite(value.ts)

/** A keeper's request for a direct chat, with the lobby's assignment as its credentials. */
export interface BuddyIntroduction extends DirectRequest {
  assignment: Omit<BuddyAssignment, 'ts'> & { ts?: unknown }
}

export const isBuddyIntroduction = (message: unknown): message is BuddyIntroduction =>
  isDirectRequestKnock(message) &&
  'assignment' in message &&
  hasNonEmptyStrings(message.assignment, ['ownerDid', 'buddyDid', 'sig'])

// ── Knocks that a keeper has collected for its owner ──

export const BUDDY_KNOCKS_ASK_KIND = 'buddy.knocks.ask'
export const BUDDY_KNOCKS_KIND = 'buddy.knocks'
export const BUDDY_KNOCKS_VERSION = 1

export interface BuddyKnocks {
  frames: string[]
  until: number
  more: boolean
}

export const buildBuddyKnocksAsk = (since: number): string =>
  JSON.stringify({ kind: BUDDY_KNOCKS_ASK_KIND, v: BUDDY_KNOCKS_VERSION, since })

export const buildBuddyKnocks = (frames: string[], until: number, more: boolean): string =>
  JSON.stringify({ kind: BUDDY_KNOCKS_KIND, v: BUDDY_KNOCKS_VERSION, frames, until, more })

/** Returns the time that the request names, or undefined if the text is not such a request. */
export function parseBuddyKnocksAsk(text: string): number | undefined {
  const since = messageOf(text, BUDDY_KNOCKS_ASK_KIND)?.since
  return typeof since === 'number' ? since : undefined
}

export function parseBuddyKnocks(text: string): BuddyKnocks | undefined {
  const { frames, until, more } = messageOf(text, BUDDY_KNOCKS_KIND) ?? {}
  const isWhole =
    Array.isArray(frames) &&
    frames.every((frame): frame is string => typeof frame === 'string') &&
    typeof until === 'number' &&
    typeof more === 'boolean'
  return isWhole ? { frames, until, more } : undefined
}

function messageOf(text: string, kind: string): Record<string, unknown> | undefined {
  try {
    const message = safeJsonParse(text)
    const isMatch = isRecord(message) && message.kind === kind && message.v === BUDDY_KNOCKS_VERSION
    return isMatch ? message : undefined
  } catch {
    return undefined
  }
}
