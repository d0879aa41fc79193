import type { IncomingCallEvent } from '@/protocol/events/calls'
import type { CallSession } from '../session'
import type { CallState } from '../state'
import type { ObservedCall } from '../types'

export type EventOf<Kind> = Extract<IncomingCallEvent, { kind: Kind }>

/** Returns our call if the event belongs to it. Knowing a call's id is not enough: the chat counts. */
export function ownSession(
  { session }: CallState,
  chatId: string,
  { cid }: { cid: string },
): CallSession | undefined {
  return session?.chatId === chatId && session.cid === cid ? session : undefined
}

/** Returns the call that the user is about to enter, if it has this id. */
export function answeredCall(
  { answer }: CallState,
  chatId: string,
  cid: string,
): ObservedCall | undefined {
  const call = answer?.call
  return call?.chatId === chatId && call.cid === cid ? call : undefined
}

export const isAnswered = (state: CallState, chatId: string, cid: string): boolean =>
  answeredCall(state, chatId, cid) !== undefined

export const isKnownHere = (state: CallState, chatId: string, cid: string): boolean =>
  // A declined call counts as unknown again once the user calls the chat: they then join the call
  // that is running there.
  (state.hasDeclined(chatId, cid) && state.session?.chatId !== chatId) ||
  Boolean(ownSession(state, chatId, { cid })) ||
  isAnswered(state, chatId, cid)

/** In a chat of our own, such as between two devices, we can call ourselves. */
export const isOwnOtherDevice = ({ deps }: CallState, chatId: string, did: string): boolean =>
  did === deps.getDidIn(chatId) && deps.hasPeers(chatId)
