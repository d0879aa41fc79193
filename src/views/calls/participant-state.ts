import type { LinkTrouble } from '@/calls/mesh/types'
import type { CallParticipant, CallView } from '@/calls/service/types'

/** The text key of a participant's connection state, or undefined if it needs no words. */
export function stateTextKey({ state, trouble }: Pick<CallParticipant, 'state' | 'trouble'>) {
  if (trouble) return `call.trouble.${trouble}`
  if (state === 'disconnected') return 'call.reconnecting'
  // A failure without a reason is followed by another attempt.
  return ['new', 'connecting', 'failed'].includes(state) ? 'call.state.connecting' : undefined
}

/** Returns the text that takes the place of a call's length while nobody in it can be heard. */
export function silenceTextKey({
  participants,
  reconnect,
}: Pick<CallView, 'reconnect'> & {
  participants: readonly Pick<CallParticipant, 'isThisDevice' | 'state' | 'trouble'>[]
}) {
  if (reconnect) return 'call.reconnecting'
  const others = participants.filter(({ isThisDevice }) => !isThisDevice)
  const [person] = others
  return person && others.every(stateTextKey) ? stateTextKey(person) : undefined
}

/** Returns the trouble that keeps us from hearing anybody, if it is the same one with everybody. */
export function commonTrouble(
  others: readonly Pick<CallParticipant, 'trouble'>[],
): LinkTrouble | undefined {
  const trouble = others[0]?.trouble
  return others.every((person) => person.trouble === trouble) ? trouble : undefined
}

const QUALITIES = ['bad', 'degraded', 'good'] as const

export const worstQuality = (people: readonly Pick<CallParticipant, 'quality'>[]) =>
  QUALITIES.find((quality) => people.some((person) => person.quality === quality))
