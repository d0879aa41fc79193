import type { KeyRegistry } from '../../protocol/chat-facts'
import type { ClassFields, InviteMode, ProtocolEvent } from '../../protocol/types'
import type { ChatRow, FieldClock, SeatRow } from '../../storage/schema'

/** A member's seat in a chat, as the database keeps it. */
export type Seat = SeatRow

/** What the engine answers about one membership message. */
export interface MembershipResult {
  /** False only for messages of other kinds. */
  handled: boolean
  /** Applied, or nothing more is needed for it. */
  accepted: boolean
  reason?: string
  /** More of the chat may still arrive and make it acceptable. */
  retryable?: boolean
}

export interface SeatClosing {
  leftAt: Date
  reason: 'left' | 'removed'
  removedBy?: string
  bound?: boolean
}

/** A logged event that may prove hot keys, opened. */
export interface KeyProofEvent {
  id: string
  meta: ProtocolEvent
}

/** Where the engine reads and writes what it decides about. */
export interface MembershipStorage {
  /** The active seat of a DID, else the newest closed one. */
  findIntroductionByDid(chatId: string, did: string): Promise<Seat | undefined>
  /** The active seat under an avatar id or a DID. */
  findActiveIntroductionByAvatarId(chatId: string, id: string): Promise<Seat | undefined>
  addIntroduction(seat: Seat): Promise<void>
  updateIntroduction(id: string, patch: Partial<Seat>): Promise<void>
  /** Closes all seats of a DID; a removal leaves the chat owing a new key in the same step. */
  deactivateIntroduction(chatId: string, did: string, closing: SeatClosing): Promise<void>
  getActiveIntroductions(chatId: string): Promise<Seat[]>
  /** The logged genesis that fits the chat's id, else the first one that can be read; as JSON text. */
  getGenesisEnvelope(chatId: string): Promise<string | undefined>
  updateChatMetadata(chatId: string, patch: Partial<ChatRow>): Promise<void>
  getChatInviteState(chatId: string): Promise<ChatInviteState | undefined>
  getClassDeclarations(chatId: string): Promise<ClassFields[]>
  addClassDeclaration(chatId: string, declaration: ClassFields): Promise<void>
  listKeyProofEnvelopes(chatId: string, seen: KeyRegistry['seen']): Promise<KeyProofEvent[]>
  getChatMetadataClock(chatId: string): Promise<ChatMetadataClock | undefined>
}

export interface ChatInviteState {
  inviteMode?: InviteMode
  /** Milliseconds. */
  changedAt?: number
  changedBound?: boolean
}

/** Which change last set each of these fields. */
export interface ChatMetadataClock {
  name?: FieldClock
  avatar?: FieldClock
  pictureFile?: FieldClock
}
