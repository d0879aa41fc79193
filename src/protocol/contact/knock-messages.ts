import { openWithPrivateKey, sealToPublicKey } from '../crypto/boxes'
import { isPeerCard, type PeerCard } from './cards'
import { hasNonEmptyStrings, isRecord, safeJsonParse } from '../encoding'

// Builders and type guards for the messages carried in knocks. Builders omit empty fields.

const isMessage = (
  value: unknown,
  kind: string,
  version: number,
): value is Record<string, unknown> => isRecord(value) && value.kind === kind && value.v === version

const isOptionalString = (value: unknown): value is string | undefined =>
  value === undefined || typeof value === 'string'

// ── Keeper requests, and grants of access to the account's storage ──

export const BUDDY_REQUEST_KIND = 'buddy.request'
export const BUDDY_REQUEST_VERSION = 2

export interface BuddyRequest {
  kind: typeof BUDDY_REQUEST_KIND
  v: typeof BUDDY_REQUEST_VERSION
  card: PeerCard
}

export const buildBuddyRequest = ({ card }: { card: PeerCard }): BuddyRequest => ({
  kind: BUDDY_REQUEST_KIND,
  v: BUDDY_REQUEST_VERSION,
  card,
})

export const isBuddyRequestKnock = (message: unknown): message is BuddyRequest =>
  isMessage(message, BUDDY_REQUEST_KIND, BUDDY_REQUEST_VERSION) && isPeerCard(message.card)

export const BUDDY_GRANT_KIND = 'buddy.grant'
export const BUDDY_GRANT_VERSION = 1
export const BUDDY_GRANT_SEALED_VERSION = 2

/** The keys and invite token needed to join a chat. */
export interface ChatAccess {
  chatId: string
  chatName: string
  metaKey: string
  contentKey: string
  inviteToken: string
}

export interface VaultPoolAccess {
  poolId: string
  privateKey: string
}

export interface BuddyGrant {
  kind: typeof BUDDY_GRANT_KIND
  v: typeof BUDDY_GRANT_VERSION
  syncChat: ChatAccess
  vaultPool: VaultPoolAccess
}

export interface SealedBuddyGrant {
  kind: typeof BUDDY_GRANT_KIND
  v: typeof BUDDY_GRANT_SEALED_VERSION
  /** The keeper's DID. */
  to: string
  sealed: string
}

/** A decrypted grant. Its invite token is optional and not validated. */
export interface OpenedBuddyGrant extends Omit<BuddyGrant, 'syncChat'> {
  syncChat: Omit<ChatAccess, 'inviteToken'> & { inviteToken?: unknown }
}

const KEY_FIELDS = ['chatId', 'chatName', 'metaKey', 'contentKey'] as const
const ACCESS_FIELDS = [...KEY_FIELDS, 'inviteToken'] as const
const VAULT_FIELDS = ['poolId', 'privateKey'] as const

export const buildBuddyGrant = ({
  syncChat,
  vaultPool,
}: Pick<BuddyGrant, 'syncChat' | 'vaultPool'>): BuddyGrant => ({
  kind: BUDDY_GRANT_KIND,
  v: BUDDY_GRANT_VERSION,
  syncChat,
  vaultPool,
})

export const isBuddyGrant = (message: unknown): message is BuddyGrant =>
  isMessage(message, BUDDY_GRANT_KIND, BUDDY_GRANT_VERSION) &&
  hasNonEmptyStrings(message.syncChat, ACCESS_FIELDS) &&
  hasNonEmptyStrings(message.vaultPool, VAULT_FIELDS)

/** Whether a chat message's text is a keeper grant, sealed or not. */
export function isBuddyGrantMessage(text: string): boolean {
  if (!text.startsWith('{')) return false
  try {
    const message = safeJsonParse(text)
    return isRecord(message) && message.kind === BUDDY_GRANT_KIND
  } catch {
    return false
  }
}

export const sealBuddyGrant = async (
  grant: Pick<OpenedBuddyGrant, 'syncChat' | 'vaultPool'>,
  { keeperDid, keeperHotPublicKey }: { keeperDid: string; keeperHotPublicKey: string },
): Promise<SealedBuddyGrant> => ({
  kind: BUDDY_GRANT_KIND,
  v: BUDDY_GRANT_SEALED_VERSION,
  to: keeperDid,
  sealed: await sealToPublicKey(JSON.stringify({ to: keeperDid, ...grant }), keeperHotPublicKey),
})

