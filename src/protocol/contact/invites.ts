import { signText, verifyText } from '../crypto/ecdsa'
import {
  base64ToUint8Array,
  isRecord,
  safeJsonParse,
  sha256Hex,
  decodeUtf8,
  uint8ArrayToBase64,
  utf8,
} from '../encoding'
import { errorMessageOf } from '@/base/errors'
import { resolveInviteRight } from '../trust/rules'
import type { EncryptionMode, InviteMode } from '../types'

/** The payload of an invite token. Times are in milliseconds. */
export interface InviteClaim {
  /** Chat id. */
  c: string
  /** The inviter's DID. */
  i: string
  ts: number
  exp?: number
  /** The DID of the only user who may join with the token. If missing, anybody may. */
  to?: string
  /** The digest of the chat keys in a personal link. See `digestInviteKeys`. */
  keys?: string
}

export interface InviteTokenOptions {
  /** The token's lifetime in milliseconds. */
  expiresIn?: number | undefined
  /** The DID of the only user whom the token admits. */
  recipientDid?: string | undefined
  keysDigest?: string | undefined
}

/** Ties a token to the keys of its link, so that nobody can put others beside it. */
export const digestInviteKeys = (metaKey: string, chatKey: string | undefined): string =>
  sha256Hex(JSON.stringify([metaKey, chatKey]))

export const createInviteToken = (
  chatId: string,
  inviterDid: string,
  hotPrivateKey: string,
  options?: InviteTokenOptions,
): Promise<string> =>
  signInviteClaim(chatId, inviterDid, (text) => signText(text, hotPrivateKey), options)

/** Creates a token that `sign` signs with the inviter's hot key. */
export async function signInviteClaim(
  chatId: string,
  inviterDid: string,
  sign: (text: string) => Promise<string>,
  { expiresIn, recipientDid, keysDigest }: InviteTokenOptions = {},
): Promise<string> {
  const ts = Date.now()
  const claim: InviteClaim = {
    c: chatId,
    i: inviterDid,
    ts,
    ...(expiresIn && { exp: ts + expiresIn }),
    ...(recipientDid && { to: recipientDid }),
    ...(keysDigest && { keys: keysDigest }),
  }
  const sig = await sign(JSON.stringify(claim))
  return uint8ArrayToBase64(utf8(JSON.stringify({ ...claim, sig })))
}

export interface InviteTokenCheck {
  valid: boolean
  token: InviteClaim
  error?: string
}

/**
 * Checks a token's chat, expiry and signature. Never throws; problems are reported in the result.
 */
export async function verifyInviteToken(
  token: string,
  chatId: string,
  inviterHotPublicKey: string,
  nowMs: number,
): Promise<InviteTokenCheck> {
  try {
    const { sig, ...signed } = decodeToken(token)
    const claim = claimOf(signed)
    const invalid = (error: string) => ({ valid: false, token: claim, error })
    if (claim.c !== chatId) return invalid('chatId mismatch')
    if (claim.exp && claim.exp < nowMs) return invalid('Token expired')
    // Serialize the fields in the order received: the signature is over plain, not canonical, JSON.
    const holds = await verifyText(JSON.stringify(signed), String(sig), inviterHotPublicKey)
    return holds ? { valid: true, token: claim } : invalid('Invalid signature')
  } catch (error) {
    const token = { c: '', i: '', ts: 0 }
    return { valid: false, token, error: `Parse error: ${errorMessageOf(error) ?? ''}` }
  }
}

/** Parses a token without verifying its signature. Returns null if it is malformed. */
export function parseInviteToken(token: string): InviteClaim | null {
  try {
    return claimOf(decodeToken(token))
  } catch {
    return null
  }
}

function decodeToken(token: string): Record<string, unknown> {
  const fields = safeJsonParse(decodeUtf8(base64ToUint8Array(token)))
  if (!isRecord(fields)) throw new Error('Invite token is no record')
  return fields
}

/** Extracts the claim, treating fields of the wrong type as missing. */
const claimOf = ({ c, i, ts, exp, to, keys }: Record<string, unknown>): InviteClaim => ({
  c: typeof c === 'string' ? c : '',
  i: typeof i === 'string' ? i : '',
  ts: typeof ts === 'number' ? ts : 0,
  ...(typeof exp === 'number' && { exp }),
  ...(typeof to === 'string' && { to }),
  ...(typeof keys === 'string' && { keys }),
})

// ── Join authorization ──

/** The inputs for deciding whether a join is allowed. */
export interface JoinFacts {
  chatId: string
  senderDid: string
  /** The hot key carried in the join event. */
  senderHotPublicKey?: string | undefined
  inviteToken?: string | undefined
  eventTsMs: number
  genesis?: JoinGenesis | null | undefined
  /** The chat's most recent invite mode change. */
  inviteState?: { mode: InviteMode; changedAtMs: number } | null | undefined
  /** The sender's active seat, if they already have one. */
  activeSeat?: { inviterDid?: string | undefined } | null | undefined
  /** The active seat of the member who issued the token. */
  inviterSeat?:
    | { hotPublicKey?: string | undefined; roles?: readonly string[] | undefined }
    | null
    | undefined
}

