import type { ServerFrames } from '@/relay/frames'

/** A WebSocket message: the raw text and the fields parsed from it. */
export interface Message {
  /** "envelope", the frame's type, or empty if the text could not be parsed. */
  type: string
  chat: string
  id: string
  text: string
  /** The envelope itself, or the frame's payload. */
  body: Fields
}

export type Fields = Record<string, unknown>

export function readMessage(text: string): Message {
  const value = parse(text)
  if (!isFields(value)) return { type: '', chat: '', id: '', text, body: {} }
  if (value.v === 3 && stringOrEmpty(value.e) && stringOrEmpty(value.c))
    return {
      type: 'envelope',
      chat: stringOrEmpty(value.c),
      id: stringOrEmpty(value.id),
      text,
      body: value,
    }
  // A frame with the type "envelope" must not be mistaken for a real envelope.
  const type = value.type === 'envelope' ? '' : stringOrEmpty(value.type)
  return describe(type, isFields(value.payload) ? value.payload : {}, text)
}

export function frame<Type extends keyof ServerFrames>(
  type: Type,
  payload: ServerFrames[Type],
): Message {
  return describe(type, payload as Fields, JSON.stringify({ type, payload }))
}

/** Returns a copy of the message with some fields of its body overwritten. */
export function withFields(message: Message, fields: Fields): Message {
  const body = { ...message.body, ...fields }
  const whole = message.type === 'envelope' ? body : { type: message.type, payload: body }
  return readMessage(JSON.stringify(whole))
}

export const stringOrEmpty = (value: unknown): string => (typeof value === 'string' ? value : '')

export const stringItems = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : []

export const isFields = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

function describe(type: string, body: Fields, text: string): Message {
  return {
    type,
    chat: stringOrEmpty(body.chatId),
    id: stringOrEmpty(body.eventId ?? body.id),
    text,
    body,
  }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
