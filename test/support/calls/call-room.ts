import { vi } from 'vitest'
import type { LocalStreamHandle } from '@/calls/audio/types'
import type { Mesh, MeshOptions } from '@/calls/mesh/types'
import type { CallTabMessage } from '@/calls/service/call-tabs'
import { PageCallService } from '@/calls/service/call-service'
import { isSealed } from '@/chat/send/sealing'
import { withClockOffset } from '@/protocol/events/collection-events'
import type { MeshSignal } from '@/protocol/events/mesh-signal'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'

/** How long an event travels, in milliseconds. */
const LATENCY_MS = 20
/** How long a connection takes to notice that the other side is gone, or that there is no path. */
export const LINK_FAILS_AFTER_MS = 16_000

export interface FakeMicrophone extends LocalStreamHandle {
  owner: string
  isOpen: boolean
  isMuted: boolean
  hasCamera: boolean
  /** Takes the microphone away, when there is no other. */
  lose: () => void
}

/**
 * Devices whose call services exchange events over a fake relay, and "sound" over fake connections.
 * Uses fake timers.
 */
export class CallRoom {
  readonly devices: CallDevice[] = []
  /** All events that were sent, by type and sender. */
  readonly sent: { type: string; from: string; event: ProtocolEvent }[] = []
  /** DIDs without a seat. */
  readonly removed = new Set<string>()
  /** DIDs of members who may only read. Their events are refused, and no calls are offered to them. */
  readonly readers = new Set<string>()
  /** Whether the devices have yet to load the member list. */
  isLoading = false
  /** Events from and to these devices are lost. */
  readonly offline = new Set<CallDevice>()
  /** Whether no connection works, although events arrive. */
  isPathless = false
  /** Whether the devices run an older version, in which all of a user's devices stay in a call. */
  isOlder = false
  readonly meshes: FakeMesh[] = []

  constructor() {
    vi.useFakeTimers()
  }

  device(did: string, device = `${did}-phone`): CallDevice {
    const added = new CallDevice(this, did, device)
    this.devices.push(added)
    return added
  }

  deliver(from: CallDevice, event: ProtocolEvent, chatId: string, isLogged: boolean): void {
    this.sent.push({ type: event.T, from: event.S, event })
    if (this.offline.has(from) || this.readers.has(event.S)) return
    const copy = JSON.parse(JSON.stringify(event)) as ProtocolEvent
    if (this.isOlder) delete copy.turn
    const sentAt = isLogged ? Date.now() : undefined
    setTimeout(() => {
      for (const to of this.devices)
        if (to === from || this.offline.has(to)) continue
        else if (!isLogged && this.readers.has(to.did)) to.service.handleAsReader(chatId, copy)
        else to.service.handleEvent(chatId, copy, { arrival: 'live', sentAt })
    }, LATENCY_MS)
  }

  /** Breaks all connections of a device, and its line to the relay. */
  cut(device: CallDevice): void {
    this.offline.add(device)
    for (const mesh of this.meshes.filter(({ owner }) => owner === device)) mesh.break()
  }

  /** Closes a device's page, which the others learn from their connections to it. */
  closePage(device: CallDevice): void {
    this.offline.add(device)
    device.isTabClosed = true
    for (const mesh of this.meshes.filter(({ owner }) => owner === device)) mesh.close()
  }

  types = (from?: CallDevice): string[] =>
    this.sent.filter((each) => !from || each.from === from.did).map(({ type }) => type)

  /** Returns the ends of calls that were logged, oldest first. */
  ends = () => this.sent.filter(({ type }) => type === 'CE').map(({ event }) => event)

  pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

  close(): void {
    for (const { service } of this.devices) service.reset()
    vi.useRealTimers()
  }
}

export class CallDevice {
  readonly microphones: FakeMicrophone[] = []
  readonly service: PageCallService
  /** How long the user takes to allow the microphone. */
  promptMs = 0
  iceMs = 0
  publishMs = 0
  isRefusing = false
  /** Whether the other tabs hear nothing of this one. */
  isTabClosed = false
  /** How often the microphone was asked for. */
  requests = 0
  /** DIDs that the user has blocked. */
  readonly blocked = new Set<string>()
  /** The user's other identities, by the chat in which they take part. */
  readonly otherDids = new Map<string, string>()
  #onTabMessage: ((message: CallTabMessage) => void) | undefined

