import { secureId } from '@/protocol/encoding'
import type { MessageFormat, MessageView } from '@/protocol/types'

/** What each event says. Message events concern own messages only. */
export interface StoreEventPayloads {
  MESSAGE_CREATED: MessageView
  MESSAGE_EDITED: { messageId: string; newContent: string; editedAt: Date; format?: MessageFormat }
  MESSAGE_DELETED: { messageId: string; deletedBy: string; deletedAt: Date }
  MESSAGE_SENT: { messageId: string }
  PARTICIPANT_INVITED: ParticipantInvited
  PARTICIPANT_RETURNED: { participantDid: string; returnedAt: Date }
  PARTICIPANT_LEFT: { participantDid: string; leftAt?: Date }
  PARTICIPANT_REMOVED: { participantDid: string; removedBy?: string; removedAt?: Date }
}

/** A member as the active seat says, after it was opened or changed. */
export interface ParticipantInvited {
  participantDid: string
  inviterDid?: string
  /** When the present stay began. */
  invitedAt: Date
  participantPublicKey?: string
  isCreator?: boolean
  participantName?: string
  avatarId?: string
  avatarImage?: string
  avatarImageFile?: string
  /** Milliseconds. */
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

/** What an operation on this page did to a chat. */
export type StoreEvent<Name extends StoreEventName = StoreEventName> = {
  [Each in Name]: StoreEventOf<Each>
}[Name]

export type StoreEventHandler<Name extends StoreEventName = StoreEventName> = (
  event: StoreEvent<Name>,
) => void
export type AsyncStoreEventHandler<Name extends StoreEventName = StoreEventName> = (
  event: StoreEvent<Name>,
) => Promise<unknown>

/** Counts the events of the page. */
export class LamportClock {
  #time = 0

  getTime = (): number => this.#time

  tick(): number {
    return ++this.#time
  }
}

/** Counts the events of one chat by who made them. */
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

type Handlers<Handler> = Map<string, Set<Handler>>

/** Tells the page what was done to its chats. What is to last, handlers write down. */
export class EventStore {
  readonly #clock = new LamportClock()
  readonly #vectorClocks = new Map<string, VectorClock>()
  readonly #handlers: Handlers<StoreEventHandler> = new Map()
  readonly #asyncHandlers: Handlers<AsyncStoreEventHandler> = new Map()
  #actorId = ''
  #actorDid = ''
  #enqueue: StoreEventHandler | undefined

  getActorId = (): string => this.#actorId
  getActorDid = (): string => this.#actorDid
  getTime = (): number => this.#clock.getTime()

  setActorId(id: string): void {
    this.#actorId = id
  }

  setActorDid(did: string): void {
    this.#actorDid = did
  }

  /** The hook that keeps own messages until they are sent. */
  setOutboxEnqueueFn(enqueue: StoreEventHandler | undefined): void {
    this.#enqueue = enqueue
  }

  /** Keeps the actor that it was made with. */
  getVectorClock(aggregateId: string): VectorClock {
    const clock =
      this.#vectorClocks.get(aggregateId) ?? new VectorClock(this.#actorDid || this.#actorId)
    this.#vectorClocks.set(aggregateId, clock)
    return clock
  }

  /** Runs the handlers at once, in the caller's turn; asynchronous ones only begin in it. */
  emit<Name extends StoreEventName>(
    type: Name,
    aggregateId: string,
    payload: StoreEventPayloads[Name],
    aggregateType = 'chat',
  ): StoreEvent<Name> {
    const created = this.createEvent(type, aggregateId, payload, aggregateType)
    // Of all events, it is one.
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
    const event: StoreEventOf<Name> = {
      id: secureId('evt'),
      type,
      aggregateId,
      aggregateType,
      timestamp: this.#clock.tick(),
      wallClockTime: new Date(),
      actorId: this.#actorId,
      ...(this.#actorDid && { actorDid: this.#actorDid }),
      payload,
      version: 1,
      vectorClock: this.getVectorClock(aggregateId).tick(),
    }
    // One name was given, so the union has one member.
    return event as StoreEvent<Name>
  }

  apply(event: StoreEvent): void {
    for (const handler of this.#handlers.get(event.type) ?? [])
      attempt(handler, event, `Handler error for ${event.type}`)
    for (const handler of this.#handlers.get('*') ?? [])
      attempt(handler, event, 'Wildcard handler error')
  }

  /** "*" hears every event. The answer takes the handler away. */
  on(type: '*', handler: StoreEventHandler): () => void
  on<Name extends StoreEventName>(type: Name, handler: StoreEventHandler<Name>): () => void
  on(type: string, handler: unknown): () => void {
    // Under its own name it only hears what it takes.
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
  const heard = handlers.get(type) ?? new Set()
  handlers.set(type, heard.add(handler))
  return () => void heard.delete(handler)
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

/** The page's own. */
export const getEventStore = (): EventStore => (shared ??= new EventStore())
