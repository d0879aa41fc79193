import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import { type JoinVerdict, validateJoinEvent } from './join-validation'

/**
 * Validates a join event. If it is accepted, registers the joiner's keys and records the verified
 * inviter on the event.
 */
export async function admitJoin(
  context: ChatContext,
  { c: chatId, ts }: TransportEnvelope,
  join: ProtocolEvent,
): Promise<JoinVerdict> {
  const verdict = await validateJoinEvent(context, chatId, join, ts)
  if (verdict.result !== 'accept') return verdict
  await context.keys.envelopes.registerKeysFromJoin(join)
  // The inviter may remove the joiner, so a value supplied by the joiner must never be trusted.
  delete join._inviterDid
  if (verdict.inviterDid) join._inviterDid = verdict.inviterDid
  return verdict
}
