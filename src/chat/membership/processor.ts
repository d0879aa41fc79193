import { type HotKeyPending, hotKeyPending } from '@/keys/identity/hot-key-pending'
import { invalidateChatFacts } from '@/protocol/trust/chat-facts'
import { isJoinEnvelope } from '@/protocol/codes'
import { isNonEmptyString, omitNullish } from '@/protocol/encoding'
import type { JoinRight } from '@/protocol/contact/invites'
import { isEncryptionMode } from '@/protocol/trust/rules'
import type { EncryptionMode, MessageView, ProtocolEvent } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import { watchTable } from '@/storage/db/watch-table'
import { type EventStore, getEventStore, type StoreEventPayloads } from '../events'
import type { MembershipCallbacks, MembershipResult } from './context'
import { MembershipEngine } from './engine'
import type { ClaimedKeys } from './facts'
import type { JoinCandidate } from './joins'
import { type ChatPromises, chatPromisesOf } from './promises'
import type { Seat } from './seats'
import { membershipSources } from './sources'
import { type EpochKeys, storedEventOf } from './storage'

export { invalidateChatFacts }

/** What is known of a chat from its confirmed genesis and the creator's later declaration. */
export interface GenesisFacts {
  creatorDid: string
  /** The other person of a direct chat. */
  targetDid?: string
  encryptionMode?: EncryptionMode
  chatForm?: string
  creatorHotPublicKey?: string
  /** The class is complete and allowed. */
  classKnown: boolean
  bindingVersion?: number
  promises: ChatPromises
}

/** What belongs to the same client as the database. What is left out is the page's own. */
export interface MembershipSurroundings {
  eventStore?: EventStore | undefined
  chatKeys?: EpochKeys | undefined
  pending?: HotKeyPending | undefined
}

/** The door to all questions about who belongs to a chat. */
export class MembershipProcessor {
  readonly #engine: MembershipEngine
  readonly #stopWatching: () => void

  constructor(
    private readonly db: ChatDatabase,
    private readonly surroundings: MembershipSurroundings = {},
  ) {
    const { cache, storage, facts } = membershipSources(db, surroundings.chatKeys)
    this.#engine = new MembershipEngine(storage, facts, membershipCallbacks(db, surroundings))
    this.#stopWatching = watchTable('chats', (chatIds) => {
      if (chatIds) for (const chatId of chatIds) cache.forgetClassDeclarations(chatId)
      else cache.forgetClassDeclarations()
    })
  }

  static isMembershipMessage = MembershipEngine.isMembershipMessage

  /** The messages of one chat are handed in one at a time. */
  processMessage(message: MessageView): Promise<MembershipResult> {
    return this.#engine.processMessage(message)
  }

  async getGenesisFacts(chatId: string, extra?: ClaimedKeys): Promise<GenesisFacts | undefined> {
    const genesis = await this.#engine.effectiveGenesis(chatId, extra)
    if (!genesis) return undefined
    const { S: creatorDid, td, em, ct, pk, bv } = genesis.facts
    const text = (value: unknown) => (isNonEmptyString(value) ? value : undefined)
    return {
      creatorDid,
      classKnown: genesis.cls.ok,
      promises: chatPromisesOf(genesis.facts),
      ...omitNullish({
        targetDid: text(td),
        encryptionMode: isEncryptionMode(em) ? em : undefined,
        chatForm: text(ct),
        creatorHotPublicKey: text(pk),
        bindingVersion: typeof bv === 'number' ? bv : undefined,
      }),
    }
  }

  getGenesisCreatorDid(chatId: string): Promise<string | undefined> {
    return this.#engine.getGenesisCreatorDid(chatId)
  }

  /** The genesis event as JSON text. */
  confirmedGenesis(chatId: string, extra?: ClaimedKeys): Promise<string | undefined> {
    return this.#engine.facts.confirmedGenesis(chatId, extra)
  }

  /** Takes the identity's own keys on trust, for chats whose log does not prove them yet. */
  genesisForMigration(
    chatId: string,
    did: string,
    keys: readonly string[],
  ): Promise<string | undefined> {
    return this.confirmedGenesis(chatId, { did, keys })
  }

  findKeyProof(
    chatId: string,
    did: string,
    hotPublicKey: string,
  ): Promise<{ coldPublicKey: string } | undefined> {
    return this.#engine.facts.findKeyProof(chatId, did, hotPublicKey)
  }

  joinRightFor(chatId: string, candidate: JoinCandidate): Promise<JoinRight> {
    return this.#engine.joinRightFor(chatId, candidate)
  }

  getCreator(chatId: string): Promise<Seat | undefined> {
    return this.#engine.getCreator(chatId)
  }

  isCreator(chatId: string, did: string): Promise<boolean> {
    return this.#engine.isCreator(chatId, did)
  }

  /** The hot keys of somebody's logged joins that nothing in the chat proves. */
  async unprovenJoinKeys(chatId: string, did: string): Promise<string[]> {
    const unproven = new Set<string>()
    for (const { pk, cpk, cps } of await this.#joinsOf(chatId, did)) {
      if (typeof pk !== 'string' || (cpk && cps)) continue
      if (!(await this.findKeyProof(chatId, did, pk))) unproven.add(pk)
    }
    return [...unproven]
  }

  /** The invite token with which somebody last joined. */
  async ownJoinToken(chatId: string, did: string): Promise<string | undefined> {
    const joins = await this.#joinsOf(chatId, did)
    return joins.map(({ it }) => it).find(isNonEmptyString)
  }

  /** Whether a join was logged that could not be applied yet. */
  async hasPendingJoinFrom(chatId: string, did: string): Promise<boolean> {
    return (await this.#joinsOf(chatId, did, { pending: true })).length > 0
  }

  /** For tests and for a database that is given up. */
  stop(): void {
    this.#stopWatching()
  }

  /** Logged joins of one person, the newest first. */
  async #joinsOf(chatId: string, did: string, { pending = false } = {}): Promise<ProtocolEvent[]> {
    const joins: { event: ProtocolEvent; at: number }[] = []
    for await (const page of this.db.eventPages(chatId, 'membership'))
      for (const { envelopeType, envelope, timestamp: at, materialized } of page) {
        if ((envelopeType && envelopeType !== 'J') || (pending && materialized)) continue
        const event = await storedEventOf(chatId, envelope, this.surroundings.chatKeys)
        if (event?.S === did && isJoinEnvelope(event)) joins.push({ event, at })
      }
    return joins.sort((a, b) => b.at - a.at).map(({ event }) => event)
  }
}