  constructor(
    private readonly room: CallRoom,
    readonly did: string,
    readonly device: string,
  ) {
    const wait = (ms: number) =>
      ms ? new Promise<void>((done) => setTimeout(done, ms)) : undefined
    this.service = new PageCallService({
      getDidIn: (chatId) => this.otherDids.get(chatId) ?? this.did,
      getDeviceId: () => device,
      isSeated: (_, did) => (room.isLoading ? undefined : !room.removed.has(did)),
      isBlocked: (did) => this.blocked.has(did),
      hasPeers: () => this.#peers.length > 0,
      isOnline: (other) => room.devices.some((it) => it.did === other && !room.offline.has(it)),
      canHear: () => !room.offline.has(this),
      mayPost: async () => !room.readers.has(this.did),
      getChatPeers: async () => this.#peers.filter((did) => !room.readers.has(did)),
      getParticipantName: (_, did) => did,
      findOffer: async () => undefined,
      sendEnvelope: (event, chatId) => room.deliver(this, event, chatId, false),
      sendCallEvent: async (event, chatId) => {
        await wait(this.publishMs)
        room.deliver(this, isSealed(event) ? event.sent : event, chatId, true)
      },
      sealCallEvent: async (event, chatId) => ({
        transport: { c: chatId } as TransportEnvelope,
        sent: withClockOffset(event, 1),
      }),
      sendSealedEvent: ({ sent, transport }) => {
        room.deliver(this, sent, transport.c, true)
        return !room.offline.has(this)
      },
      getIceServers: async () => {
        await wait(this.iceMs)
        if (room.offline.has(this)) throw new Error('No connection')
        return []
      },
      getUserMedia: () => Promise.reject(new Error('not captured in this test')),
      openMicrophone: async ({ isMuted, onLost }) => {
        this.requests++
        await wait(this.promptMs)
        if (this.isRefusing) throw new Error('Permission denied')
        return this.#openMicrophone(isMuted, onLost)
      },
      loadMesh: async () => (options) => new FakeMesh(room, this, options),
      tabs: {
        announce: (message) => {
          if (this.isTabClosed) return
          const tabs = room.devices.filter((other) => other !== this && other.device === device)
          for (const tab of tabs) tab.#onTabMessage?.(message)
        },
        subscribe: (listener) => {
          this.#onTabMessage = listener
          return () => (this.#onTabMessage = undefined)
        },
        reset() {},
      },
    })
  }

  get #peers(): string[] {
    if (this.room.isLoading) return []
    return [...new Set(this.room.devices.map(({ did }) => did))].filter((did) => did !== this.did)
  }

  get phase() {
    return this.service.phaseOf('chat')
  }

  /** The owners of the microphones that can be heard here. */
  get hears(): string[] {
    const streams = this.service.viewFor('chat').remoteStreams.map(({ stream }) => stream)
    return this.room.devices
      .flatMap(({ microphones }) => microphones)
      .filter(({ stream, isOpen, isMuted }) => isOpen && !isMuted && streams.includes(stream))
      .map(({ owner }) => owner)
      .sort()
  }

  get openMicrophones(): number {
    return this.microphones.filter(({ isOpen }) => isOpen).length
  }

  #openMicrophone(isMuted: boolean, lose: () => void): FakeMicrophone {
    const microphone: FakeMicrophone = {
      owner: this.did,
      isOpen: true,
      isMuted,
      hasCamera: false,
      lose,
      stream: { getVideoTracks: () => [] } as unknown as MediaStream,
      setGain() {},
      setMuted: (on) => void (microphone.isMuted = on),
      stop: () => void (microphone.isOpen = false),
    }
    this.microphones.push(microphone)
    return microphone
  }
}

