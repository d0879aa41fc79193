import type { ServerFrames } from '@/relay/frames'

/** One text on the wire and what its reader found in it. */
export interface Message {
  /** "envelope", the type of a frame, or empty when the text cannot be read. */
  type: string
  chat: string
  id: string
  text: string
  /** The envelope itself, or the payload of the frame. */
  body: Members
}

export type Members = Record<string, unknown>

export function readMessage(text: string): Message {
  const value = parse(text)
  if (!isMembers(value)) return { type: '', chat: '', id: '', text, body: {} }
  if (value.v === 3 && textOf(value.e) && textOf(value.c))
    return { type: 'envelope', chat: textOf(value.c), id: textOf(value.id), text, body: value }
  // A frame that calls itself so must not pass for an envelope.
  const type = value.type === 'envelope' ? '' : textOf(value.type)
  return describe(type, isMembers(value.payload) ? value.payload : {}, text)
}

export function frame<Type extends keyof ServerFrames>(
  type: Type,
  payload: ServerFrames[Type],
): Message {
  return describe(type, payload as Members, JSON.stringify({ type, payload }))
}

/** The same message with some members overwritten. */
export function changed(message: Message, members: Members): Message {
  const body = { ...message.body, ...members }
  const whole = message.type === 'envelope' ? body : { type: message.type, payload: body }
  return readMessage(JSON.stringify(whole))
}

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

export const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : []

export const isMembers = (value: unknown): value is Members =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

function describe(type: string, body: Members, text: string): Message {
  return { type, chat: textOf(body.chatId), id: textOf(body.eventId ?? body.id), text, body }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
