import { vi } from 'vitest'
import { dropsSyncFrame, syncFrameKind } from '@/protocol/events/envelope'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import { computeChunkId } from '@/protocol/time'
import type { ProtocolEvent, StreamType, TransportEnvelope } from '@/protocol/types'
import type { ChatRow, RawEventRow } from '@/storage/schema'
import type { SyncOptions } from '@/sync/context'
import { SyncCoordinator } from '@/sync/coordinator'
import type { SyncFrame } from '@/sync/frames'
import { type KeyTexts, newKeyTexts } from '../identity'
import { MemorySyncStorage } from './sync-storage'

export const CHAT = 'dev:tea:1'

/** Devices that keep the history of one chat. What they send waits until the test passes it on. */
export class SyncRoom {
  readonly members: SyncMember[] = []
  /** All that was ever sent. */
  readonly frames: { from: string; frame: SyncFrame }[] = []
  #passed = 0

  constructor(private readonly chat: Partial<ChatRow> = {}) {}

  async join(name: string, options: Partial<SyncOptions> = {}): Promise<SyncMember> {
    const keys = await newKeyTexts()
    const member = new SyncMember(name, keys, this, options)
    const open = { type: 'group', encryptionMode: 'none', inviteMode: 'open' } as const
    member.storage.chats.set(CHAT, { ...open, ...this.chat })
    this.members.push(member)
    return member
  }

  /** Takes frames to all others, one by one, until nobody has anything more to send. */
  async settle(): Promise<void> {
    for (; this.#passed < this.frames.length; this.#passed++) {
      const { from, frame } = this.frames[this.#passed]!
      for (const member of this.members)
        if (member.name !== from && !member.isAway) await member.receive(frame)
    }
  }

  /** The kinds of frames since a moment of `frames`, with their sender. */
  sentSince = (start: number): string[] =>
    this.frames.slice(start).map(({ from, frame }) => `${from} ${frame.T}`)
}

export class SyncMember {
  readonly storage = new MemorySyncStorage()
  readonly coordinator: SyncCoordinator
  /** Ids of events that were handed on to be applied. */
  readonly applied: string[] = []
  isAway = false

  constructor(
    readonly name: string,
    readonly keys: KeyTexts,
    private readonly room: SyncRoom,
    options: Partial<SyncOptions>,
  ) {
    this.coordinator = new SyncCoordinator({
      storage: this.storage,
      currentAvatarDid: this.did,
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

  signed = (frame: SyncFrame): Promise<ProtocolEvent> =>
    envelopeSigner.sign(frame, this.keys.privateKey)

  async receive(frame: ProtocolEvent): Promise<void> {
    const { coordinator } = this
    const { rt, T } = frame
    const transport = { cl: syncFrameKind(T), rt } as unknown as TransportEnvelope
    const isOpen = coordinator.hasOpenRequest(CHAT)
    if (dropsSyncFrame(transport, coordinator.sessionTag(CHAT), isOpen)) return
    await coordinator.handleSyncEnvelope(CHAT, frame)
  }

  /** Logs events as if they had come live. */
  async log(...rows: RawEventRow[]): Promise<void> {
    await this.storage.logRawEvents(rows.map((row) => ({ ...row, materialized: true })))
  }

  /** Runs a whole cycle, whose delay passes at once. */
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

/** An event that everybody logs alike. */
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

/** So many messages, a second apart. */
export const talk = (count: number, start: string, name = 'm'): RawEventRow[] =>
  Array.from({ length: count }, (_, at) =>
    event(`${name}${String(at).padStart(5, '0')}`, Date.parse(start) + at * 1000),
  )
