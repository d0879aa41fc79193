import { randomBase36, sha256Hex } from '../encoding'
import type { ProtocolEvent } from '../types'
import type { EnvelopeBinding } from './envelope'

// A device stores one event per id, and sync compares only ids. If a member could sign her own
// event under another's id, a device that received hers first would never get the other.
//
// So our ids, 22 base-36 characters like any other, consist of a random nonce, a hash that names
// the event's owner, and a checksum that tells such an id from a purely random one.

const NONCE_LENGTH = 3
const OWNER_LENGTH = 12
const CHECKSUM_LENGTH = 7
const BODY_LENGTH = NONCE_LENGTH + OWNER_LENGTH

/** The chat, sender and envelope time that an event id is reserved for. */
export interface EventIdOwner extends Pick<EnvelopeBinding, 'chatId' | 'ts'> {
  sender: string
}

/** The id secret of an unencrypted chat, whose senders are public anyway. */
export const PUBLIC_ID_SECRET = ''

/**
 * Creates an id that no other sender or chat can use.
 *
 * @param secret derived from a chat key, so that outsiders cannot test who sent an envelope
 */
export function reserveEventId(owner: EventIdOwner, secret: string): string {
  const nonce = randomBase36(NONCE_LENGTH)
  const body = nonce + ownerHash(nonce, owner, secret)
  return body + checksum(body)
}

/** Whether an id was made by `reserveEventId`, but not for this owner under any of the secrets. */
export function isReservedForOther(
  id: string,
  owner: EventIdOwner,
  secrets: readonly string[],
): boolean {
  const body = id.slice(0, BODY_LENGTH)
  if (id !== body + checksum(body)) return false
  const nonce = id.slice(0, NONCE_LENGTH)
  return !secrets.some((secret) => body === nonce + ownerHash(nonce, owner, secret))
}

const ownerHash = (nonce: string, { chatId, sender, ts }: EventIdOwner, secret: string): string =>
  base36Hash(JSON.stringify([secret, nonce, chatId, sender, ts]), OWNER_LENGTH)

const checksum = (body: string): string => base36Hash(body, CHECKSUM_LENGTH)

const base36Hash = (text: string, length: number): string =>
  BigInt(`0x${sha256Hex(text).slice(0, 24)}`)
    .toString(36)
    .padStart(length, '0')
    .slice(-length)

/** Ids become database keys, and a huge key slows down every later write. */
const MAX_ID_LENGTH = 256

export const isOverlongId = (id: unknown): boolean =>
  typeof id === 'string' && id.length > MAX_ID_LENGTH

/** Whether an event's sender, target or subject has an id that is too long to store. */
export const namesOverlongId = ({ S, t, p }: ProtocolEvent): boolean => [S, t, p].some(isOverlongId)
