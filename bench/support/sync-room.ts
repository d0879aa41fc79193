import { sleep } from '@/base/sleep'
import { dropsSyncFrame, syncFrameKind } from '@/protocol/events/envelope'
import { computeChunkId } from '@/protocol/time'
import type { TransportEnvelope } from '@/protocol/types'
import type { RawEventRow } from '@/storage/schema'
import { SyncCoordinator } from '@/sync/coordinator'
import type { SyncCoordinatorDeps } from '@/sync/sync-context'
import type { SyncFrame } from '@/sync/wire/frames'
import { MemorySyncStorage } from '@test/support/sync/sync-storage'

const CHAT = 'dev:tea:2NEpo7TZRRrL'
/** The time that a frame takes from one member to the others. */
const LATENCY_MS = 40
/** Longer than the members' random delays. */
const QUIET_MS = 7000

export interface SyncRoomMember {
  coordinator: SyncCoordinator
  storage: MemorySyncStorage
}

/** Members of one chat who sync with each other in one process. Counts what they upload. */
export class SyncRoom {
  /** The length of all frames sent so far. */
  sent = 0
  readonly #members = new Map<string, SyncRoomMember>()
  #lastSent = 0

  constructor(private readonly names: readonly string[]) {}

  join(name: string, options: Partial<SyncCoordinatorDeps> = {}): SyncRoomMember {
    const storage = new MemorySyncStorage()
    storage.chats.set(CHAT, { type: 'group', encryptionMode: 'none', inviteMode: 'open' })
    const coordinator = new SyncCoordinator({
      storage,
      currentDid: () => name,
      instanceId: `${name}'s phone`,
      memberDids: async () => this.names,
      sendEnvelope: async (frame) => this.#send(name, frame),
      onSyncEventsReceived: (_, rows) =>
        storage.updateRawEvents(rows.map(({ id }) => ({ id, materialized: true }))),
      ...options,
    })
    const member = { coordinator, storage }
    this.#members.set(name, member)
    return member
  }

  /** Starts a member's sync, and returns how much all members have uploaded until it has ended. */
  async sync({ coordinator }: SyncRoomMember): Promise<number> {
    const before = this.sent
    this.#lastSent = performance.now()
    await coordinator.initiateSync(CHAT, undefined, { byHand: true })
    while (performance.now() - this.#lastSent < QUIET_MS) await sleep(100)
    return this.sent - before
  }

  #send(from: string, frame: SyncFrame): void {
    const text = JSON.stringify(frame)
    this.sent += text.length
    this.#lastSent = performance.now()
    for (const [name, member] of this.#members)
      if (name !== from) setTimeout(() => void receive(member, text), LATENCY_MS)
  }
}

async function receive({ coordinator }: SyncRoomMember, text: string): Promise<void> {
  const frame = JSON.parse(text) as SyncFrame
  const { rt, T } = frame
  // Only the fields that tell whom a response is for are read.
  const transport = { c: CHAT, cl: syncFrameKind(T), rt, e: text } as unknown as TransportEnvelope
  if (dropsSyncFrame(transport, coordinator.sessionTag(CHAT), coordinator.hasOpenRequest(CHAT)))
    coordinator.noteOthersResponse(transport)
  else await coordinator.handleSyncEnvelope(CHAT, frame)
}

/** Creates messages of the usual length, one minute apart. */
export const messagesFrom = (start: number, count: number): RawEventRow[] =>
  Array.from({ length: count }, (_, at) => {
    const id = `message-${start}-${at}`
    const wallClockTime = new Date(start + at * 60_000)
    const ts = wallClockTime.getTime() * 1000
    return {
      id,
      chatId: CHAT,
      streamType: 'messages',
      envelopeType: 'M',
      timestamp: ts,
      wallClockTime,
      envelope: JSON.stringify({ v: 3, id, c: CHAT, ts, e: 'x'.repeat(600) }),
      chunkId: computeChunkId(CHAT, 'messages', wallClockTime),
      materialized: true,
      syncedAt: wallClockTime,
    }
  })

/** Returns the length of the events as one response would carry them. */
export const lengthOf = (rows: readonly RawEventRow[]): number =>
  rows.reduce((sum, { id, envelope }) => sum + JSON.stringify({ id, envelope }).length, 0)
