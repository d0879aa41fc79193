import type { ComputedRef } from 'vue'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import type { ClassAuditReport } from '@/chat/membership/audit'
import type { OwnInvitation } from '@/chat/send/invites'
import type { ChatState } from '@/chat/chat-state'
import type {
  ChatRow,
  CommandAnswer,
  CommandParams,
  CommandValues,
  ConnectionValue,
  ContractClient,
  OlderEdge,
  PoolEntry,
} from '@/client/contract/types'
import type { AvatarRow } from '@/storage/schema'
import type { ChatType, EncryptionMode, InviteMode, MessageFormat } from '@/protocol/types'
import type { MutePreset } from '@/protocol/time'
import type { PickedFile } from '@/files/describe/picked-file'
import type { DownloadOptions } from '@/files/service/downloads'
import type { OnProgress } from '@/files/service/file-download'
import type { FeedIntent } from '../feed-intent'
import type { FileRecord } from '../files/file-record'
import type { SendFilesOptions } from '../files/ports'
import type { SendingState } from './sending-state'

// ── Dependencies ──

/** Dependencies of the chat store. Tests pass their own. */
export interface ChatStoreDeps {
  contract: ContractClient
  /** The page's in-memory chat state, which the engine also writes to. */
  state: ChatState
  /** Lazily loads the engine operations that the client contract does not cover. */
  engine: () => Promise<ChatEngine>
  /** Starts watching the members of the chat on screen. */
  loadParticipants: (chatId: string) => void
}

/** The engine operations needed to open a chat. */
export interface ChatEngine {
  /** Starts the identity's services unless they are already running. */
  ready(avatarId: string): Promise<void>
  /**
   * Loads the chat's stored history, then syncs it with other members. Resolves when both are done.
   */
  open(chatId: string, identity: Pick<CurrentUser, 'id' | 'name'>): Promise<void>
  close(chatId: string): void
  /** Closes a chat that was left or erased, and drops its sync state and its route. */
  forget(chatId: string): Promise<void>
  /** Restarts the services as another identity. */
  switchAvatar(avatarId: string, name: string): Promise<void>
  reissueJoinProof(chatIds: readonly string[]): Promise<ClassAuditReport | undefined>
  inviteOwnAvatar(chatId: string, avatarId: string): Promise<OwnInvitation>
  /** Makes this the chat that the opening status reports on. */
  focus(chatId: string): void
  /** Loads the user's read position. A chat that has none is marked as read. */
  loadCursor(chatId: string): Promise<void>
  subscribe(chatId: string): void
  loadMembers(chatId: string): Promise<void>
  /** Subscribes to these chats on their relays and syncs their history. */
  follow(chatIds: readonly string[]): void
  introduce(avatar: AvatarRow, chatId: string, invite?: JoinInvite): Promise<void>
  /** Rejects with a `StickerSendRefusal` if the sticker is not in an installed pack. */
  sendSticker(packId: string, stickerId: string, chatId: string): Promise<string>
  /** Sends the identity's stored name, picture and language to a chat in which it has a seat. */
  announceProfile(avatarId: string, chatId: string): Promise<void>
  /**
   * Housekeeping after a chat has opened: finishes interrupted joins and erases expired history.
   */
  runHousekeeping(chatId: string, avatarId: string): Promise<void>
}

/** The invite that entitles an identity to join a chat. */
export interface JoinInvite {
  inviteToken?: string
  inviterDid?: string
}

// ── State ──

/** The chat in the main pane. The object is replaced, never mutated. */
export interface OpenChat {
  id: string
  name: string
  type: ChatType
  /** Whether `type` is confirmed rather than a default. */
  formKnown: boolean
  avatar?: string | undefined
  pictureFile?: string | undefined
  encryptionMode?: EncryptionMode | undefined
  inviteMode?: InviteMode | undefined
}

/** The identity that the user is currently acting as. */
export interface CurrentUser {
  /** The local avatar id, used as the sender id of messages written on this device. */
  id: string
  did: string
  name: string
  /** Base64 JPEG without a `data:` prefix. */
  avatar?: string | undefined
}

/**
 * The range of a chat's history that the timeline loads. Without an anchor, it is the newest rows.
 */
export interface TimelineWindow {
  limit: number
  /** Id of the message to centre the window on. */
  around?: string | undefined
  /** Time to centre the window on, in microseconds. */
  aroundTs?: number | undefined
}