interface FakeLink {
  state: RTCPeerConnectionState
  offeredAt?: number
  other?: FakeMesh
}

class FakeMesh implements Mesh {
  readonly links = new Map<string, FakeLink>()
  readonly id: string
  microphone: FakeMicrophone | undefined
  closedAt: number | undefined

  constructor(
    private readonly room: CallRoom,
    readonly owner: CallDevice,
    private readonly options: MeshOptions,
  ) {
    this.id = String(room.meshes.push(this) - 1)
  }

  get peerDids(): string[] {
    return [...this.links.keys()]
  }

  peerState = (spot: string) => this.links.get(spot)?.state

  isClosedByPeer = (spot: string) => {
    const { closedAt = Infinity } = this.links.get(spot)?.other ?? {}
    return Date.now() >= closedAt + LATENCY_MS
  }

  setLocalStream(stream: MediaStream): void {
    this.microphone = this.owner.microphones.find((each) => each.stream === stream)
  }

  async replaceLocalStream(stream: MediaStream): Promise<void> {
    this.setLocalStream(stream)
  }

  async addPeer(spot: string): Promise<void> {
    this.links.set(spot, { state: 'new' })
    this.#offer(spot)
  }

  async reconcile(
    spots: Iterable<string>,
    { stalledAfterMs = 8000 }: { stalledAfterMs?: number } = {},
  ): Promise<void> {
    const wanted = new Set(spots)
    wanted.delete(this.options.selfSpot)
    for (const spot of this.links.keys()) if (!wanted.has(spot)) this.removePeer(spot)
    for (const spot of wanted) {
      const { state, offeredAt = 0 } = this.links.get(spot) ?? {}
      if (!state) await this.addPeer(spot)
      else if (state === 'new' && Date.now() - offeredAt >= stalledAfterMs) this.#offer(spot)
    }
  }

  async renewPeer(spot: string): Promise<void> {
    this.#offer(spot)
  }

  #offer(spot: string): void {
    if (spot < this.options.selfSpot) return
    const link = this.links.get(spot)
    if (link) link.offeredAt = Date.now()
    this.options.sendSignal(spot, { k: 'offer', sdp: this.id })
  }

  async handleSignal(spot: string, signal: MeshSignal): Promise<void> {
    const other = signal.k === 'candidate' ? undefined : this.room.meshes[Number(signal.sdp)]
    if (this.isClosed || !other || other.isClosed) return
    if (this.room.isPathless) this.#seekPath(spot)
    else this.#connect(spot, other)
    if (signal.k === 'offer') this.options.sendSignal(spot, { k: 'answer', sdp: this.id })
  }

  #connect(spot: string, other: FakeMesh): void {
    this.links.set(spot, { state: 'connected', other })
    this.options.onPeerState?.(spot, 'connected')
    const { microphone } = other
    if (microphone) this.options.onRemoteStream(spot, microphone.stream)
  }

  #seekPath(spot: string): void {
    if (this.links.get(spot)?.state === 'connecting') return
    const link: FakeLink = { state: 'connecting' }
    this.links.set(spot, link)
    this.#failLater(spot, link)
  }

  removePeer(spot: string): void {
    if (this.links.delete(spot)) this.options.onPeerClosed?.(spot)
  }

  get isClosed(): boolean {
    return this.closedAt !== undefined
  }

  close(): void {
    this.closedAt = Date.now()
    this.break()
  }

  /** The other sides notice only after a while. */
  break(): void {
    for (const mesh of this.room.meshes)
      for (const [spot, link] of mesh.links)
        if (link.other === this || mesh === this) mesh.#failLater(spot, link)
  }

  #failLater(spot: string, link: FakeLink): void {
    setTimeout(() => {
      if (this.isClosed || this.links.get(spot) !== link) return
      link.state = 'failed'
      this.options.onPeerState?.(spot, 'failed', 'no_route')
      // This side tries to restore the connection, which its browser then no longer calls failed.
      if (this.options.selfSpot < spot) this.options.onPeerState?.(spot, 'disconnected')
    }, LINK_FAILS_AFTER_MS)
  }
}
