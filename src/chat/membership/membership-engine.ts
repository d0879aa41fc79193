/*
 * Routes each membership message by its type to one handler and answers questions about a chat's
 * founding and creator. The engine passes itself as the context, so handlers and queries share the
 * same storage, facts and callbacks. It keeps no chat state of its own: each answer is worked out
 * anew from storage and the facts.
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
} from './membership-context'
import { handleKeyRotation, handleLeave, handleRemove } from './exits'
import type { ChatFacts, ClaimedKeys } from './facts'
import { handleAccessChange, handleChatMetadata, handleGenesis } from './chat-metadata'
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

export const MEMBERSHIP_MESSAGE_TYPES: readonly string[] = [...HANDLERS.keys()]

/**
 * Decides how each membership message changes the seats of its chat. Callers must pass a chat's
 * messages one at a time, and retry those that cannot be decided yet.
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
    // Without a reason or the retryable flag, this result differs from a deferral, so a caller can
    // tell a foreign message from one to try again.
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

  /**
   * An empty creator becomes undefined, because the `??` in isCreator would otherwise stop at it
   * and skip the fallback.
   */
  async getGenesisCreatorDid(chatId: string): Promise<string | undefined> {
    return (await this.facts.genesisEvent(chatId))?.S || undefined
  }

  /**
   * Returns the creator's seat. Without a confirmed genesis, falls back to the seat with the
   * creator role, then the oldest.
   */
  async getCreator(chatId: string): Promise<Seat | undefined> {
    const creatorDid = await this.getGenesisCreatorDid(chatId)
    // Only active seats are searched, so once the creator has left, the fallbacks apply even with
    // a genesis. Of two seats introduced at the same time, the earlier in the list wins.
    const seats = await this.storage.getActiveIntroductions(chatId)
    return (
      seats.find(({ avatarDid }) => avatarDid === creatorDid) ??
      seats.find(({ roles }) => roles?.includes('creator')) ??
      seats.reduce<Seat | undefined>(
        (first, seat) => (first && first.introducedAt <= seat.introducedAt ? first : seat),
        undefined,
      )
    )
  }

  /**
   * The genesis decides alone when it names a creator, so she still counts after leaving, although
   * getCreator may then return another member's seat. With neither a genesis nor an active seat,
   * the answer is false for every DID.
   */
  async isCreator(chatId: string, did: string): Promise<boolean> {
    const creatorDid =
      (await this.getGenesisCreatorDid(chatId)) ?? (await this.getCreator(chatId))?.avatarDid
    return creatorDid === did
  }
}
