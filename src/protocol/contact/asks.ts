import { openWithPrivateKey, sealToPublicKey } from '../crypto/boxes'
import { isPeerCard, type PeerCard } from './cards'
import { hasTexts, isRecord, safeJsonParse } from '../encoding'

// What people, keepers and members say to each other in knocks. Builders leave out what is empty.

const isMessage = (
  value: unknown,
  kind: string,
  version: number,
): value is Record<string, unknown> => isRecord(value) && value.kind === kind && value.v === version

const isOptionalText = (value: unknown): value is string | undefined =>
  value === undefined || typeof value === 'string'

// ── Keepers: asked for, then given access to the account's storage ──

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

/** What somebody needs to enter a chat. */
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

/** A sealed grant may come without an invite token. */
export interface OpenedBuddyGrant extends Omit<BuddyGrant, 'syncChat'> {
  syncChat: Omit<ChatAccess, 'inviteToken'> & { inviteToken?: unknown }
}

const KEY_TEXTS = ['chatId', 'chatName', 'metaKey', 'contentKey'] as const
const ACCESS_TEXTS = [...KEY_TEXTS, 'inviteToken'] as const
const VAULT_TEXTS = ['poolId', 'privateKey'] as const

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
  hasTexts(message.syncChat, ACCESS_TEXTS) &&
  hasTexts(message.vaultPool, VAULT_TEXTS)

/** Whether the text of a timeline message is a grant, of either version. */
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
  grant: BuddyGrant,
  { keeperDid, keeperHotPublicKey }: { keeperDid: string; keeperHotPublicKey: string },
): Promise<SealedBuddyGrant> => ({
  kind: BUDDY_GRANT_KIND,
  v: BUDDY_GRANT_SEALED_VERSION,
  to: keeperDid,
  sealed: await sealToPublicKey(JSON.stringify({ to: keeperDid, ...grant }), keeperHotPublicKey),
})

/** The keeper's side. Fails unless the grant is whole and named this keeper inside the seal too. */
export async function openBuddyGrant(
  text: string,
  { selfDid, hotPrivateKey }: { selfDid: string; hotPrivateKey: string },
): Promise<OpenedBuddyGrant> {
  const message = safeJsonParse(text)
  if (!isRecord(message) || message.kind !== BUDDY_GRANT_KIND) throw new Error('грант: не грант')
  if (message.v !== BUDDY_GRANT_SEALED_VERSION)
    throw new Error(`грант: версия ${String(message.v)} не адресная`)
  if (message.to !== selfDid) throw new Error('грант: адресован не мне')
  if (!hasTexts(message, ['sealed'])) throw new Error('грант: нет печати')

  const opened = safeJsonParse(await openWithPrivateKey(message.sealed, hotPrivateKey))
  if (!isRecord(opened) || opened.to !== selfDid)
    throw new Error('грант: адресат внутри печати не тот, что снаружи')
  const { to: _, ...grant } = opened
  const missing = KEY_TEXTS.find((name) => !hasTexts(grant.syncChat, [name]))
  if (missing) throw new Error(`грант: нет ${missing}`)
  if (!hasTexts(grant.vaultPool, VAULT_TEXTS)) throw new Error('грант: нет доступа к vault-пулу')
  // Every member that the type names was looked at.
  return grant as object as OpenedBuddyGrant
}

// ── Direct chats: asked for, or refused ──

export const DIRECT_REQUEST_KIND = 'direct.request'
export const DIRECT_REQUEST_VERSION = 1
export const DIRECT_REQUEST_NOTE_LIMIT = 280

export interface DirectInvite extends ChatAccess {
  encryptionMode: 'basic' | 'enhanced'
  /** The chat's first events, for whoever cannot fetch them yet. Unchecked. */
  bootstrap?: unknown
}

export interface DirectRequest {
  kind: typeof DIRECT_REQUEST_KIND
  v: typeof DIRECT_REQUEST_VERSION
  invite: DirectInvite
  name?: string
  note?: string
  /** The mailbox key for a refusal. Unchecked. */
  replyTo?: unknown
}

