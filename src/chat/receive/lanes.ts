import { logError } from '@/base/errors'
import { isVaultChatId } from '@/protocol/crypto/vault-keys'
import { type EventContent, frameClass } from '@/protocol/events/envelope'
import type { FrameClass, ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { isBatchable } from './apply/verified-event'
import type { Arrival } from './outcomes'
import { SenderTurns, type Turn } from './sender-turns'

export interface DecodedEnvelope {
  transport: TransportEnvelope
  metadata: ProtocolEvent
  content: EventContent | null
  arrival: Arrival
  needsDecryption: boolean
}

export interface ReceiveIntakeDeps {
  /** Whether the envelope is a duplicate that needs no further processing. */
  checkDuplicate(transport: TransportEnvelope): Promise<boolean>
  decode(transport: TransportEnvelope, arrival: Arrival): Promise<DecodedEnvelope | undefined>
  handleBytes(decoded: DecodedEnvelope): Promise<unknown>
  route(decoded: DecodedEnvelope): Promise<unknown>
}

export type ReceiveLane = 'bytes' | 'blob' | 'sync' | 'default'

const LANES: ReadonlyMap<string, ReceiveLane> = new Map([
  ['BRS', 'bytes'],
  ...['BRQ', 'BRN', 'BRA', 'BRC', 'BSC'].map((code) => [code, 'blob'] as const),
  ...['CSA', 'CRQ', 'CRS'].map((code) => [code, 'sync'] as const),
])

export const receiveLaneOf = (code: string): ReceiveLane => LANES.get(code) ?? 'default'

/** The maximum number of envelopes decoded concurrently. */
export const DECODE_SLOTS = 4

const SMALL_ENVELOPE_CHARS = 64 * 1024

/**
 * How many characters an event counts for at least when its sender's events take turns. That lets 200
 * through at once if they are written in batches, so that a batch is verified while another is written.
 * Other events are written one by one, so only 8 may hold up the rest.
 */
const BATCHED_COST = 1280
const SINGLE_COST = 32_000

const costOf = ({ transport, metadata }: DecodedEnvelope): number =>
  Math.max(sizeOf(transport), isBatchable(metadata) ? BATCHED_COST : SINGLE_COST)

const sizeOf = ({ e, p = '' }: TransportEnvelope): number => e.length + p.length

interface BytesItem {
  decode(): Promise<DecodedEnvelope | undefined>
  done(): void
}

/** The entry point for all incoming envelopes. Failures are logged and never reach the caller. */
export class ReceiveIntake {
  #decoding = 0
  #peakDecoding = 0
  #slots = 0
  readonly #waiting: Turn[] = []
  readonly #bytes: BytesItem[] = []
  #isBytesLaneBusy = false
  readonly #turns = new SenderTurns()
  /** By chat, the number of envelopes that are being decoded or wait for it. */
  readonly #opening = new Map<string, number>()

  constructor(private readonly deps: ReceiveIntakeDeps) {}

  get decoding(): number {
    return this.#decoding
  }

  get peakDecoding(): number {
    return this.#peakDecoding
  }

  get decodeWaiting(): number {
    return this.#waiting.length
  }

  get bytesPending(): number {
    return this.#bytes.length
  }

  /** Decodes and routes an envelope. Resolves once it has been handled or queued in its lane. */
  async admit(transport: TransportEnvelope, arrival: Arrival): Promise<void> {
    // File chunks are large and arrive in bursts, so they must not take decode slots from messages.
    if (transport.b !== undefined) return this.#handleBytes(() => this.#decode(transport, arrival))

    const decoded = await this.#open(transport, arrival)
    if (!decoded) return
    if (receiveLaneOf(decoded.metadata.T) === 'bytes') return this.#handleBytes(async () => decoded)
    const work = () => this.deps.route(decoded)
    try {
      // An event may wait for others of its sender that are retried, so those need no turn.
      if (arrival === 'live')
        await this.#turns.run(transport.c, decoded.metadata.S, costOf(decoded), work)
      else await work()
    } catch (error) {
      logError('[ReceiveIntake] route error:')(error)
    }
  }

  /** Whether envelopes of the chat have arrived that are not decoded yet. */
  isOpening = (chatId: string): boolean => this.#opening.has(chatId)

  /** Decodes an envelope unless it is a duplicate. */
  async #open(
    transport: TransportEnvelope,
    arrival: Arrival,
  ): Promise<DecodedEnvelope | undefined> {
    const { c: chatId } = transport
    const count = (change: number) => {
      const left = (this.#opening.get(chatId) ?? 0) + change
      if (left) this.#opening.set(chatId, left)
      else this.#opening.delete(chatId)
    }
    count(1)
    try {
      return (await this.#isNew(transport))
        ? await this.#decodeInSlot(transport, arrival)
        : undefined
    } finally {
      count(-1)
    }
  }

  async #isNew(transport: TransportEnvelope): Promise<boolean> {
    try {
      return !(await this.deps.checkDuplicate(transport))
    } catch (error) {
      logError('[ReceiveIntake] Log not read:')(error)
      return false
    }
  }

  async #decodeInSlot(
    transport: TransportEnvelope,
    arrival: Arrival,
  ): Promise<DecodedEnvelope | undefined> {
    if (this.#slots < DECODE_SLOTS) this.#slots++
    else await new Promise<void>((start) => this.#waiting.push({ size: sizeOf(transport), start }))
    try {
      return await this.#decode(transport, arrival)
    } catch (error) {
      logError('[ReceiveIntake] decode error:')(error)
      return undefined
    } finally {
      // Hand the slot directly to the longest waiter, but let no large envelopes hold up small ones.
      const small = this.#waiting.findIndex(({ size }) => size <= SMALL_ENVELOPE_CHARS)
      const [next] = this.#waiting.splice(Math.max(0, small), 1)
      if (next) next.start()
      else this.#slots--
    }
  }

  async #decode(
    transport: TransportEnvelope,
    arrival: Arrival,
  ): Promise<DecodedEnvelope | undefined> {
    this.#decoding++
    this.#peakDecoding = Math.max(this.#peakDecoding, this.#decoding)
    try {
      return await this.deps.decode(transport, arrival)
    } finally {
      this.#decoding--
    }
  }

  #handleBytes(decode: BytesItem['decode']): Promise<void> {
    return new Promise((done) => {
      this.#bytes.push({ decode, done })
      void this.#drainBytes()
    })
  }

  async #drainBytes(): Promise<void> {
    if (this.#isBytesLaneBusy) return
    this.#isBytesLaneBusy = true
    for (let item = this.#bytes.shift(); item; item = this.#bytes.shift()) {
      try {
        const decoded = await item.decode()
        if (decoded) await this.deps.handleBytes(decoded)
      } catch (error) {
        logError('[ReceiveIntake] bytes lane error:')(error)
      }
      item.done()
    }
    this.#isBytesLaneBusy = false
  }
}

