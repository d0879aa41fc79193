import type { AvatarRow } from '@/keys/rows'
import { secureId } from '@/protocol/encoding'
import type { MessageFormat, MessageView } from '@/protocol/types'

/** The payload of each event. Message events are emitted only for the user's own messages. */
export interface StoreEventPayloads {
  MESSAGE_CREATED: MessageView
  MESSAGE_EDITED: {
    messageId: string
    newContent: string
    editedAt: Date
    clockOffset?: number
    format?: MessageFormat
  }
  MESSAGE_DELETED: { messageId: string; deletedBy: string; deletedAt: Date }
  MESSAGE_SENT: { messageId: string }
  PARTICIPANT_INVITED: ParticipantInvited
  /** `leftBy` is set if we learn of the return only now, and know of a later one: when that took place. */
  PARTICIPANT_RETURNED: { participantDid: string; returnedAt: Date; leftBy?: Date }
  PARTICIPANT_LEFT: { participantDid: string; leftAt?: Date }
  PARTICIPANT_REMOVED: { participantDid: string; removedBy?: string; removedAt?: Date }
  /** A member's exit arrived after they had returned, so it did not close their seat. */
  PARTICIPANT_WAS_AWAY: { participantDid: string; leftAt: Date }
}

/** A member's details, taken from their active seat after it was opened or changed. */
export interface ParticipantInvited {
  participantDid: string
  inviterDid?: string
  /** When the member's current membership period began. */
  invitedAt: Date
  participantPublicKey?: string
  isCreator?: boolean
  participantName?: string
  avatarId?: string
  avatarImage?: string
  avatarImageFile?: string
  /** Timestamp in milliseconds. */
  mutedUntil?: number
  language?: string
  roles?: string[]
}

export type StoreEventName = keyof StoreEventPayloads

interface StoreEventOf<Name extends StoreEventName> {
  id: string
  type: Name
  /** The chat's id. */
  aggregateId: string
  aggregateType: string
  /** Lamport time, 1 or more. */
  timestamp: number
  wallClockTime: Date
  actorId: string
  actorDid?: string
  payload: StoreEventPayloads[Name]
  version: 1
  vectorClock: Record<string, number>
}

/** An in-page event that describes a change to a chat. */
export type StoreEvent<Name extends StoreEventName = StoreEventName> = {
  [Each in Name]: StoreEventOf<Each>
}[Name]

export type StoreEventHandler<Name extends StoreEventName = StoreEventName> = (
  event: StoreEvent<Name>,
) => void
export type AsyncStoreEventHandler<Name extends StoreEventName = StoreEventName> = (
  event: StoreEvent<Name>,
) => Promise<unknown>

/** A counter that orders all events emitted in this page. */
export class LamportClock {
  #time = 0

  getTime = (): number => this.#time

  tick(): number {
    return ++this.#time
  }
}

/** Counts the events of one chat per actor. */
export class VectorClock {
  readonly #times = new Map<string, number>()

  constructor(readonly actor: string) {}

  getClock = (): Record<string, number> => Object.fromEntries(this.#times)
  getTime = (actor: string): number => this.#times.get(actor) ?? 0
  getOwnTime = (): number => this.getTime(this.actor)

  tick(): Record<string, number> {
    this.#times.set(this.actor, this.getOwnTime() + 1)
    return this.getClock()
  }
}

/** The identities in whose name events are created. */
interface EventActors {
  current(): Actor | null
  speakerIn(chatId: string): Actor | null
}

type Actor = Pick<AvatarRow, 'did' | 'id'>

type Handlers<Handler> = Map<string, Set<Handler>>

/**
 * An in-memory event bus for chat changes. It stores nothing: persistence is up to the handlers.
 */
export class EventStore {
  readonly #clock = new LamportClock()
  readonly #vectorClocks = new Map<string, VectorClock>()
  readonly #handlers: Handlers<StoreEventHandler> = new Map()
  readonly #asyncHandlers: Handlers<AsyncStoreEventHandler> = new Map()
  #identities: EventActors | undefined
  #enqueue: StoreEventHandler | undefined

