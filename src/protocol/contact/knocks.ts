import { sealToPublicKey } from '../crypto/boxes'
import { deriveAvatarDid, verifyDidOwnership } from '../crypto/did'
import { verifyText } from '../crypto/ecdsa'
import {
  canonicalJson,
  hasNonEmptyStrings,
  isRecord,
  safeJsonParse,
  secureId,
  sha256Hex,
} from '../encoding'
import type { DidOwnershipProof, ProofOfWork, TransportEnvelope } from '../types'

// A knock is a message sent outside any chat. It is signed, encrypted to the recipient's hot key
// and posted to their mailbox.

export const KNOCK_TYPE = 'KN'
export const KNOCK_ROUTE = 'knock'
export const KNOCK_MAX_SKEW_MICROS = 600_000_000

/** The payload of a knock. Each `kind` adds its own fields. */
export interface KnockMessage {
  kind: string
  v: number
}

/** The signed plaintext of a knock. */
export interface KnockEnvelope {
  T: typeof KNOCK_TYPE
  S: string
  cpk: string
  cps: string
  pk: string
  /** Chat id of the recipient's mailbox. */
  c: string
  /** The recipient's hot public key. */
  to: string
  ts: number
  m: KnockMessage
  sig: string
}

export interface KnockFrame extends TransportEnvelope {
  route: typeof KNOCK_ROUTE
}

export interface KnockSender {
  did: string
  hotPublicKey: string
  /** The cold key's signature over `did` and `hotPublicKey`. */
  proof: DidOwnershipProof
  /** Signs a string with the sender's hot key. */
  sign(text: string): Promise<string>
}

export async function signKnockEnvelope(
  sender: KnockSender,
  message: KnockMessage,
  ts: number,
  mailboxChatId: string,
  recipientHotPublicKey: string,
): Promise<KnockEnvelope> {
  if (!isKnockMessage(message)) throw new Error('Knock content must carry kind and v')
  const knock = {
    T: KNOCK_TYPE,
    S: sender.did,
    cpk: sender.proof.coldPublicKey,
    cps: sender.proof.signature,
    pk: sender.hotPublicKey,
    c: mailboxChatId,
    to: recipientHotPublicKey,
    ts,
    m: message,
  } as const
  return { ...knock, sig: await sender.sign(canonicalJson(knock)) }
}

export interface SealedKnockInput {
  sender: KnockSender
  content: KnockMessage
  /** Timestamp in microseconds. Defaults to now. */
  ts?: number | undefined
  /** Chat id of the recipient's mailbox. */
  lobbyChatId: string
  recipientHotPublicKey: string
  id?: string | undefined
  /**
   * Computes the proof of work for the encrypted frame's hash. Returns null or undefined if none is
   * required.
   */
  solvePow?: ((frameHash: string) => Promise<ProofOfWork | null | undefined>) | undefined
}

export async function buildSealedKnock(order: SealedKnockInput): Promise<KnockFrame> {
  const { sender, content, ts = Date.now() * 1000, lobbyChatId, recipientHotPublicKey } = order
  const knock = await signKnockEnvelope(sender, content, ts, lobbyChatId, recipientHotPublicKey)
  const e = await sealToPublicKey(JSON.stringify(knock), recipientHotPublicKey)
  const pow = await order.solvePow?.(sha256Hex(e))
  return {
    v: 3,
    id: order.id ?? secureId('knock'),
    c: lobbyChatId,
    ts,
    route: KNOCK_ROUTE,
    e,
    ...(pow && { pow }),
  }
}

export const isKnockTransport = (envelope: { route?: unknown }): boolean =>
  envelope.route === KNOCK_ROUTE

export interface KnockOpener {
  /** Decrypts a sealed box with our hot key. */
  decrypt(blob: string): Promise<string>
  mailboxChatId?: string | undefined
  hotPublicKey?: string | undefined
  nowMicros?: number | undefined
  maxAgeMicros?: number | undefined
}

export type KnockRefusal =
  | 'malformed'
  | 'not_for_me'
  | 'ts_mismatch'
  | 'wrong_mailbox'
  | 'did_mismatch'
  | 'bad_proof'
  | 'bad_signature'
  | 'stale'

export type OpenedKnock = { ok: true; knock: KnockEnvelope } | { ok: false; reason: KnockRefusal }

/** Decrypts and verifies a knock. Never throws; a failure is reported as a `reason`. */
export async function openSealedKnock(
  frame: TransportEnvelope,
  opener: KnockOpener,
): Promise<OpenedKnock> {
  if (!isKnockTransport(frame) || !hasNonEmptyStrings(frame, ['e']))
    return { ok: false, reason: 'malformed' }

  let text: string
  try {
    text = await opener.decrypt(frame.e)
  } catch {
    return { ok: false, reason: 'not_for_me' }
  }
  const knock = readKnock(text)
  if (!knock) return { ok: false, reason: 'malformed' }

  const reason =
    checkAddressing(knock, frame, opener) ?? (await checkSender(knock)) ?? checkAge(knock, opener)
  return reason ? { ok: false, reason } : { ok: true, knock }
}

const KNOCK_STRING_FIELDS = ['S', 'cpk', 'cps', 'pk', 'sig', 'c', 'to'] as const

function readKnock(text: string): KnockEnvelope | null {
  try {
    const knock = safeJsonParse(text)
    const isWhole =
      isRecord(knock) &&
      knock.T === KNOCK_TYPE &&
      typeof knock.ts === 'number' &&
      isKnockMessage(knock.m) &&
      hasNonEmptyStrings(knock, KNOCK_STRING_FIELDS)
    // Safe cast: all fields were checked above.
    return isWhole ? (knock as object as KnockEnvelope) : null
  } catch {
    return null
  }
}

const isKnockMessage = (value: unknown): value is KnockMessage =>
  hasNonEmptyStrings(value, ['kind']) && 'v' in value && typeof value.v === 'number'

function checkAddressing(
  knock: KnockEnvelope,
  frame: TransportEnvelope,
  { mailboxChatId, hotPublicKey }: KnockOpener,
): KnockRefusal | undefined {
  if (frame.ts !== knock.ts) return 'ts_mismatch'
  const isHere =
    frame.c === knock.c &&
    (!mailboxChatId || knock.c === mailboxChatId) &&
    (!hotPublicKey || knock.to === hotPublicKey)
  return isHere ? undefined : 'wrong_mailbox'
}

async function checkSender(knock: KnockEnvelope): Promise<KnockRefusal | undefined> {
  const { S, pk, cpk, cps, sig } = knock
  if ((await deriveAvatarDid(cpk)) !== S) return 'did_mismatch'
  if (!(await verifyDidOwnership(S, pk, { coldPublicKey: cpk, signature: cps }))) return 'bad_proof'
  try {
    const signed = canonicalJson({ ...knock, sig: undefined })
    return (await verifyText(signed, sig, pk)) ? undefined : 'bad_signature'
  } catch {
    return 'bad_signature'
  }
}

function checkAge({ ts }: KnockEnvelope, opener: KnockOpener): KnockRefusal | undefined {
  const { nowMicros = Date.now() * 1000, maxAgeMicros = 0 } = opener
  const oldest = nowMicros - (maxAgeMicros > 0 ? maxAgeMicros : KNOCK_MAX_SKEW_MICROS)
  return ts > nowMicros + KNOCK_MAX_SKEW_MICROS || ts < oldest ? 'stale' : undefined
}