/** Identifies the window request whose rows the message list currently shows. */
export interface TimelineAnswer {
  chatId: string
  win: number
  intent: FeedIntent
}

export type WindowOutcome = 'answered' | 'superseded' | 'timeout'

/**
 * Who moved the window: the user or the app. A move by the user holds until the chat is reopened.
 */
export type WindowMoveOrigin = 'человек' | 'автоматика'

/** The reason why a timeline has no older messages to show. */
export interface TimelineEdge {
  code?: OlderEdge | undefined
  /** Number of messages that could not be read. */
  unreadable: number
}

export interface TimelineFill {
  done: number
  total: number
}

type Ask<Name extends keyof CommandParams> = (
  params: CommandParams[Name],
) => Promise<CommandAnswer<CommandValues[Name]>>

// ── Public interface ──

/**
 * The chat store's state and actions. `useChatStore` unwraps the refs, so screens omit `.value`.
 */
export interface ChatStore
  extends
    ChatActions,
    ChatListMembers,
    FileStoreActions,
    ChatOpeningActions,
    TimelineMembers,
    ReadMarkActions,
    SendingActions {
  /** The underlying client, for commands and views that the store does not wrap. */
  facade: ContractClient
  connectionSnapshot: ComputedRef<ConnectionValue>
  isConnected: ComputedRef<boolean>
  poolsSnapshot: ComputedRef<{ pools: readonly PoolEntry[] }>
  /** All pools but the one that holds the account's mailbox and storage chat. */
  userPools: ComputedRef<readonly PoolEntry[]>
  addPoolRecord: Ask<'pool.add'>
  updatePoolRecord: Ask<'pool.update'>
  removePoolRecord: Ask<'pool.remove'>
  poolKeyOf: Ask<'pool.key'>

  createChat: Ask<'chat.create'>
  describeInvite: Ask<'invite.describe'>
  joinByInvite: Ask<'chat.join'>
  createInvite: Ask<'invite.create'>

  /** Makes the engine act as another identity, and reconnects to the open chat. */
  switchAvatar: (avatar: Pick<CurrentUser, 'id' | 'name'>) => Promise<void>
  /** Repairs chats from old versions whose joins or class the members would reject. */
  reissueJoinProof: ChatEngine['reissueJoinProof']
  /** What the last `reissueJoinProof` found. */
  legacyMigrationReport: ComputedRef<ClassAuditReport | null>
  /** Invites another of the user's identities into a chat, if the current one may invite. */
  inviteOwnAvatar: (chatId: string, avatarId: string) => Promise<OwnInvitation>
  /** Closes a chat that was left or erased, and drops its pane, draft and cached data. */
  forgetChatLocally: (chatId: string) => void
  /** Returns an unsubscribe function. */
  onChatForgotten: (listener: (chatId: string) => void) => () => void
}

/** The actions on whole chats. Those that return no answer reject with the refusal's message. */
export interface ChatActions {
  /** Leaves a chat, and forgets it on this page even if the command is refused. */
  leaveChat: (chatId: string) => Promise<CommandAnswer>
  returnToChat: (chatId: string) => Promise<CommandAnswer>
  /** Erases a chat that the user has left or was removed from. */
  purgeChat: (chatId: string) => Promise<CommandAnswer>
  blockChat: (chatId: string) => Promise<CommandAnswer>
  unblockChat: (chatId: string) => Promise<CommandAnswer>
  setChatPinned: (chatId: string, pinned: boolean) => ReturnType<Ask<'chat.pin'>>
  /** `mute` is a preset, or the end of the mute in milliseconds. */
  setChatMute: (chatId: string, mute: MutePreset | number) => Promise<void>
  rotateChatKey: (chatId: string, reason?: string) => Promise<void>
}

interface ChatListMembers {
  rowOf: (chatId: string | undefined) => ChatRow | undefined
  /** Returns the nickname of one of the current identity's contacts, by DID or avatar id. */
  contactNickname: (id: string) => string | undefined
  /** All chats, including system chats and sticker packs. */
  allChats: ComputedRef<readonly ChatRow[]>
  chats: ComputedRef<readonly ChatRow[]>
  chatsSnapshotSeen: ComputedRef<boolean>
  /** Resolves when the chat list has first loaded. */
  chatsReady: Promise<void>
  /**
   * Whether a chat can be opened or must be joined first; "wait" until the chat list has loaded.
   */
  joinDecisionFor: (chatId: string | undefined) => 'join' | 'wait' | 'open'
}

