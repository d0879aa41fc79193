import { omitNullish } from '@/protocol/encoding'
import type { ClassFields, InviteMode, MessageView } from '@/protocol/types'
import type { ChatRow, FieldClock } from '@/storage/schema'
import type { ParticipantInvited, StoreEventPayloads } from '../events'
import type { ChatFacts, ChatFactsSource } from './facts'
import type { Seat, SeatPatch } from './seats'

/** What the engine answers about one message. */
export interface MembershipResult extends MembershipVerdict {
  /** False only for messages of other kinds. */
  handled: boolean
}

export interface MembershipVerdict {
  /** Applied, or nothing more is needed for it. */
  accepted: boolean
  reason?: string
  /** More of the chat may still arrive and make it acceptable. */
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
  /** When a removal came here from another device (ms), which then has time to make the new key. */
  receivedAt?: number
}

export interface ChatInviteState {
  inviteMode?: InviteMode | undefined
  /** Milliseconds. */
  changedAt?: number | undefined
  changedBound?: boolean | undefined
}

/** Which change last set each of these fields. */
export interface ChatMetadataClock {
  name?: FieldClock | undefined
  avatar?: FieldClock | undefined
  pictureFile?: FieldClock | undefined
}

type WrittenChatField =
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
  | 'inviteModeChangedAt'
  | 'inviteModeBound'

/** A field that holds nothing is to be emptied. */
export type ChatPatch = { [Field in WrittenChatField]?: ChatRow[Field] | undefined }

/** Where the engine reads and writes what it decides about. */
export interface MembershipStorage extends ChatFactsSource {
  /** The active seat of a DID, else the newest closed one. */
  findIntroductionByDid(chatId: string, did: string): Promise<Seat | undefined>
  /** The active seat under an avatar id or a DID. */
  findActiveIntroductionByAvatarId(chatId: string, id: string): Promise<Seat | undefined>
  addIntroduction(seat: Seat): Promise<void>
  updateIntroduction(id: string, patch: SeatPatch): Promise<void>
  /** Closes the seats of a DID. After a removal the chat owes a new key, written in the same step. */
  deactivateIntroduction(chatId: string, did: string, closing: SeatClosing): Promise<void>
  getActiveIntroductions(chatId: string): Promise<Seat[]>
  updateChatMetadata(chatId: string, patch: ChatPatch): Promise<void>
  getChatInviteState(chatId: string): Promise<ChatInviteState | undefined>
  getClassDeclarations(chatId: string): Promise<ClassFields[]>
  addClassDeclaration(chatId: string, declaration: ClassFields): Promise<void>
  getChatMetadataClock(chatId: string): Promise<ChatMetadataClock | undefined>
}

/** Hears what became of the seats, after it was written. */
export interface MembershipCallbacks {
  onParticipantInvited?(chatId: string, member: ParticipantInvited): void
  /** A closed seat was opened again. */
  onParticipantReturned?(chatId: string, entry: StoreEventPayloads['PARTICIPANT_RETURNED']): void
  onParticipantLeft?(chatId: string, exit: StoreEventPayloads['PARTICIPANT_LEFT']): void
  onParticipantRemoved?(chatId: string, exit: StoreEventPayloads['PARTICIPANT_REMOVED']): void
  onSeatKeyChanged?(chatId: string, did: string): void
}

/** What the handlers of membership messages work with. */
export interface MembershipContext {
  readonly storage: MembershipStorage
  readonly facts: ChatFacts
  readonly callbacks: MembershipCallbacks
}

export type MembershipHandler = (
  context: MembershipContext,
  message: MessageView,
) => Promise<MembershipVerdict>

/** Tells of a member what the seat now says, which may be less than the event claimed. */
export function tellSeat({ callbacks }: MembershipContext, seat: Seat): void {
  if (!seat.isActive) return
  const { avatarId, avatarImage, avatarImageFile, inviterDid, language, mutedUntil, roles } = seat
  callbacks.onParticipantInvited?.(seat.chatId, {
    participantDid: seat.avatarDid,
    invitedAt: seat.introducedAt,
    participantPublicKey: seat.hotPublicKey,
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
