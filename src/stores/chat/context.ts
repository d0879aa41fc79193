import type { ComputedRef } from 'vue'
import type { MessageRow } from '@/chat/lists/list'
import type { ChatState } from '@/chat/state'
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
import type { FeedIntent } from '../intent'

// ── What the store is made of ──

/** What the store works on. A test gives its own. */
export interface ChatStoreParts {
  contract: ContractClient
  /** What the page remembers of its chats; the engine writes it too. */
  state: ChatState
  /** The part of the engine that the contract does not tell of. It arrives late. */
  engine: () => Promise<ChatEngine>
  /** Follows who belongs to the chat on screen. */
  loadParticipants: (chatId: string) => void
}

/** What opening a chat asks of the engine. */
export interface ChatEngine {
  /** Starts the identity's services, unless they are up. */
  ready(avatarId: string): Promise<void>
  /** Shows what is stored, then what the members know. Settles when that is done. */
  open(chatId: string, identity: Pick<CurrentUser, 'id' | 'name'>): Promise<void>
  close(chatId: string): void
  /** The opening status speaks of this chat from now on. */
  focus(chatId: string): void
  /** Loads the own read position; a chat without one counts as read. */
  loadCursor(chatId: string): Promise<void>
  /** Lets relays deliver these chats, and fetches what their members have. */
  follow(chatIds: readonly string[]): void
  introduce(avatar: AvatarRow, chatId: string, invite?: JoinInvite): Promise<void>
  /** Once the chat is open: finishes a join that was cut short, erases what is kept no longer. */
  tidy(chatId: string, avatarId: string): Promise<void>
}

/** What lets an identity into a chat. */
export interface JoinInvite {
  inviteToken?: string
  inviterDid?: string
}

// ── What it holds ──

/** The chat in the main pane. Replaced as a whole. */
export interface OpenChat {
  id: string
  name: string
  type: ChatType
  /** Its form is certain. */
  formKnown: boolean
  avatar?: string | undefined
  pictureFile?: string | undefined
  encryptionMode?: EncryptionMode | undefined
  inviteMode?: InviteMode | undefined
}

/** The identity that the person speaks with. */
export interface CurrentUser {
  /** The avatar's id: own messages made on this device name it as their sender. */
  id: string
  did: string
  name: string
  /** Bare base64 JPEG. */
  avatar?: string | undefined
}

/** The part of a chat's history that the timeline holds. Without an anchor, the newest rows. */
export interface TimelineWindow {
  limit: number
  /** Message id. */
  around?: string | undefined
  /** Microseconds. */
  aroundTs?: number | undefined
}

/** The window that the list shows now. */
export interface TimelineAnswer {
  chatId: string
  win: number
  intent: FeedIntent
}

export type WindowOutcome = 'answered' | 'superseded' | 'timeout'

/** Who moves the window: what a person did holds until the chat is opened again. */
export type Placer = 'человек' | 'автоматика'

/** Why a timeline shows nothing older. */
export interface TimelineEdge {
  code?: OlderEdge | undefined
  /** Messages that could not be read. */
  unreadable: number
}

export interface TimelineFill {
  done: number
  total: number
}

type Ask<Name extends keyof CommandParams> = (
  params: CommandParams[Name],
) => Promise<CommandAnswer<CommandValues[Name]>>

// ── What screens see ──

/** All members of the store. Screens get them from `useChatStore`, without `.value`. */
export interface ChatStore
  extends ChatListMembers, OpeningMembers, TimelineMembers, ReadingMembers, SendingMembers {
  /** For what has no member here. */
  facade: ContractClient
  connectionSnapshot: ComputedRef<ConnectionValue>
  isConnected: ComputedRef<boolean>
  poolsSnapshot: ComputedRef<{ pools: readonly PoolEntry[] }>

  createChat: Ask<'chat.create'>
  describeInvite: Ask<'invite.describe'>
  joinByInvite: Ask<'chat.join'>
  createInvite: Ask<'invite.create'>
}

interface ChatListMembers {
  /** As the contract gives them: system chats and sticker packs are among them. */
  allChats: ComputedRef<readonly ChatRow[]>
  chats: ComputedRef<readonly ChatRow[]>
  chatsSnapshotSeen: ComputedRef<boolean>
  /** Settles with the first list. */
  chatsReady: Promise<void>
  /** "wait": no list has come yet. */
  joinDecisionFor: (chatId: string | undefined) => 'join' | 'wait' | 'open'
}