export interface ChatOpeningActions {
  currentUser: ComputedRef<CurrentUser | null>
  currentUserDid: ComputedRef<string | null>
  currentChat: ComputedRef<OpenChat | null>

  /**
   * Opens a chat in the main pane. Rejects with a user-facing message if the chat is not on this
   * device. Other failures are reported through the opening status.
   */
  connectToChat: (
    avatarId: string,
    chatId: string,
    avatarName: string,
    options?: { restart?: boolean },
  ) => Promise<void>
  /** Like `connectToChat`, but does nothing if the chat is already open. */
  selectChat: (chatId: string, avatarId?: string, avatarName?: string) => Promise<void>
  /** Opens a chat that is shown beside the open chat, without making it the open one. */
  openChatPassive: (chatId: string) => Promise<void>
  /** Starts a new visit of a chat on screen, so that the messages unread right now count as new. */
  reopenChat: (chatId: string) => void
  /** Joins the chat unless the identity already has a seat in it. */
  ensureIntroduced: (avatar: AvatarRow, chatId: string, invite?: JoinInvite) => Promise<void>
  /** Announces the current identity again in a chat, so that its new picture reaches the members. */
  updateAvatarImageInChat: (chatId: string) => Promise<void>
  /** Frees the cached data of a chat that is no longer displayed. */
  releaseChatView: (chatId: string) => Promise<void>

  /**
   * Whether this visit's read position is known, so that the "new messages" divider can be drawn.
   */
  visitSnapshotReady: (chatId: string) => boolean
  /** Whether the user has moved the timeline during this visit. */
  personPlaced: (chatId: string) => boolean
}

interface TimelineMembers {
  /** The messages of the open chat. Unchanged rows keep their object identity. */
  messages: ComputedRef<readonly MessageRow[]>
  isLoadingMessages: ComputedRef<boolean>
  timelineFillOf: (chatId: string) => TimelineFill | null
  timelineEdgeOf: (chatId: string) => TimelineEdge | null

  /** Returns the window of a chat that is open or shown in a pane, or else undefined. Reactive. */
  windowOf: (chatId: string) => ChatWindow | undefined

  /** Turns older stored events into timeline rows and returns how many were added. */
  materializeOlder: (chatId: string, before: string, limit: number) => Promise<number>
  /** Requests older history from other members and returns whether anyone was asked. */
  fetchHistory: (chatId: string) => Promise<boolean>
}

/** The loaded range of one chat's history. Methods that move it return the new window's number. */
export interface ChatWindow {
  timelineWindow: ComputedRef<TimelineWindow>
  timelineAnswer: ComputedRef<TimelineAnswer | null>

  /** Requests a window and returns its number, which is the current one if nothing changed. */
  requestWindow: (window: TimelineWindow, intent?: FeedIntent) => number
  /**
   * Waits until window `win` is shown. `keep` decides whether a newer window is acceptable too.
   * Never rejects.
   */
  waitForWindowAnswer: (
    win: number,
    timeoutMs: number,
    keep?: (window: TimelineWindow) => boolean,
  ) => Promise<WindowOutcome>
  growTimelineWindow: (placer?: WindowMoveOrigin) => number
  /**
   * Loads the rows beyond the window's first or last row, `edgeId`. Grows the window, or re-centres
   * it on that row once it has its maximum size.
   */
  growPaneWindow: (edgeId: string, placer?: WindowMoveOrigin) => number
  anchorTimelineWindow: (messageId: string, intent?: FeedIntent) => number
  /** Centres the window on a time in microseconds. Returns null unless the time is positive. */
  anchorTimelineWindowAtTime: (micros: number) => number | null
  /** Moves the window back to the newest rows. */
  resetTimelineWindow: () => number
}

export interface ReadMarkActions {
  /** Returns the chat's read position as an order key, in microseconds. */
  readMarkFor: (chatId: string) => number
  /** Returns the chat's unread count, or undefined if the chat is not in the list yet. */
  ownerUnread: (chatId: string) => number | undefined
  /** Marks everything up to this order key as read. `source` is used for logging. */
  markReadUpTo: (chatId: string, markTs: number | undefined, source: string) => void
  /** Marks the whole chat as read at the user's request, whether or not it is on screen. */
  markChatReadByPerson: (chatId: string) => void
  /** Queues a read receipt for a message that has been in view. */
  markMessageSeen: (messageId: string, chatId?: string, force?: boolean) => void
}

