import { withoutHiddenControls } from '@/base/without-hidden-controls'
import { deriveAvatarDid, verifyDidOwnership } from '../crypto/did'
import { verifyText } from '../crypto/ecdsa'
import {
  base64ToUint8Array,
  base64UrlToBase64,
  hasNonEmptyStrings,
  safeJsonParse,
  decodeUtf8,
  uint8ArrayToBase64Url,
  utf8,
} from '../encoding'

/** A contact card: a user's public keys and the mailbox that receives their knocks. */
export interface PeerCard {
  did: string
  coldPublicKey: string
  hotPublicKey: string
  /** The cold key's signature over `did` and `hotPublicKey`. */
  proof: string
  mailboxPublicKey: string
  name?: string
  /**
   * The hot key's signature over `CARD_PASS_TEXT`. It is only in links that the owner hands out, and a
   * request made through one returns it, so that it is not taken for a stranger's.
   */
  pass?: string
}

export const CARD_PASS_TEXT = 'kiv-card-pass'

/** Whether the pass comes from a link that the owner of this hot key has handed out. */
export const isCardPass = async (pass: unknown, hotPublicKey: string): Promise<boolean> =>
  typeof pass === 'string' &&
  (await verifyText(CARD_PASS_TEXT, pass, hotPublicKey).catch(() => false))

const PROVEN_FIELDS = ['did', 'coldPublicKey', 'hotPublicKey', 'proof'] as const
const CARD_FIELDS = [...PROVEN_FIELDS, 'mailboxPublicKey'] as const

/** Checks only a card's shape. Use `verifyParticipantCard` to check its proof. */
export const isPeerCard = (value: unknown): value is PeerCard =>
  hasNonEmptyStrings(value, CARD_FIELDS) &&
  isOptionalString((value as { name?: unknown }).name) &&
  isOptionalString((value as { pass?: unknown }).pass)

const isOptionalString = (value: unknown): boolean =>
  value === undefined || typeof value === 'string'

export interface CardOwner {
  coldPublicKey: string
  hotPublicKey: string
  mailboxPublicKey: string
  name?: string | undefined
  /** Returns the cold key's signature over the DID and the hot key. */
  prove(did: string, hotPublicKey: string): Promise<string>
}

export async function buildParticipantCard(owner: CardOwner): Promise<PeerCard> {
  const { coldPublicKey, hotPublicKey, mailboxPublicKey, name } = owner
  const did = await deriveAvatarDid(coldPublicKey)
  const proof = await owner.prove(did, hotPublicKey)
  return { did, coldPublicKey, hotPublicKey, proof, mailboxPublicKey, ...(name && { name }) }
}

export interface CardMember {
  avatarDid?: string | undefined
  coldPublicKey?: string | undefined
  hotPublicKey?: string | undefined
  didProofSignature?: string | undefined
  mailboxPublicKey?: string | undefined
  avatarName?: string | undefined
}

/** Builds a card from a chat member's seat. Returns null if a required field is missing. */
export function cardFromMember(member: CardMember): PeerCard | null {
  const card = {
    did: member.avatarDid,
    coldPublicKey: member.coldPublicKey,
    hotPublicKey: member.hotPublicKey,
    proof: member.didProofSignature,
    mailboxPublicKey: member.mailboxPublicKey,
    name: member.avatarName,
  }
  return isPeerCard(card) ? plainCard(card) : null
}

export function cardLink(baseAddress: string, card: PeerCard): string {
  const text = uint8ArrayToBase64Url(utf8(JSON.stringify(plainCard(card))))
  return `${baseAddress.replace(/\/+$/, '')}/me#${text}`
}

export function cardFromLink(link: string): PeerCard | null {
  try {
    const { pathname, hash } = new URL(link)
    if (pathname !== '/me' && pathname !== '/me/') return null
    const text = decodeUtf8(base64ToUint8Array(base64UrlToBase64(hash.slice(1))))
    const card = safeJsonParse(text)
    return isPeerCard(card) ? plainCard(card) : null
  } catch {
    return null
  }
}

/** Copies only the known card fields, in the order used in links. */
function plainCard(card: PeerCard): PeerCard {
  const { did, coldPublicKey, hotPublicKey, proof, mailboxPublicKey, pass } = card
  const name = withoutHiddenControls(card.name ?? '')
  const optional = { ...(name && { name }), ...(pass && { pass }) }
  return { did, coldPublicKey, hotPublicKey, proof, mailboxPublicKey, ...optional }
}

export type CardCheck =
  | { ok: true }
  | { ok: false; reason: 'malformed' | 'no_mailbox' | 'did_mismatch' | 'bad_proof' }

export async function verifyParticipantCard(card: unknown): Promise<CardCheck> {
  if (!hasNonEmptyStrings(card, PROVEN_FIELDS)) return { ok: false, reason: 'malformed' }
  if (!hasNonEmptyStrings(card, ['mailboxPublicKey'])) return { ok: false, reason: 'no_mailbox' }

  const { did, coldPublicKey, hotPublicKey, proof } = card
  if ((await deriveAvatarDid(coldPublicKey)) !== did) return { ok: false, reason: 'did_mismatch' }
  const isProven = await verifyDidOwnership(did, hotPublicKey, { coldPublicKey, signature: proof })
  return isProven ? { ok: true } : { ok: false, reason: 'bad_proof' }
}
