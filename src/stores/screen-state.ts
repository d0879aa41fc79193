import { currentIdentity } from '@/account/current-user'
import { chatState, type ChatState } from '@/chat/chat-state'
import { chatPorts } from '@/chat/ports'
import { hotKeyPending } from '@/keys/identity/hot-key-pending'

/**
 * The engine's in-memory state that screens read, or tell what is on screen. A chat's messages are
 * read through `chat/loaded-messages.ts`.
 */
export type ScreenState = Pick<
  ChatState,
  | 'activityService'
  | 'chatViewLanes'
  | 'historyBatches'
  | 'keylessChats'
  | 'membershipCache'
  | 'openingStatus'
  | 'presence'
  | 'reactionCache'
  | 'readCursors'
  | 'receiptCache'
  | 'renderedChats'
>

export const screenState = (): ScreenState => chatState()

/** Returns the nickname that the current identity has given to somebody. */
export const nicknameOf = (id: string): string | undefined =>
  chatPorts.get().nickname?.(currentIdentity()?.id ?? '', id)

/**
 * Whether the user has edited or deleted the message and the others cannot know of it yet. Reactive.
 */
export const hasUnsentChange = (messageId: string): boolean =>
  chatState().unsentChanges.has(messageId)

/**
 * Whether the chat expects a hot key that has yet to arrive from another device of the user. Reactive.
 */
export const awaitsOtherDevice = (chatId: string): boolean =>
  hotKeyPending.awaitsOtherDevice(chatId)

/** The number of the user's messages that wait until their chat can be sent to. Reactive. */
export const heldMessageCount = (chatId: string): number => chatState().localOps.heldCount(chatId)