export interface SendingActions {
  /**
   * Sends a message; sends within one chat run in order. A refusal is returned for the caller to
   * show.
   */
  sendMessage: (
    text: string,
    replyToId?: string,
    format?: MessageFormat,
    quote?: string,
    chat?: string,
  ) => Promise<CommandAnswer<{ messageId: string }>>
  /**
   * Rejects with the refusal's message if the command is refused, as does `deleteMessage`. Pass the
   * chat if another one may be open by now: a message that is not loaded is looked for in that one.
   */
  editMessage: (
    messageId: string,
    text: string,
    format?: MessageFormat,
    chat?: string,
  ) => Promise<void>
  deleteMessage: (messageId: string, chat?: string) => Promise<void>
  /** Forwards a message to another chat. A refusal is returned for the caller to show. */
  forwardMessage: (
    message: Pick<MessageRow, 'id' | 'chatId'>,
    toChat: string,
  ) => Promise<CommandAnswer<{ messageId: string }>>
  /** Sends a sticker of an installed pack, by default to the open chat. Never rejects. */
  sendSticker: (packId: string, stickerId: string, chat?: string) => Promise<StickerSendOutcome>
  /** Resolves with undefined if the message's chat is unknown, as does `removeReaction`. */
  addReaction: (messageId: string, emoji: string) => Promise<CommandAnswer | undefined>
  removeReaction: (messageId: string, emoji: string) => Promise<CommandAnswer | undefined>
}

/** The text "stickers.refused." plus the code tells the user why a sticker was not sent. */
export type StickerSendOutcome =
  | { ok: true }
  | { ok: false; reason: string; code?: 'no-chat' | 'pack-missing' | 'sticker-missing' }

export interface FileSendOutcome {
  sentCount: number
  /** The error of each file that was not sent. */
  errors: string[]
}

/** A recorded video note. Its `thumb` is a JPEG in base64. */
export interface VideoNote {
  blob: Blob
  mimeType: string
  duration: number
  width: number
  height: number
  thumb?: string | undefined
  shape: { name: string; path: string }
}

/** The actions on files. Unless a chat is given, a file's chat is the one in its record. */
export interface FileStoreActions {
  /** The progress of the open chat's outgoing files. */
  sendingState: ComputedRef<SendingState | null>
  /** Resolves once the files are accepted, before they are stored. See `fileSendOutcome`. */
  sendFilesTo: (
    chat: string,
    files: readonly PickedFile[],
    text?: string,
    options?: SendFilesOptions,
  ) => ReturnType<Ask<'file.send'>>
  /** Like `sendFilesTo`, and by default to the open chat. */
  sendFiles: (
    files: readonly PickedFile[],
    text?: string,
    options?: SendFilesOptions,
    chat?: string,
  ) => ReturnType<Ask<'file.send'>>
  /** Sends one file to the open chat. Returns its id, or undefined if it was refused. */
  sendFile: (file: File, text?: string) => Promise<string | undefined>
  /** Resolves when each of the accepted files has been sent or has failed. */
  fileSendOutcome: (chat: string, fileIds: readonly string[]) => Promise<FileSendOutcome>
  /**
   * These send a recording, by default to the open chat. They resolve once it is stored and will
   * reach the chat by itself, and reject if it is refused or cannot be stored.
   */
  sendVoiceMessage: (
    bytes: Blob,
    duration: number,
    waveform: readonly number[],
    mime: string,
    chat?: string,
  ) => Promise<void>
  sendVideoNote: (note: VideoNote, chat?: string) => Promise<void>
  /** Sends subtitles or an audio track, and then links them to a file that was sent earlier. */
  attachPartTo: (
    chat: string,
    ofFileId: string,
    file: PickedFile,
    part: { kind: string; lang?: string | undefined },
  ) => Promise<CommandAnswer<unknown>>

  getFileMetadata: (fileId: string, chatId?: string) => Promise<FileRecord | undefined>
  downloadFile: (fileId: string, onProgress?: OnProgress, chat?: string) => Promise<Blob>
  /** Downloads a file unless it is complete, without keeping its bytes in memory. */
  ensureFileHere: (fileId: string, chat?: string, options?: DownloadOptions) => Promise<void>
  fetchFile: Ask<'file.download'>
  /** Replaces the tags that users have entered for a file. Blank fields are left out. */
  editFileInfo: (fileId: string, fields: Record<string, string>) => ReturnType<Ask<'file.info'>>
  /** Deletes a file for all members. Rejects if the command is refused. */
  deleteFile: (fileId: string) => Promise<void>
}