export interface DirectRequestParts {
  invite: DirectInvite
  name?: string | undefined
  note?: string | undefined
  replyTo?: string | undefined
}

export const buildDirectRequest = ({
  invite,
  name,
  note,
  replyTo,
}: DirectRequestParts): DirectRequest => ({
  kind: DIRECT_REQUEST_KIND,
  v: DIRECT_REQUEST_VERSION,
  invite,
  ...(name && { name }),
  ...(note && { note: note.slice(0, DIRECT_REQUEST_NOTE_LIMIT) }),
  ...(replyTo && { replyTo }),
})

export function isDirectRequestKnock(message: unknown): message is DirectRequest {
  if (!isMessage(message, DIRECT_REQUEST_KIND, DIRECT_REQUEST_VERSION)) return false
  const { invite, name, note } = message
  return (
    hasTexts(invite, [...ACCESS_TEXTS, 'encryptionMode']) &&
    ['basic', 'enhanced'].includes(invite.encryptionMode) &&
    isOptionalText(name) &&
    isOptionalText(note)
  )
}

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
  isMessage(message, DIRECT_REFUSED_KIND, DIRECT_REFUSED_VERSION) && hasTexts(message, ['reason'])

// ── Chat keys: asked for by a member who lacks an epoch, and given by another ──

export const CHATKEY_ASK_KIND = 'chatkey.ask'
export const CHATKEY_ASK_VERSION = 1
export const CHATKEY_GIVE_KIND = 'chatkey.give'
export const CHATKEY_GIVE_VERSION = 1

export const CHATKEY_HAVE_LIMIT = 20
export const CHATKEY_BLIND_LIMIT = 8
/** Longest entry of either list, in characters. */
export const CHATKEY_FINGERPRINT_LIMIT = 64
export const CHATKEY_MAILBOX_LIMIT = 256
/** A chat is asked again only after this. */
export const CHATKEY_ASK_COOLDOWN_SECONDS = 30
/** Members asked at most for one need. */
export const CHATKEY_ASK_FANOUT = 3
/** A given epoch may lie so far ahead, but no further. */
export const CHATKEY_EPOCH_FUTURE_MS = 86_400_000
/** Different keys taken under one epoch's version. */
export const CHATKEY_EPOCH_MATERIAL_LIMIT = 8

export interface ChatKeyAsk {
  kind: typeof CHATKEY_ASK_KIND
  v: typeof CHATKEY_ASK_VERSION
  chatId: string
  /** The asker's mailbox key. */
  mb?: string
  /** Envelopes that no key of the asker opens. */
  blind?: string[]
  /** Fingerprints of the epoch keys that the asker holds. */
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
    hasTexts(message, ['chatId']) &&
    (mb === undefined || isTextOf(mb, 1, CHATKEY_MAILBOX_LIMIT)) &&
    (blind === undefined || isTextList(blind, CHATKEY_BLIND_LIMIT, 1)) &&
    (have === undefined || isTextList(have, CHATKEY_HAVE_LIMIT, 0))
  )
}

const isTextOf = (value: unknown, shortest: number, longest: number): boolean =>
  typeof value === 'string' && value.length >= shortest && value.length <= longest

const isTextList = (value: unknown, limit: number, shortest: number): boolean =>
  Array.isArray(value) &&
  value.length <= limit &&
  value.every((entry) => isTextOf(entry, shortest, CHATKEY_FINGERPRINT_LIMIT))

/** One epoch's keys, as they are exported. */
export interface ChatKeyGive {
  kind: typeof CHATKEY_GIVE_KIND
  v: typeof CHATKEY_GIVE_VERSION
  chatId: string
  meta: string
  content: string
}

export const buildChatKeyGive = (chatId: string, meta: string, content: string): ChatKeyGive => ({
  kind: CHATKEY_GIVE_KIND,
  v: CHATKEY_GIVE_VERSION,
  chatId,
  meta,
  content,
})

export const isChatKeyGiveKnock = (message: unknown): message is ChatKeyGive =>
  isMessage(message, CHATKEY_GIVE_KIND, CHATKEY_GIVE_VERSION) &&
  hasTexts(message, ['chatId', 'meta', 'content'])
