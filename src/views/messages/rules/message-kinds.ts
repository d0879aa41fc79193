const SYSTEM_MESSAGE_TYPES: ReadonlySet<string> = new Set([
  'system',
  'genesis',
  'leave',
  'join',
  'participant_removed',
  'key_rotation',
  'chat_metadata',
  'avatar_introduction',
  'buddy_grant',
  'access_change',
  'chat_key_rotation',
  'invite',
])

/** Classifies a row type as a system line or a user's message. */
export const messageKindOf = (type: string): 'system' | 'chat' =>
  SYSTEM_MESSAGE_TYPES.has(type) ? 'system' : 'chat'

const GROUPED_TYPES: ReadonlySet<string> = new Set(['text', 'file', 'sticker', 'voice', 'forward'])

/** Whether a row can be grouped with adjacent rows of the same sender. */
export const isGroupable = ({ type, isDeleted }: { type: string; isDeleted?: boolean }): boolean =>
  !isDeleted && GROUPED_TYPES.has(type)

/** Whether a row is a message that can be selected, and has a menu and reactions. */
export const isSelectable = ({ type, isDeleted }: { type: string; isDeleted?: boolean }): boolean =>
  !isDeleted && messageKindOf(type) === 'chat' && !type.startsWith('call')
