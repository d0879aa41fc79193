import { createHash } from 'node:crypto'
import type { ServerFrames } from '@/relay/frames'
import { POW_KNOCK_CONTEXT } from '@/protocol/labels'
import { isFields, stringOrEmpty, type Message } from './message'
import { sha256 } from './pool-auth'

const EPOCH_MICROSECONDS = 120 * 1_000_000
/** Solving a proof of work takes time, so proofs for this many past epochs are still accepted. */
const PAST_EPOCHS = 5

const epochAt = (now: number): number => Math.floor(now / EPOCH_MICROSECONDS)

export const isKnock = ({ body, chat }: Message): boolean =>
  body.route === 'knock' && chat.startsWith('__v')

export const knockRequirements = (
  chatId: string,
  difficulty: number,
  now: number,
): ServerFrames['knock_terms'] => ({ chatId, epoch: epochAt(now), difficulty })

/** Whether the knock carries a recent proof of work that meets the difficulty. */
export function hasValidWork({ body, chat }: Message, difficulty: number, now: number): boolean {
  if (difficulty <= 0) return true
  const { epoch, nonce } = isFields(body.pow) ? body.pow : {}
  const age = epochAt(now) - Number(epoch)
  if (!Number.isInteger(epoch) || age < 0 || age > PAST_EPOCHS || !stringOrEmpty(nonce))
    return false
  const work = [POW_KNOCK_CONTEXT, chat, epoch, sha256(stringOrEmpty(body.e)), nonce].join(':')
  return zeroBits(createHash('sha256').update(work).digest()) >= difficulty
}

function zeroBits(digest: Buffer): number {
  const at = digest.findIndex((byte) => byte > 0)
  return at < 0 ? digest.length * 8 : at * 8 + Math.clz32(digest[at] ?? 0) - 24
}