/**
 * Decrypts a grant as its keeper. Throws unless it is complete and addressed to this keeper both
 * outside and inside the ciphertext.
 */
export async function openBuddyGrant(
  text: string,
  { selfDid, hotPrivateKey }: { selfDid: string; hotPrivateKey: string },
): Promise<OpenedBuddyGrant> {
  const message = safeJsonParse(text)
  if (!isRecord(message) || message.kind !== BUDDY_GRANT_KIND) throw new Error('грант: не грант')
  if (message.v !== BUDDY_GRANT_SEALED_VERSION)
    throw new Error(`грант: версия ${String(message.v)} не адресная`)
  if (message.to !== selfDid) throw new Error('грант: адресован не мне')
  if (!hasNonEmptyStrings(message, ['sealed'])) throw new Error('грант: нет печати')

  const opened = safeJsonParse(await openWithPrivateKey(message.sealed, hotPrivateKey))
  if (!isRecord(opened) || opened.to !== selfDid)
    throw new Error('грант: адресат внутри печати не тот, что снаружи')
  const { to: _, ...grant } = opened
  const missing = KEY_FIELDS.find((name) => !hasNonEmptyStrings(grant.syncChat, [name]))
  if (missing) throw new Error(`грант: нет ${missing}`)
  if (!hasNonEmptyStrings(grant.vaultPool, VAULT_FIELDS))
    throw new Error('грант: нет доступа к vault-пулу')
  // Safe cast: the required fields were checked above.
  return grant as object as OpenedBuddyGrant
}

// ── Direct chat requests and refusals ──

export const DIRECT_REQUEST_KIND = 'direct.request'
export const DIRECT_REQUEST_VERSION = 1
export const DIRECT_REQUEST_NOTE_LIMIT = 280

export interface DirectInvite extends ChatAccess {
  encryptionMode: 'basic' | 'enhanced'
  /** The chat's first events, for a recipient who cannot sync them yet. Not validated. */
  bootstrap?: unknown
  /** How to reach the chat's pool, for a recipient who does not have it. Not validated. */
  pool?: unknown
}

export interface DirectRequest {
  kind: typeof DIRECT_REQUEST_KIND
  v: typeof DIRECT_REQUEST_VERSION
  invite: DirectInvite
  name?: string
  note?: string
  /** The mailbox key to send a refusal to. Not validated. */
  replyTo?: unknown
  /** The pass of the recipient's card, if the sender was given its link. Not validated. */
  pass?: unknown
}

export interface DirectRequestInput {
  invite: DirectInvite
  name?: string | undefined
  note?: string | undefined
  replyTo?: string | undefined
  pass?: string | undefined
}

export const buildDirectRequest = ({
  invite,
  name,
  note,
  replyTo,
  pass,
}: DirectRequestInput): DirectRequest => ({
  kind: DIRECT_REQUEST_KIND,
  v: DIRECT_REQUEST_VERSION,
  invite,
  ...(name && { name }),
  ...(note && { note: note.slice(0, DIRECT_REQUEST_NOTE_LIMIT) }),
  ...(replyTo && { replyTo }),
  ...(pass && { pass }),
})

export function isDirectRequestKnock(message: unknown): message is DirectRequest {
  if (!isMessage(message, DIRECT_REQUEST_KIND, DIRECT_REQUEST_VERSION)) return false
  const { invite, name, note } = message
  return (
    hasNonEmptyStrings(invite, [...ACCESS_FIELDS, 'encryptionMode']) &&
    ['basic', 'enhanced'].includes(invite.encryptionMode) &&
    isOptionalString(name) &&
    isOptionalString(note)
  )
}

/** How long a knock is repeated, unless it is answered. */
export const KNOCK_BEACON_CAP_MS = 600_000

export const DIRECT_REFUSED_KIND = 'direct.refused'
export const DIRECT_REFUSED_VERSION = 1
export const REFUSED_BECAUSE_BLOCKED = 'blocked'

export interface DirectRefused {
  kind: typeof DIRECT_REFUSED_KIND
  v: typeof DIRECT_REFUSED_VERSION
  reason: string
}

