import type { MessageView } from './types'

const FORWARDABLE_TYPES: ReadonlySet<string> = new Set([
  'text',
  'forward',
  'voice',
  'sticker',
  'image',
  'file',
])

/** Whether a message may be forwarded. A deleted row still holds its text, which must not spread. */
export const isForwardable = ({ type, isDeleted, undecrypted }: MessageView): boolean =>
  FORWARDABLE_TYPES.has(type) && !isDeleted && !undecrypted