export interface JoinGenesis {
  creatorDid?: string | undefined
  /** In a direct chat, the participant who is not the creator. */
  targetDid?: string | undefined
  encryptionMode?: EncryptionMode | undefined
  inviteMode?: InviteMode | undefined
}

/** The decision on a join. "waiting" means it depends on data that may still arrive. */
export type JoinRight =
  | { right: 'granted'; inviterDid?: string | undefined }
  | { right: 'denied'; reason: string }
  | { right: 'waiting'; reason: string; inviterDid?: string | undefined }

const granted = (inviterDid?: string): JoinRight => ({ right: 'granted', inviterDid })
const denied = (reason: string): JoinRight => ({ right: 'denied', reason })
const waiting = (reason: string, inviterDid?: string): JoinRight => ({
  right: 'waiting',
  reason,
  inviterDid,
})

export async function resolveJoinRight(facts: JoinFacts): Promise<JoinRight> {
  const { chatId, senderDid, inviteToken, eventTsMs } = facts
  if (!inviteToken) return rightWithoutToken(facts)

  const claim = parseInviteToken(inviteToken)
  if (!claim) return denied('malformed_invite_token')
  if (claim.c && claim.c !== chatId) return denied('token_chat_mismatch')
  if (claim.exp && claim.exp < eventTsMs) return denied('expired_invite_token')
  return claim.i === senderDid
    ? rightBySelfInvite(facts, inviteToken)
    : rightByInviter(facts, inviteToken, claim)
}

function rightWithoutToken({ senderDid, genesis, activeSeat }: JoinFacts): JoinRight {
  if (!genesis) return waiting('genesis_unknown')
  if (activeSeat) return granted(activeSeat.inviterDid)
  if (isFounder(genesis, senderDid)) return granted()
  return denied(genesis.encryptionMode === 'none' ? 'channel_join_not_author' : 'no_invite_token')
}

async function rightBySelfInvite(facts: JoinFacts, token: string): Promise<JoinRight> {
  const { chatId, senderDid, senderHotPublicKey, eventTsMs, genesis } = facts
  if (!genesis) return waiting('genesis_unknown')
  if (!senderDid || senderDid !== genesis.creatorDid) return denied('non_creator_self_invite')
  if (!senderHotPublicKey) return granted()
  const { valid } = await verifyInviteToken(token, chatId, senderHotPublicKey, eventTsMs)
  return valid ? granted() : denied('invalid_token_signature')
}

async function rightByInviter(
  facts: JoinFacts,
  token: string,
  { i: inviterDid, to }: InviteClaim,
): Promise<JoinRight> {
  const { chatId, senderDid, eventTsMs, genesis, activeSeat, inviterSeat } = facts
  if (!inviterSeat?.hotPublicKey) return waiting('inviter_unknown', inviterDid)
  if (!resolveInviteRight(inviterSeat.roles ?? []).allowed) return denied('no_invite_permission')

  const { valid } = await verifyInviteToken(token, chatId, inviterSeat.hotPublicKey, eventTsMs)
  if (!valid) return denied('invalid_token_signature')

  const isClosed = inviteModeAt(facts) === 'closed'
  // Open links admit nobody to a closed chat. The member who has reserved the seat does.
  if (activeSeat?.inviterDid && isClosed && !to) return granted(activeSeat.inviterDid)
  if (activeSeat || isFounder(genesis, senderDid)) return granted(inviterDid)
  if (to && to !== senderDid) return denied('token_for_another')
  if (isClosed) return waiting('seat_not_announced', inviterDid)
  return granted(inviterDid)
}

/**
 * Returns the invite mode at the time of the join. Before the last change, the mode is assumed to
 * be the opposite one.
 */
export function inviteModeAt({
  inviteState,
  genesis,
  eventTsMs,
}: Pick<JoinFacts, 'inviteState' | 'genesis' | 'eventTsMs'>): InviteMode | undefined {
  if (!inviteState) return genesis?.inviteMode
  if (eventTsMs >= inviteState.changedAtMs) return inviteState.mode
  return inviteState.mode === 'open' ? 'closed' : 'open'
}

export const joinNeedsToken = (facts: {
  genesis?: JoinGenesis | null | undefined
  hasActiveSeat: boolean
  senderDid: string
}): boolean =>
  Boolean(facts.genesis) && !facts.hasActiveSeat && !isFounder(facts.genesis, facts.senderDid)

/** Whether the DID is the chat's creator or a direct chat's target. An empty DID never matches. */
export const isFounder = (genesis: JoinGenesis | null | undefined, did: string): boolean =>
  Boolean(did) && (genesis?.creatorDid === did || genesis?.targetDid === did)