type ParticipantEventName = `PARTICIPANT_${'INVITED' | 'RETURNED' | 'LEFT' | 'REMOVED'}`

/** Tells the page what became of the seats. */
export function membershipCallbacks(
  db: ChatDatabase,
  { eventStore = getEventStore(), pending = hotKeyPending }: MembershipSurroundings = {},
): MembershipCallbacks {
  const tell =
    <Name extends ParticipantEventName>(name: Name) =>
    (chatId: string, payload: StoreEventPayloads[Name]): void => {
      // Whoever hears of it may ask at once for the member's rights.
      membershipSources(db).permissions.invalidateParticipant(chatId, payload.participantDid)
      eventStore.emit(name, chatId, payload)
    }
  return {
    onParticipantInvited: tell('PARTICIPANT_INVITED'),
    onParticipantReturned: tell('PARTICIPANT_RETURNED'),
    onParticipantLeft: tell('PARTICIPANT_LEFT'),
    onParticipantRemoved: tell('PARTICIPANT_REMOVED'),
    onSeatKeyChanged(chatId, did) {
      membershipSources(db).verifier.invalidateDid(chatId, did)
      try {
        pending.notifySeatKeyChanged(chatId, did)
      } catch (error) {
        console.warn('[Членство] Переход на новый ключ места не выполнен:', error)
      }
    },
  }
}

const processors = new Map<ChatDatabase, MembershipProcessor>()

/** One for each database, made by the first who asks. Only that call's surroundings count. */
export function getMembershipProcessor(
  db: ChatDatabase,
  surroundings?: MembershipSurroundings,
): MembershipProcessor {
  const processor = processors.get(db) ?? new MembershipProcessor(db, surroundings)
  processors.set(db, processor)
  return processor
}

/** Forgets the processor of a database, or all of them. */
export function resetMembershipProcessor(db?: ChatDatabase): void {
  for (const [database, processor] of processors) {
    if (db && database !== db) continue
    processor.stop()
    processors.delete(database)
  }
}
