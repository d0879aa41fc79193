import { asNonEmptyString, isNonEmptyString, omitNullish } from '@/base/values'
import { isFutureVersion } from '@/keys/epochs/chat-key-ask'
import type { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import type { HotKeyPending } from '@/keys/identity/hot-key-pending'
import { invalidateChatFacts } from '@/protocol/trust/chat-facts'
import { announcedHotKey } from '@/protocol/trust/sender-keys'
import { type JoinRight, parseInviteToken } from '@/protocol/contact/invites'
import { relayTimeOf } from '@/protocol/events/envelope'
import { isEncryptionMode, isInviteMode } from '@/protocol/trust/rules'
import type { EncryptionMode, InviteMode, MessageView, ProtocolEvent } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import type { RawEventRow } from '@/storage/schema'
import { watchTable } from '@/storage/db/watch-table'
import type { EventStore, StoreEventPayloads } from '../event-store'
import { anySeatOf } from './any-seat-of'
import type { MembershipCallbacks, MembershipResult } from './membership-context'
import { MembershipEngine } from './membership-engine'
import type { ClaimedKeys } from './facts'
import { type JoinCandidate, wasSeatedAt } from './joins'
import { type ChatPromises, chatPromisesOf } from './chat-promises'
import { type Seat, seatTimeOf } from './seats'
import type { MembershipSources } from './membership-sources'
import { type EpochKeys, storedEventOf } from './membership-storage'

export { invalidateChatFacts }

/** What is known of a chat from its confirmed genesis and the creator's later declaration. */
export interface GenesisFacts {
  creatorDid: string
  /** The other member of a direct chat. */
  targetDid?: string
  encryptionMode?: EncryptionMode
  chatForm?: string
  inviteMode?: InviteMode
  chatName?: string
  creatorHotPublicKey?: string
  /** Whether the chat's class (form, encryption and invite mode) is complete and valid. */
  classKnown: boolean
  bindingVersion?: number
  promises: ChatPromises
}

export interface MembershipProcessorDeps {
  db: ChatDatabase
  sources: MembershipSources
  chatKeys: EpochKeys & Pick<ChatKeyManager, 'getCurrentMetaKey'>
  eventStore: EventStore
  pending: HotKeyPending
}

/** The entry point for applying membership messages and querying who belongs to a chat. */
export class MembershipProcessor {
  readonly #engine: MembershipEngine

  constructor(private readonly deps: MembershipProcessorDeps) {
    const { cache, storage, facts } = deps.sources
    this.#engine = new MembershipEngine(storage, facts, membershipCallbacks(deps))
    watchTable('chats', (chatIds) => {
      if (chatIds) for (const chatId of chatIds) cache.forgetClassDeclarations(chatId)
      else cache.forgetClassDeclarations()
    })
  }

  static isMembershipMessage = MembershipEngine.isMembershipMessage

  /** Applies a membership message. Callers must pass a chat's messages one at a time. */
  async processMessage(message: MessageView): Promise<MembershipResult> {
    if (await this.#isUndecidedJoin(message))
      return { handled: true, accepted: false, reason: 'seat_not_announced', retryable: true }
    return this.#engine.processMessage(message)
  }

  /**
   * Whether one of our identities tries to join without the key that the members use by now. The chat may
   * have been closed meanwhile, which only that key would tell us. If our seat was closed after the join, they had
   * let us in.
   */
  async #isUndecidedJoin(message: MessageView): Promise<boolean> {
    const { type, chatId, technicalData } = message
    const { db } = this.deps
    const did = type === 'avatar_introduction' ? technicalData?.avatarDid : undefined
    if (!did || ![...(await db.localAvatars()).values()].some((own) => own.did === did))
      return false
    const seat = await anySeatOf({ db }, chatId, did)
    const wasLetIn = seat && wasSeatedAt(seat, seatTimeOf(message).getTime())
    return !wasLetIn && this.lacksNewestKey(chatId)
  }

  /**
   * Whether a member has announced a chat key that is newer than all of ours. A key from before a member
   * made our invite link does not count: that member did not use it, and anybody can announce one that nobody has.
   */
  async lacksNewestKey(chatId: string): Promise<boolean> {
    const { db, chatKeys } = this.deps
    const held = (await chatKeys.getCurrentMetaKey(chatId))?.version ?? 0
    const { inviteToken = '' } = (await db.chats.get(chatId)) ?? {}
    const link = parseInviteToken(inviteToken)
    const isByMember = link && (await anySeatOf({ db }, chatId, link.i))?.isActive
    const linkMadeAt = isByMember ? link.ts * 1000 : 0
    for (const { envelope, materialized, timestamp } of await db.eventsOfTypes(chatId, ['CK'])) {
      const rotation = materialized && (await storedEventOf(chatId, envelope, chatKeys))
      if (!rotation || relayTimeOf(rotation, timestamp) < linkMadeAt) continue
      const version = Number(rotation.nv)
      // The members refuse a key that is dated far ahead, so nobody would ever give it to us.
      if (version > held && !isFutureVersion(version)) return true
    }
    return false
  }

  async getGenesisFacts(chatId: string, extra?: ClaimedKeys): Promise<GenesisFacts | undefined> {
    const genesis = await this.#engine.effectiveGenesis(chatId, extra)
    if (!genesis) return undefined
    const { S: creatorDid, td, em, im, ct, cn, pk, bv } = genesis.facts
    return {
      creatorDid,
      classKnown: genesis.cls.ok,
      promises: chatPromisesOf(genesis.facts),
      ...omitNullish({
        targetDid: asNonEmptyString(td),
        encryptionMode: isEncryptionMode(em) ? em : undefined,
        chatForm: asNonEmptyString(ct),
        inviteMode: isInviteMode(im) ? im : undefined,
        chatName: asNonEmptyString(cn),
        creatorHotPublicKey: asNonEmptyString(pk),
        bindingVersion: typeof bv === 'number' ? bv : undefined,
      }),
    }
  }

  getGenesisCreatorDid(chatId: string): Promise<string | undefined> {
    return this.#engine.getGenesisCreatorDid(chatId)
  }

  /** Returns the confirmed genesis event as a JSON string. */
  confirmedGenesis(chatId: string, extra?: ClaimedKeys): Promise<string | undefined> {
    return this.#engine.facts.confirmedGenesis(chatId, extra)
  }

  /**
   * Like `confirmedGenesis`, but trusts our own keys, for chats whose log does not prove them yet.
   */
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

  /** Returns the hot keys that the DID has proven to own, including replaced ones. */
  provenKeys(chatId: string, did: string): Promise<string[]> {
    return this.#engine.facts.provenKeys(chatId, did)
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

  /** Returns the hot keys in the DID's logged join events that have no proof in the chat. */
  async unprovenJoinKeys(chatId: string, did: string): Promise<string[]> {
    const unproven = new Set<string>()
    for (const { pk, cpk, cps } of await this.#joinsOf(chatId, did)) {
      if (typeof pk !== 'string' || (cpk && cps)) continue
      if (!(await this.findKeyProof(chatId, did, pk))) unproven.add(pk)
    }
    return [...unproven]
  }

  /** Returns the invite token that the DID last joined with. */
  async ownJoinToken(chatId: string, did: string): Promise<string | undefined> {
    const joins = await this.#joinsOf(chatId, did)
    return joins.map(({ it }) => it).find(isNonEmptyString)
  }

  /** Whether the log holds a join event from the DID that has not been applied yet. */
  async hasPendingJoinFrom(chatId: string, did: string): Promise<boolean> {
    return (await this.#joinsOf(chatId, did, { pending: true })).length > 0
  }

  /** Returns the hot keys named by the DID's joins and key rotations that are not applied yet. */
  async pendingHotKeys(chatId: string, did: string): Promise<string[]> {
    const pending = await this.eventsOf(chatId, did, ['J', 'K'], { pending: true })
    return pending.flatMap(({ event }) => announcedHotKey(event) ?? [])
  }

  /** Returns the logged membership events of the given types that name `did` as sender, newest first. */
  async eventsOf(
    chatId: string,
    did: string,
    types: readonly string[],
    { pending = false } = {},
  ): Promise<{ row: RawEventRow; event: ProtocolEvent }[]> {
    const found: { row: RawEventRow; event: ProtocolEvent }[] = []
    for await (const page of this.deps.db.eventPages(chatId, 'membership'))
      for (const row of page) {
        const { envelopeType, envelope, materialized } = row
        if ((envelopeType && !types.includes(envelopeType)) || (pending && materialized)) continue
        const event = await storedEventOf(chatId, envelope, this.deps.chatKeys)
        if (event?.S === did && types.includes(event.T)) found.push({ row, event })
      }
    return found.sort((a, b) => b.row.timestamp - a.row.timestamp)
  }

  async #joinsOf(
    chatId: string,
    did: string,
    options?: { pending: boolean },
  ): Promise<ProtocolEvent[]> {
    return (await this.eventsOf(chatId, did, ['J'], options)).map(({ event }) => event)
  }
}

type ParticipantEventName = `PARTICIPANT_${'INVITED' | 'RETURNED' | 'LEFT' | 'REMOVED'}`

/**
 * Creates the callbacks that publish seat changes to the event store and invalidate the affected
 * caches.
 */
export function membershipCallbacks({
  sources: { permissions, verifier },
  eventStore,
  pending,
}: Pick<MembershipProcessorDeps, 'eventStore' | 'pending' | 'sources'>): MembershipCallbacks {
  const emitter =
    <Name extends ParticipantEventName>(name: Name) =>
    (chatId: string, payload: StoreEventPayloads[Name]): void => {
      // Invalidate first: a listener may check the member's permissions synchronously.
      permissions.invalidateParticipant(chatId, payload.participantDid)
      eventStore.emit(name, chatId, payload)
    }
  return {
    onParticipantInvited: emitter('PARTICIPANT_INVITED'),
    onParticipantReturned: emitter('PARTICIPANT_RETURNED'),
    onParticipantLeft: emitter('PARTICIPANT_LEFT'),
    onParticipantRemoved: emitter('PARTICIPANT_REMOVED'),
    async onSeatKeyChanged(chatId, did) {
      verifier.invalidateDid(chatId, did)
      try {
        await pending.notifySeatKeyChanged(chatId, did)
      } catch (error) {
        console.warn('[Членство] Переход на новый ключ места не выполнен:', error)
      }
    },
  }
}