/** The places of history responses and requests in their lane. */
const FRAME_PLACES: ReadonlyMap<FrameClass | undefined, number> = new Map([
  ['r', 1],
  ['q', 2],
])
const LAST_PLACE = 3

const placeOf = (transport: TransportEnvelope): number =>
  isVaultChatId(transport.c) ? 0 : (FRAME_PLACES.get(frameClass(transport)) ?? LAST_PLACE)

/**
 * A lane: a queue that handles its envelopes one at a time. Those of the account's own storage come first:
 * a new device needs the settings and the list of blocked people before the history of its chats. Then
 * comes the history that we have requested, and what others request. A newcomer must not wait until the
 * members have compared what they have.
 */
export class EnvelopeDispatcher {
  readonly #places: DecodedEnvelope[][] = Array.from({ length: LAST_PLACE + 1 }, () => [])
  #isBusy = false

  constructor(
    readonly name: 'blob' | 'sync',
    private readonly handler: (item: DecodedEnvelope) => Promise<unknown>,
  ) {}

  get pending(): number {
    return this.#places.reduce((sum, { length }) => sum + length, 0)
  }

  push(item: DecodedEnvelope): void {
    this.#places[placeOf(item.transport)]!.push(item)
    void this.#drain()
  }

  pendingByChat(): Map<string, number> {
    const counts = new Map<string, number>()
    for (const { transport } of this.#places.flat())
      counts.set(transport.c, (counts.get(transport.c) ?? 0) + 1)
    return counts
  }

  async #drain(): Promise<void> {
    if (this.#isBusy) return
    this.#isBusy = true
    const next = () => this.#places.find(({ length }) => length)?.shift()
    for (let item = next(); item; item = next()) {
      try {
        await this.handler(item)
      } catch (error) {
        logError(`[EnvelopeDispatcher] ${this.name} queue error:`)(error)
      }
    }
    this.#isBusy = false
  }
}
