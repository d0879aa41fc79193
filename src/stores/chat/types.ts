import type { ClassAuditReport } from '@/chat/membership/audit'
import type { OwnInvitation } from '@/chat/send/invites'
import type { ChatState } from '@/chat/chat-state'
import type { ContractClient, OlderEdge } from '@/client/contract/types'
import type { AvatarRow } from '@/storage/schema'
import type { ChatType, EncryptionMode, InviteMode } from '@/protocol/types'
import type { FeedIntent } from '../feed-intent'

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
  /** Rejects if no invite can be encrypted for this person, because their cold key is unknown. */
  requireColdKey(did: string): Promise<void>
  /**
   * Joins the direct chat that this person has offered, even if the user declined it. Returns its id,
   * or undefined if there is no such offer.
   */
  acceptOfferOf(did: string): Promise<string | undefined>
  /**
   * Updates the contacts' names and common chats from their seats. Returns false if the seats are
   * unknown here, as behind a local node.
   */
  updateContacts(
    identity: Pick<AvatarRow, 'id' | 'did'>,
    changedChats?: readonly string[],
  ): Promise<boolean>
  /** Restarts the services as another identity. */
  switchAvatar(avatarId: string): Promise<void>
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

/** The text "stickers.refused." plus the code tells the user why a sticker was not sent. */
export type StickerSendOutcome =
  | { ok: true }
  | { ok: false; reason: string; code?: 'no-chat' | 'pack-missing' | 'sticker-missing' }

export interface FileSendOutcome {
  sentCount: number
  /** The error of each file that was not sent. */
  errors: string[]
  /** The names of the same files. */
  unsent: string[]
}

export interface VoiceMessage {
  blob: Blob
  mimeType: string
  duration: number
  waveform: readonly number[]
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