export const buildDirectRefused = (reason: string): DirectRefused => ({
  kind: DIRECT_REFUSED_KIND,
  v: DIRECT_REFUSED_VERSION,
  reason,
})

export const isDirectRefusedKnock = (message: unknown): message is DirectRefused =>
  isMessage(message, DIRECT_REFUSED_KIND, DIRECT_REFUSED_VERSION) &&
  hasNonEmptyStrings(message, ['reason'])

// ── Requests for missing chat keys, and their replies ──

export const CHATKEY_ASK_KIND = 'chatkey.ask'
export const CHATKEY_ASK_VERSION = 1
export const CHATKEY_GIVE_KIND = 'chatkey.give'
export const CHATKEY_GIVE_VERSION = 1

export const CHATKEY_HAVE_LIMIT = 20
export const CHATKEY_BLIND_LIMIT = 8
/** Maximum length of an entry in a key request's `have` or `blind` list. */
export const CHATKEY_FINGERPRINT_LIMIT = 64
export const CHATKEY_MAILBOX_LIMIT = 256
/** Minimum time between two key requests for the same chat. */
export const CHATKEY_ASK_COOLDOWN_SECONDS = 30
/** Maximum number of members that one key request is sent to. */
export const CHATKEY_ASK_FANOUT = 3
/** How far in the future an offered epoch's version (a timestamp) may be. */
export const CHATKEY_EPOCH_FUTURE_MS = 86_400_000
/** Maximum number of distinct keys accepted for one epoch. */
export const CHATKEY_EPOCH_MATERIAL_LIMIT = 8

export interface ChatKeyAsk {
  kind: typeof CHATKEY_ASK_KIND
  v: typeof CHATKEY_ASK_VERSION
  chatId: string
  /** The requester's mailbox key. */
  mb?: string
  /** Ids of envelopes that the requester cannot decrypt. */
  blind?: string[]
  /** Fingerprints of the epoch keys that the requester already has. */
  have?: string[]
}

export const buildChatKeyAsk = (
  chatId: string,
  have: readonly string[] = [],
  blind: readonly string[] = [],
  mb?: string,
): ChatKeyAsk => ({
  kind: CHATKEY_ASK_KIND,
  v: CHATKEY_ASK_VERSION,
  chatId,
  ...(mb && { mb }),
  ...(blind.length > 0 && { blind: blind.slice(-CHATKEY_BLIND_LIMIT) }),
  ...(have.length > 0 && { have: have.slice(-CHATKEY_HAVE_LIMIT) }),
})

export function isChatKeyAskKnock(message: unknown): message is ChatKeyAsk {
  if (!isMessage(message, CHATKEY_ASK_KIND, CHATKEY_ASK_VERSION)) return false
  const { mb, blind, have } = message
  return (
    hasNonEmptyStrings(message, ['chatId']) &&
    (mb === undefined || isStringOfLength(mb, 1, CHATKEY_MAILBOX_LIMIT)) &&
    (blind === undefined || isStringList(blind, CHATKEY_BLIND_LIMIT, 1)) &&
    (have === undefined || isStringList(have, CHATKEY_HAVE_LIMIT, 0))
  )
}

const isStringOfLength = (value: unknown, shortest: number, longest: number): boolean =>
  typeof value === 'string' && value.length >= shortest && value.length <= longest

const isStringList = (value: unknown, limit: number, shortest: number): boolean =>
  Array.isArray(value) &&
  value.length <= limit &&
  value.every((entry) => isStringOfLength(entry, shortest, CHATKEY_FINGERPRINT_LIMIT))

/** The reply to a key request: one epoch's exported keys. */
export interface ChatKeyReply {
  kind: typeof CHATKEY_GIVE_KIND
  v: typeof CHATKEY_GIVE_VERSION
  chatId: string
  meta: string
  content: string
}

export const buildChatKeyGive = (chatId: string, meta: string, content: string): ChatKeyReply => ({
  kind: CHATKEY_GIVE_KIND,
  v: CHATKEY_GIVE_VERSION,
  chatId,
  meta,
  content,
})

export const isChatKeyGiveKnock = (message: unknown): message is ChatKeyReply =>
  isMessage(message, CHATKEY_GIVE_KIND, CHATKEY_GIVE_VERSION) &&
  hasNonEmptyStrings(message, ['chatId', 'meta', 'content'])
