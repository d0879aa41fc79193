/*
 * Hands each membership message to the handler registered for its type and answers questions about
 * a chat's creator, class and right to join. The engine passes itself to the handlers as their
 * context, so they all share its storage, facts and callbacks. It keeps no state of its own about
 * chats: seats come from storage and the genesis from facts.
 */
import type { JoinRight } from '@/protocol/contact/invites'
import type { MessageView, ProtocolEvent } from '@/protocol/types'
import { type ClassGate, classGate, type EffectiveGenesis, effectiveGenesis } from './chat-class'
import type {
  MembershipCallbacks,
  MembershipContext,
  MembershipHandler,
  MembershipResult,
  MembershipStorage,
} from './context'
import { handleKeyRotation, handleLeave, handleRemove } from './exits'
import type { ChatFacts, ClaimedKeys } from './facts'
import { handleAccessChange, handleChatMetadata, handleGenesis } from './genesis'
import { handleInvite, handleJoin, type JoinCandidate, joinRightFor } from './joins'
import type { Seat } from './seats'

const HANDLERS: ReadonlyMap<string, MembershipHandler> = new Map([
  ['avatar_introduction', handleJoin],
  ['join', handleJoin],
  ['invite', handleInvite],
  ['leave', handleLeave],
  ['participant_removed', handleRemove],
  ['key_rotation', handleKeyRotation],
  ['genesis', handleGenesis],
  ['access_change', handleAccessChange],
  ['chat_metadata', handleChatMetadata],
])

/**
 * Derived from the map, as is isMembershipMessage, so a handler added there is announced here too.
 */
export const MEMBERSHIP_MESSAGE_TYPES: readonly string[] = [...HANDLERS.keys()]

/**
 * Decides what each membership message does to the seats of its chat. The messages of one chat are
 * handed in one at a time; what cannot be decided yet is handed in again later.
 */
export class MembershipEngine implements MembershipContext {
  constructor(
    readonly storage: MembershipStorage,
    readonly facts: ChatFacts,
    readonly callbacks: MembershipCallbacks = {},
  ) {}

  static isMembershipMessage = ({ type }: Pick<MessageView, 'type'>): boolean => HANDLERS.has(type)

  async processMessage(message: MessageView): Promise<MembershipResult> {
    const handler = HANDLERS.get(message.type)
    if (!handler) return { handled: false, accepted: false }
    return { handled: true, ...(await handler(this, message)) }
  }

  joinRightFor(chatId: string, candidate: JoinCandidate): Promise<JoinRight> {
    return joinRightFor(this, chatId, candidate)
  }

  classGate(chatId: string): Promise<ClassGate> {
    return classGate(this, chatId)
  }

  effectiveGenesis(chatId: string, extra?: ClaimedKeys): Promise<EffectiveGenesis | undefined> {
    return effectiveGenesis(this, chatId, extra)
  }

  async getDirectChatInfo(chatId: string): Promise<ProtocolEvent | null> {
    return (await this.facts.genesisEvent(chatId)) ?? null
  }

  async getGenesisCreatorDid(chatId: string): Promise<string | undefined> {
    // An empty S also becomes undefined, so that the ?? in isCreator falls back to the seats.
    return (await this.facts.genesisEvent(chatId))?.S || undefined
  }

  /** The creator's seat; without a confirmed genesis, whoever most likely is the creator. */
  async getCreator(chatId: string): Promise<Seat | undefined> {
    const creatorDid = await this.getGenesisCreatorDid(chatId)
    const seats = await this.storage.getActiveIntroductions(chatId)
    // Tries the genesis creator, then a seat with the creator role, then the earliest
    // introducedAt, where the first listed wins a tie. The fallbacks also apply if the genesis
    // names somebody without an active seat. Without seats the result is undefined.
    return (
      seats.find(({ avatarDid }) => avatarDid === creatorDid) ??
      seats.find(({ roles }) => roles?.includes('creator')) ??
      seats.reduce<Seat | undefined>(
        (first, seat) => (first && first.introducedAt <= seat.introducedAt ? first : seat),
        undefined,
      )
    )
  }

  async isCreator(chatId: string, did: string): Promise<boolean> {
    // The seats are consulted only if the genesis gives no DID, so a role on a seat cannot
    // outweigh the genesis.
    const creatorDid =
      (await this.getGenesisCreatorDid(chatId)) ?? (await this.getCreator(chatId))?.avatarDid
    return creatorDid === did
  }
}