export interface OpeningMembers {
  currentUser: ComputedRef<CurrentUser | null>
  currentUserDid: ComputedRef<string | null>
  currentChat: ComputedRef<OpenChat | null>

  /**
   * Opens a chat in the main pane. Rejects, with words for the person, when this device has no such
   * chat. Other failures are told by the opening status.
   */
  connectToChat: (
    avatarId: string,
    chatId: string,
    avatarName: string,
    options?: { restart?: boolean },
  ) => Promise<void>
  /** The same, unless the chat is open. */
  selectChat: (chatId: string, avatarId?: string, avatarName?: string) => Promise<void>
  /** The open chat was chosen again: what is unread now is new. */
  reopenChat: (chatId: string) => void
  /** Joins the chat, unless the identity sits there. */
  ensureIntroduced: (avatar: AvatarRow, chatId: string, invite?: JoinInvite) => Promise<void>
  /** Lets go of what the page remembers of a chat that nobody looks at. */
  releaseChatView: (chatId: string) => void

  /** The read position of the present visit is known: the line above new messages can be drawn. */
  visitSnapshotReady: (chatId: string) => boolean
  /** The person has moved the timeline during this visit. */
  personPlaced: (chatId: string) => boolean
}

interface TimelineMembers {
  /** The open chat's list. Rows that did not change stay the same objects. */
  messages: ComputedRef<readonly MessageRow[]>
  isLoadingMessages: ComputedRef<boolean>
  timelineFillOf: (chatId: string) => TimelineFill | null
  timelineEdgeOf: (chatId: string) => TimelineEdge | null

  timelineWindow: ComputedRef<TimelineWindow>
  timelineWindowAtMax: ComputedRef<boolean>
  timelineAnswer: ComputedRef<TimelineAnswer | null>
  /** Answers carry the number of their window. */
  windowAnswersKnown: ComputedRef<boolean>

  /** Answers the number of the window, which is the present one when nothing changes. */
  requestWindow: (window: TimelineWindow, intent?: FeedIntent) => number
  /** `keep` says whether a later window serves as well. Never rejects. */
  waitForWindowAnswer: (
    win: number,
    timeoutMs: number,
    keep?: (window: TimelineWindow) => boolean,
  ) => Promise<WindowOutcome>
  growTimelineWindow: (step?: number, placer?: Placer) => number
  /** Centres a full window on its oldest row; false while it can still grow. */
  shiftTimelineWindowOlder: (messageId: string, placer?: Placer) => boolean
  /** The same on its newest row. */
  shiftTimelineWindowNewer: (messageId: string, placer?: Placer) => boolean
  anchorTimelineWindow: (messageId: string, intent?: FeedIntent) => number
  /** Back to the newest rows. */
  resetTimelineWindow: () => number
  /** Makes older rows of stored history; answers how many. */
  materializeOlder: (chatId: string, before: string, limit: number) => Promise<number>
  /** Asks the members for older history; answers whether anybody was asked. */
  fetchHistory: (chatId: string) => Promise<boolean>
}

export interface ReadingMembers {
  /** Order keys, in microseconds. */
  readMarkFor: (chatId: string) => number
  /** Nothing while the chat list does not tell. */
  ownerUnread: (chatId: string) => number | undefined
  /** All up to this order key was in view. `source` is for the log. */
  markReadUpTo: (chatId: string, markTs: number | undefined, source: string) => void
  /** The message was in view: its author is told. */
  markMessageSeen: (messageId: string, chatId?: string, force?: boolean) => void
}

export interface SendingMembers {
  /** One after the other in each chat. A refusal is an answer, and the caller's to show. */
  sendMessage: (
    text: string,
    replyToId?: string,
    format?: MessageFormat,
    quote?: string,
    chat?: string,
  ) => Promise<CommandAnswer<{ messageId: string }>>
  /** Rejects with the words of a refusal, as does `deleteMessage`. */
  editMessage: (messageId: string, text: string, format?: MessageFormat) => Promise<void>
  deleteMessage: (messageId: string) => Promise<void>
}