  getActorId = (): string => this.#identities?.current()?.id ?? ''
  getActorDid = (): string => this.#identities?.current()?.did ?? ''
  getTime = (): number => this.#clock.getTime()

  /** Sets where to look up the identity in whose name an event is created. */
  setActors(identities: EventActors): void {
    this.#identities = identities
  }

  /** Sets the callback that queues outgoing messages until they are sent. */
  setOutboxEnqueueFn(enqueue: StoreEventHandler | undefined): void {
    this.#enqueue = enqueue
  }

  /**
   * Returns the chat's vector clock. A clock keeps the actor it was created with, even if the actor
   * changes later.
   */
  getVectorClock(aggregateId: string): VectorClock {
    const clock =
      this.#vectorClocks.get(aggregateId) ??
      new VectorClock(this.getActorDid() || this.getActorId())
    this.#vectorClocks.set(aggregateId, clock)
    return clock
  }

  /** Calls the handlers synchronously. Async handlers are started but not awaited. */
  emit<Name extends StoreEventName>(
    type: Name,
    aggregateId: string,
    payload: StoreEventPayloads[Name],
    aggregateType = 'chat',
  ): StoreEvent<Name> {
    const created = this.createEvent(type, aggregateId, payload, aggregateType)
    // Safe: an event of one name is a member of the union of all events.
    const event = created as StoreEvent
    this.apply(event)
    if (this.#enqueue) attempt(this.#enqueue, event, `Failed to enqueue event ${event.id}`)
    for (const handler of this.#asyncHandlers.get(type) ?? []) void attemptAsync(handler, event)
    return created
  }

  createEvent<Name extends StoreEventName>(
    type: Name,
    aggregateId: string,
    payload: StoreEventPayloads[Name],
    aggregateType = 'chat',
  ): StoreEvent<Name> {
    const actor = this.#identities?.speakerIn(aggregateId)
    const event: StoreEventOf<Name> = {
      id: secureId('evt'),
      type,
      aggregateId,
      aggregateType,
      timestamp: this.#clock.tick(),
      wallClockTime: new Date(),
      actorId: actor?.id ?? '',
      ...(actor?.did && { actorDid: actor.did }),
      payload,
      version: 1,
      vectorClock: this.getVectorClock(aggregateId).tick(),
    }
    // Safe: callers pass a single name, so the union has exactly this member.
    return event as StoreEvent<Name>
  }

  apply(event: StoreEvent): void {
    for (const handler of this.#handlers.get(event.type) ?? [])
      attempt(handler, event, `Handler error for ${event.type}`)
    for (const handler of this.#handlers.get('*') ?? [])
      attempt(handler, event, 'Wildcard handler error')
  }

  /** Subscribes to one event type, or to all with "*". Returns a function that unsubscribes. */
  on(type: '*', handler: StoreEventHandler): () => void
  on<Name extends StoreEventName>(type: Name, handler: StoreEventHandler<Name>): () => void
  on(type: string, handler: unknown): () => void {
    // Safe: the handler is only called with events of the type it was registered for.
    return add(this.#handlers, type, handler as StoreEventHandler)
  }

  onAsync<Name extends StoreEventName>(
    type: Name,
    handler: AsyncStoreEventHandler<Name>,
  ): () => void {
    return add(this.#asyncHandlers, type, handler as unknown as AsyncStoreEventHandler)
  }
}

function add<Handler>(handlers: Handlers<Handler>, type: string, handler: Handler): () => void {
  const registered = handlers.get(type) ?? new Set()
  handlers.set(type, registered.add(handler))
  return () => void registered.delete(handler)
}

function attempt(handler: StoreEventHandler, event: StoreEvent, failure: string): void {
  try {
    handler(event)
  } catch (error) {
    console.error(`[EventStore] ${failure}:`, error)
  }
}

async function attemptAsync(handler: AsyncStoreEventHandler, event: StoreEvent): Promise<void> {
  try {
    await handler(event)
  } catch (error) {
    console.error(`[EventStore] Async handler error for ${event.type}:`, error)
  }
}

let shared: EventStore | undefined

/** Returns the page's shared event store. */
export const getEventStore = (): EventStore => (shared ??= new EventStore())
