import { shallowReactive } from 'vue'

// The ids alone, without the scores, so that a screen can name the melodies without loading them.

export const INCOMING_IDS = [
  'kaplya',
  'kalimba',
  'rassvet',
  'steklo',
  'arkada',
  'gusli',
  'puls',
  'hor',
  'vopros',
  'tresillo',
] as const
export const OUTGOING_IDS = ['dyhanie', 'shagi'] as const

export type IncomingId = (typeof INCOMING_IDS)[number]
export type OutgoingId = (typeof OUTGOING_IDS)[number]

export const DEFAULT_INCOMING: IncomingId = 'kalimba'
export const DEFAULT_OUTGOING: OutgoingId = 'shagi'

export const isIncomingId = (value: unknown): value is IncomingId =>
  (INCOMING_IDS as readonly unknown[]).includes(value)
export const isOutgoingId = (value: unknown): value is OutgoingId =>
  (OUTGOING_IDS as readonly unknown[]).includes(value)

/** Return the value if it names a melody of that catalog, and the default melody's id otherwise. */
export const validIncomingId = (value: unknown): IncomingId =>
  isIncomingId(value) ? value : DEFAULT_INCOMING
export const validOutgoingId = (value: unknown): OutgoingId =>
  isOutgoingId(value) ? value : DEFAULT_OUTGOING

/** The built-in melodies in use. Only the ringtone library changes them. */
export const catalogChoice = shallowReactive<{ incoming: IncomingId; outgoing: OutgoingId }>({
  incoming: DEFAULT_INCOMING,
  outgoing: DEFAULT_OUTGOING,
})
