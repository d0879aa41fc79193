import type { MessageRow } from '@/chat/lists/chat-message-cache'
import type { CommandAnswer } from '@/client/contract/types'
import type { PickedFile } from '@/files/describe/picked-file'
import type { MessageFormat } from '@/protocol/types'
import type { DefaultedSettings } from '@/storage/settings/registry'
import type { EditTarget } from '@/stores/drafts'
import type { CallWidget } from './calls/fold-calls'

// Props and events of the timeline's components and the composer. Components re-emit their
// children's events unchanged, and the main screen handles them.

/** Returns the display name for an avatar id or DID. */
export type GetUserName = (id: string | undefined, fallback?: string) => string
/** Returns a user's picture as base64 JPEG, without a `data:` prefix. */
export type GetUserImage = (id: string | undefined) => string | undefined

/** Props shared by the message list and its rows. */
export interface TimelineProps {
  chatId: string
  /** Our own messages have either this id or `currentUserDid` as their sender. */
  currentUserId?: string | undefined
  currentUserDid?: string | undefined
  getUserName: GetUserName
  getUserImage: GetUserImage
  /** Show the sender's picture beside other people's messages. */
  showAvatarBubble?: boolean
  isCreator?: boolean
  showDeleted?: boolean
  showTimestamps?: boolean
  /** "column" draws all messages on one side, without bubbles. */
  layout?: 'bubbles' | 'column' | undefined
  /** Search words to mark in the texts. */
  highlightQuery?: string | undefined
  /** Set if the chat was created without reactions. */
  reactionsOff?: boolean | undefined
  /** Whether the user can call in this chat. */
  canCall?: boolean | undefined
}

/** Props of `MessageList`, the timeline of one chat. */
export interface MessageListProps extends TimelineProps {
  unreadCount?: number
  /** Set for the inactive pane of a split view, which leaves page-wide keys to the active one. */
  isInactive?: boolean
  /** The message to scroll to when the chat opens. */
  openAtMessageId?: string | undefined
  /** Set while the chat's first events are still missing. Nothing is marked as read until then. */
  assemblyMissing?: string | undefined
  /**
   * Set while the members may refuse to send history: until they have let the user in, or the user's new
   * hot key has arrived on this device, and after a removal.
   */
  mayBeRefused?: boolean
}

export type FileAction =
  | 'file-download'
  | 'file-cancel-download'
  | 'file-open'
  | 'file-save'
  | 'file-share'
  | 'file-reveal'
  | 'file-open-in'
  | 'file-install'
  | 'file-delete'
  | 'file-info'
  | 'file-attach-part'
  | 'file-set-ringtone'
  | 'preview-image'

/** What the user wants done with one file, or with all files of a message. */
export type FileRequest = { chatId: string } & (
  | { action: FileAction; fileId: string }
  | { action: 'download-all' | 'save-all'; fileIds: readonly string[] }
)

/** The actions of a message's menu that the main screen carries out. */
export type MessageActionEvents = {
  'request-edit': [messageId: string, text: string]
  'delete-message': [messageId: string]
  /** `quote` is set when the user quoted part of the message. */
  reply: [message: MessageRow & { quote?: string }]
  forward: [message: MessageRow]
  'file-request': [request: FileRequest]
  'toggle-reaction': [messageId: string, emoji: string]
}

export type MessageListEvents = MessageActionEvents & {
  'click-username': [avatarId: string]
  /** The user wants to return a missed call. */
  'call-back': []
}

/** Methods that `MessageList` exposes to its parent. */
export interface MessageListHandle {
  jumpToMessage(messageId: string): Promise<boolean>
  /** Brings a message, or one of its files, into view unless it is fully visible already. */
  revealMessage(messageId: string, fileId?: string): Promise<boolean>
  scrollToBottom(): void
  /** Goes to a message being sent, unless it answers one that is a screen or more above it. */
  showOwnMessage(isReply: boolean): void
}

/**
 * Props of `MessageItem`, one timeline row. Read tracking and highlighting are done by the list.
 */
export interface MessageItemProps extends TimelineProps {
  message: MessageRow
  /** Increases whenever the message changes. */
  messageVersion: number
  senderName: string
  senderImage?: string | undefined
  senderDid?: string | undefined
  /** Show the sender's name. Set on the first row of a group. */
  showUsername?: boolean
  /** The gap to the previous row of the same sender. */
  spacingClass: SpacingClass
  /** The consecutive joins that this row shows together. */
  joinGroup?: readonly JoinedPerson[] | undefined
  /** The call that a row of type "call" shows. */
  callWidget?: CallWidget | undefined
}

export type SpacingClass = 'msg-grouped-tight' | 'msg-grouped-medium' | ''

export interface JoinedPerson {
  avatarId: string
  avatarName: string
}

export type MessageItemEvents = Pick<
  MessageListEvents,
  'click-username' | 'toggle-reaction' | 'file-request' | 'call-back'
> & {
  'scroll-to-message': [messageId: string]
}

/** Props of `MessageInput`, the composer. */
export interface MessageInputProps {
  chatId?: string | undefined
  currentUser?: { id: string; name: string; avatar?: string | undefined } | null | undefined
  /** Show the current identity's picture before the field. */
  showAvatarChip?: boolean
  /** Sends a text. If that fails, the composer puts the text back into its chat's draft. */
  onSend: (text: string, format?: MessageFormat) => Promise<SendResult>
  /** Takes files for sending to a chat. Resolves with whether any of them were sent. */
  onFilesSelect?: ((files: PickedFile[], chatId: string) => Promise<boolean>) | undefined
  attachSide?: DefaultedSettings['attachButtonSide'] | undefined
  replyTo?: ReplyPreview | null | undefined
  editing?: EditTarget | null | undefined
  /** Whether Enter sends. If false, Ctrl+Enter or Cmd+Enter does. */
  enterToSend?: boolean
  /** The format of sent texts. By default it is detected from each text. */
  composerFormat?: DefaultedSettings['composerFormat'] | undefined
  /** Disables the composer and is shown as the reason. */
  disabledReason?: string | undefined
  /** Blocks sending for now, and is shown as the reason if the user tries. */
  sendHold?: string | undefined
  /** What the record button records. */
  recordMode?: DefaultedSettings['recordMode'] | undefined
}

export type SendResult =
  | { ok: true }
  | Pick<CommandAnswer & { ok: false }, 'ok' | 'code' | 'message'>

export interface ReplyPreview {
  messageId: string
  senderId?: string | undefined
  senderName: string
  text: string
}

export type MessageInputEvents = {
  'avatar-click': []
  'cancel-reply': []
  /** The user wants to edit their last message. */
  'edit-last': []
  'edit-submit': [messageId: string, text: string, format?: MessageFormat]
  'cancel-edit': []
  /** The input was rejected. Carries the error message to show. */
  'file-error': [text: string]
  /** A recording is about to be sent to the chat in which it began. */
  'recording-send': [chatId: string]
  'record-mode-change': [mode: DefaultedSettings['recordMode']]
  'sticker-select': [packChatId: string, stickerId: string]
  'create-pack': []
  'import-pack': []
}
