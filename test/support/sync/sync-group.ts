import { vi } from 'vitest'
import { dropsSyncFrame, syncFrameKind } from '@/protocol/events/envelope'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import { computeChunkId } from '@/protocol/time'
import type { ProtocolEvent, StreamType, TransportEnvelope } from '@/protocol/types'
import type { ChatRow, RawEventRow } from '@/storage/schema'
import type { SyncCoordinatorDeps } from '@/sync/sync-context'
import { SyncCoordinator } from '@/sync/coordinator'
import { buildChunkStateFromCache, buildDrillDown, loadDayDigests } from '@/sync/chunks/day-digests'
import type { ChunkStateAnnounce, SyncFrame } from '@/sync/wire/frames'
import { type Base64KeyPair, newBase64KeyPair } from '../identity'
import { MemorySyncStorage } from './sync-storage'

export const CHAT = 'dev:tea:1'

/** Longer than the members' random delays. */
const QUIET_MS = 3500

/** A group of devices that sync one chat. Their frames are queued until the test calls `settle`. */
export class SyncGroup {
  readonly members: SyncMember[] = []
  /** Every frame sent so far. */
  readonly frames: { from: string; frame: SyncFrame }[] = []
  #passed = 0

  constructor(private readonly chat: Partial<ChatRow> = {}) {}

  async join(name: string, options: Partial<SyncCoordinatorDeps> = {}): Promise<SyncMember> {
    const keys = await newBase64KeyPair()
    const member = new SyncMember(name, keys, this, options)
    const open = { type: 'group', encryptionMode: 'none', inviteMode: 'open' } as const
    member.storage.chats.set(CHAT, { ...open, ...this.chat })
    this.members.push(member)
    return member
  }

  /**
   * Delivers queued frames to all other members, one at a time, until no more are sent for a while.
   * Needs fake timers.
   */
  async settle(): Promise<void> {
    do {
      for (; this.#passed < this.frames.length; this.#passed++) {
        const { from, frame } = this.frames[this.#passed]!
        for (const member of this.members)
          if (member.name !== from && !member.isAway) await member.receive(frame)
      }
      for (let ms = 0; ms < QUIET_MS && this.#passed === this.frames.length; ms += 100)
        await vi.advanceTimersByTimeAsync(100)
    } while (this.#passed < this.frames.length)
  }

  /** Lists the sender and type of each frame from index `start` on. */
  sentSince = (start: number): string[] =>
    this.frames.slice(start).map(({ from, frame }) => `${from} ${frame.T}`)
}

export class SyncMember {
  readonly storage = new MemorySyncStorage()
  readonly coordinator: SyncCoordinator
  /** Ids of the events that the coordinator passed on to be applied. */
  readonly applied: string[] = []
  isAway = false

  constructor(
    readonly name: string,
    readonly keys: Base64KeyPair,
    private readonly room: SyncGroup,
    options: Partial<SyncCoordinatorDeps>,
  ) {
    this.coordinator = new SyncCoordinator({
      storage: this.storage,
      currentDid: () => this.did,
      instanceId: `${name}'s phone`,
      sendEnvelope: async (frame) => {
        const sent = JSON.parse(JSON.stringify(frame)) as SyncFrame
        if (!this.isAway) room.frames.push({ from: name, frame: sent })
      },
      onSyncEventsReceived: async (_, rows) => {
        const ids = rows.map(({ id }) => id)
        this.applied.push(...ids)
        await this.storage.updateRawEvents(ids.map((id) => ({ id, materialized: true })))
      },
      ...options,
    })
  }

  get did(): string {
    return `did:${this.name}`
  }

  get ids(): string[] {
    return [...this.storage.events.keys()].sort()
  }

  /** Returns the announce that a client of the earlier kind would send with this log. */
  async olderAnnounce(): Promise<ChunkStateAnnounce> {
    const { coordinator, storage } = this
    const days = await loadDayDigests(coordinator, CHAT)
    return {
      T: 'CSA',
      ...(await coordinator.frameHeader(CHAT)),
      cst: buildChunkStateFromCache(coordinator, days),
      dd: await buildDrillDown(coordinator, CHAT, days),
      lt: (await storage.getLatestEventTimestamp(CHAT)) ?? 0,
      pv: 1,
    }
  }

  signed = (frame: SyncFrame): Promise<ProtocolEvent> =>
    envelopeSigner.sign(frame, this.keys.privateKey)

  async receive(frame: ProtocolEvent): Promise<void> {
    const { coordinator } = this
    const { rt, T } = frame
    // Real envelopes are about four times as long.
    const e = JSON.stringify(frame).repeat(4)
    const transport = { c: CHAT, cl: syncFrameKind(T), rt, e } as unknown as TransportEnvelope
    const isOpen = coordinator.hasOpenRequest(CHAT)
    if (dropsSyncFrame(transport, coordinator.sessionTag(CHAT), isOpen))
      return coordinator.noteOthersResponse(transport)
    await coordinator.handleSyncEnvelope(CHAT, frame)
  }

  /** Logs events as if they had been received live. */
  async log(...rows: RawEventRow[]): Promise<void> {
    await this.storage.logRawEvents(rows.map((row) => ({ ...row, materialized: true })))
  }

  /** Runs a full sync cycle, fast-forwarding its delay. */
  async sync(options?: { byHand?: boolean }): Promise<void> {
    const cycle = this.coordinator.initiateSync(CHAT, undefined, options)
    await vi.advanceTimersByTimeAsync(3000)
    await cycle
    await this.room.settle()
  }
}

interface EventOptions {
  chatId?: string
  st?: StreamType
  et?: string
  e?: string
}

/** Creates a raw event row that is identical on every device. */
export function event(
  id: string,
  time: string | number,
  { chatId = CHAT, st = 'messages', et = 'M', e = 'sealed' }: EventOptions = {},
): RawEventRow {
  const wallClockTime = new Date(time)
  const ts = wallClockTime.getTime() * 1000
  return {
    id,
    chatId,
    streamType: st,
    envelopeType: et,
    timestamp: ts,
    wallClockTime,
    envelope: JSON.stringify({ v: 3, id, c: chatId, ts, e }),
    chunkId: computeChunkId(chatId, st, wallClockTime),
    materialized: false,
    syncedAt: new Date(),
  }
}

/** Creates `count` message events, one second apart. */
export const messageEvents = (count: number, start: string, name = 'm'): RawEventRow[] =>
  Array.from({ length: count }, (_, at) =>
    event(`${name}${String(at).padStart(5, '0')}`, Date.parse(start) + at * 1000),
  )
