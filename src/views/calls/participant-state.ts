import type { LinkTrouble } from '@/calls/mesh/types'
import type { CallParticipant } from '@/calls/service/types'

/** The text key of a participant's connection state, or undefined if it needs no words. */
export function stateTextKey({ state, trouble }: Pick<CallParticipant, 'state' | 'trouble'>) {
  if (state === 'new' || state === 'connecting') return 'call.state.connecting'
  if (state === 'disconnected') return 'call.reconnecting'
  return state === 'failed' ? `call.trouble.${trouble ?? 'no_route'}` : undefined
}

/** Returns the trouble that keeps us from hearing anybody, if it is the same one with everybody. */
export function commonTrouble(
  others: readonly Pick<CallParticipant, 'state' | 'trouble'>[],
): LinkTrouble | undefined {
  const [first] = others
  const trouble = first?.trouble ?? 'no_route'
  const isCommon = others.every(
    (person) => person.state === 'failed' && (person.trouble ?? 'no_route') === trouble,
  )
  return first && isCommon ? trouble : undefined
}

const QUALITIES = ['bad', 'degraded', 'good'] as const

export const worstQuality = (people: readonly Pick<CallParticipant, 'quality'>[]) =>
  QUALITIES.find((quality) => people.some((person) => person.quality === quality))
