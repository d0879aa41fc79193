import { omitNullish } from '@/base/values'
import type { ClassFields, MessageView } from '@/protocol/types'
import type { AccessChange, ChatRow, FieldClock } from '@/storage/schema'
import type { ParticipantInvited, StoreEventPayloads } from '../event-store'
import type { ChatFacts, ChatFactsSource } from './facts'
import type { Seat, SeatPatch } from './seats'

/** The membership engine's result for one message. */
export interface MembershipResult extends MembershipVerdict {
  /** False if the message is not a membership message. */
  handled: boolean
}

export interface MembershipVerdict {
  /** True if the message was applied or needs no further action. */
  accepted: boolean
  reason?: string
  /** Set if the message may become acceptable once more of the chat has arrived. */
  retryable?: true
}

export interface MembershipRefusal extends MembershipVerdict {
  accepted: false
  reason: string
}

export const ACCEPTED: MembershipVerdict = { accepted: true }
export const refuse = (reason: string): MembershipRefusal => ({ accepted: false, reason })
export const defer = (reason: string): MembershipRefusal => ({ ...refuse(reason), retryable: true })

export interface SeatClosing {
  leftAt: Date
  reason: 'left' | 'removed'
  removedBy?: string | undefined
  bound?: boolean | undefined
  /**
   * When a removal made on another device arrived here (ms). That device gets some time to rotate
   * the key first.
   */
  receivedAt?: number
}

/** For each metadata field, the clock of the change that last set it. */
export interface ChatMetadataClock {
  name?: FieldClock | undefined
  avatar?: FieldClock | undefined
  pictureFile?: FieldClock | undefined
}

type WrittenChatField =
  | 'foundedAt'
  | 'name'
  | 'avatar'
  | 'pictureFile'
  | 'nameClock'
  | 'avatarClock'
  | 'pictureFileClock'
  | 'creatorDid'
  | 'targetDid'
  | 'type'
  | 'encryptionMode'
  | 'inviteMode'
  | 'accessChanges'

/** Changes to a chat row. A field set to undefined is cleared. */
export type ChatPatch = { [Field in WrittenChatField]?: ChatRow[Field] | undefined }

/** The storage that the membership engine reads and writes. */
export interface MembershipStorage extends ChatFactsSource {
  /** Returns the DID's active seat, or else its newest closed one. */
  findIntroductionByDid(chatId: string, did: string): Promise<Seat | undefined>
  /** Returns the active seat that matches an avatar id or a DID. */
  findActiveIntroductionByAvatarId(chatId: string, id: string): Promise<Seat | undefined>
  addIntroduction(seat: Seat): Promise<void>
  updateIntroduction(seat: Seat, patch: SeatPatch): Promise<void>
  /**
   * Closes the seats of a DID. A removal also marks the chat as needing a key rotation, in the same
   * transaction.
   */
  deactivateIntroduction(chatId: string, did: string, closing: SeatClosing): Promise<void>
  /** Whether a logged event came from another device, as opposed to being written on this one. */
  wasReceived(eventId: string): Promise<boolean>
  getActiveIntroductions(chatId: string): Promise<Seat[]>
  updateChatMetadata(chatId: string, patch: ChatPatch): Promise<void>
  /** Returns the latest changes of the invite mode, oldest first. */
  getAccessChanges(chatId: string): Promise<readonly AccessChange[]>
  getClassDeclarations(chatId: string): Promise<ClassFields[]>
  addClassDeclaration(chatId: string, declaration: ClassFields): Promise<void>
  getChatMetadataClock(chatId: string): Promise<ChatMetadataClock | undefined>
}

/** Listeners for seat changes, called after the change is saved. */
export interface MembershipCallbacks {
  onParticipantInvited?(chatId: string, member: ParticipantInvited): void
  /** A closed seat was opened again, or had been opened before the stay that we know of. */
  onParticipantReturned?(chatId: string, entry: StoreEventPayloads['PARTICIPANT_RETURNED']): void
  onParticipantLeft?(chatId: string, exit: StoreEventPayloads['PARTICIPANT_LEFT']): void
  onParticipantRemoved?(chatId: string, exit: StoreEventPayloads['PARTICIPANT_REMOVED']): void
  onSeatKeyChanged?(chatId: string, did: string): Promise<void>
}

/** The dependencies of the membership message handlers. */
export interface MembershipContext {
  readonly storage: MembershipStorage
  readonly facts: ChatFacts
  readonly callbacks: MembershipCallbacks
}

export type MembershipHandler = (
  context: MembershipContext,
  message: MessageView,
) => Promise<MembershipVerdict>

/**
 * Calls `onParticipantInvited` with the seat's current data, which may be less than the event
 * claimed.
 */
export function notifySeatUpdated({ callbacks }: MembershipContext, seat: Seat): void {
  if (!seat.isActive) return
  const { avatarId, avatarImage, avatarImageFile, inviterDid, language, mutedUntil, roles } = seat
  callbacks.onParticipantInvited?.(seat.chatId, {
    participantDid: seat.avatarDid,
    invitedAt: seat.introducedAt,
    // Somebody who is invited again still has their old key, but has not joined yet.
    participantPublicKey: seat.awaitedSince ? '' : seat.hotPublicKey,
    isCreator: Boolean(roles?.includes('creator')),
    avatarId,
    ...omitNullish({
      participantName: seat.avatarName,
      avatarImage,
      avatarImageFile,
      inviterDid,
      language,
      mutedUntil,
      roles,
    }),
  })
}
