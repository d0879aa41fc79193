import type { MessageRow } from '@/chat/lists/list'
import type { CommandAnswer } from '@/client/contract/types'
import type { MessageFormat } from '@/protocol/types'
import type { EditTarget } from '@/stores/drafts'

// What the parts of a timeline are given, and what they tell. Each passes on the events of those
// within it unchanged; the screen acts on them.

/** The name of an identity, by its id or DID. */
export type GetUserName = (id: string | undefined, fallback?: string) => string
/** Bare base64 JPEG. */
export type GetUserImage = (id: string | undefined) => string | undefined

/** What list and rows share. */
export interface TimelineInputs {
  chatId: string
  /** Own rows name one of the two as their sender. */
  currentUserId?: string | undefined
  currentUserDid?: string | undefined
  getUserName: GetUserName
  getUserImage: GetUserImage
  /** Pictures beside the rows of others. */
  showAvatarBubble?: boolean
  isCreator?: boolean
  showDeleted?: boolean
  showTimestamps?: boolean
}

/** The timeline of one chat. */
export interface MessageListInputs extends TimelineInputs {
  unreadCount?: number
  /** The chat is to open at this message. */
  openAtMessageId?: string | undefined
  /** The chat is still being put together: nothing counts as read. */
  assemblyMissing?: string | undefined
}

export type MessageListEvents = {
  'click-username': [avatarId: string]
  'request-edit': [messageId: string, text: string]
  'delete-message': [messageId: string]
  /** With a quote when the person quoted a part of it. */
  reply: [message: MessageRow & { quote?: string }]
}

/** What the screen may ask of a timeline. */
export interface MessageListHandle {
  jumpToMessage(messageId: string): Promise<boolean>
  revealMessage(messageId: string): Promise<boolean>
  scrollToBottom(): void
}

/** One row. The list watches whether it is seen, and marks it while it is new or was jumped to. */
export interface MessageItemInputs extends TimelineInputs {
  message: MessageRow
  /** Rises when the message changes. */
  messageVersion: number
  senderName: string
  senderImage?: string | undefined
  senderDid?: string | undefined
  /** At the start of a group. */
  showUsername?: boolean
  /** The gap to the row before it, of the same sender. */
  spacingClass: SpacingClass
  /** People whose joins are told in this row, too. */
  joinGroup?: readonly JoinedPerson[] | undefined
}

export type SpacingClass = 'msg-grouped-tight' | 'msg-grouped-medium' | ''

export interface JoinedPerson {
  avatarId: string
  avatarName: string
}

export type MessageItemEvents = MessageListEvents & {
  'scroll-to-message': [messageId: string]
}

/** The composer of a chat. */
export interface MessageInputInputs {
  chatId?: string | undefined
  currentUser?: { id: string; name: string } | null
  /** Sends a text. After a refusal the composer puts it back into the draft of its chat. */
  onSend: (text: string, format?: MessageFormat) => Promise<SendAnswer>
  replyTo?: ReplyPreview | null | undefined
  editing?: EditTarget | null | undefined
  /** Otherwise Shift+Enter sends. */
  enterToSend?: boolean
  /** Why nothing can be written here. */
  disabledReason?: string | undefined
  /** Why sending has to wait. */
  sendHold?: string | undefined
}

export type SendAnswer =
  | { ok: true }
  | Pick<CommandAnswer & { ok: false }, 'ok' | 'code' | 'message'>

export interface ReplyPreview {
  messageId: string
  senderName: string
  text: string
}

export type MessageInputEvents = {
  'cancel-reply': []
  /** The last own message is to be edited. */
  'edit-last': []
  'edit-submit': [messageId: string, text: string, format?: MessageFormat]
  'cancel-edit': []
  /** Words for the person: this could not be taken. */
  'file-error': [text: string]
}
