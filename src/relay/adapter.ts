import type { TransportEnvelope } from '@/protocol/types'
import type { ServerFrames } from './frames'
import { getPoolRouter, type PoolRouter } from './router'
import type { EnvelopeSendState, PoolRouterConfig } from './state'

const DRAIN_POLL_MS = 20

/** The relays as the chat service sees them: one transport for all chats. */
export class WebSocketAdapter {
  currentAvatarId = ''
  currentChatId = ''
  /** Chats that were subscribed by `connect`. */
  readonly #subscribedChats = new Set<string>()

  constructor(private readonly router: PoolRouter) {}

  /** Connects what is not connected yet, and subscribes the chat once. */
  async connect(avatarId: string, chatId: string): Promise<void> {
    this.currentAvatarId = avatarId
    this.currentChatId = chatId
    if (!this.router.isInitialized) await this.router.initialize()
    if (this.router.getConnections().length) await this.router.attachUnservedPools()
    else if (this.router.getPools().length) await this.router.connectAll()

    if (this.#subscribedChats.has(chatId)) return
    this.#subscribedChats.add(chatId)
    this.router.subscribe(chatId)
  }

  disconnect = (): void => this.router.disconnectAll()

  isConnected = (): boolean =>
    this.router.getConnections().some(({ status }) => status === 'connected')

  subscribe = (chatId: string): void => this.router.subscribe(chatId)

  unsubscribe(chatId: string): void {
    this.#subscribedChats.delete(chatId)
    this.router.unsubscribe(chatId)
  }

  isSubscribed = (chatId: string): boolean =>
    this.#subscribedChats.has(chatId) || this.router.isSubscribed(chatId)

  /** Resolves when the relay has acknowledged the envelope. */
  sendTransportEnvelope = (envelope: TransportEnvelope): Promise<void> =>
    this.router.sendTransportEnvelopeTracked(envelope)

  sendTransportEnvelopeNoAck = (envelope: TransportEnvelope): void =>
    this.router.sendTransportEnvelope(envelope)

  /** Sends now or never; answers which. */
  sendTransportEnvelopeEphemeral = (envelope: TransportEnvelope): boolean =>
    this.router.sendTransportEnvelopeEphemeral(envelope)

  /** Waits until the chat's socket has at most so many bytes left to write. */
  async waitForDrain(chatId: string, highWaterMark: number): Promise<void> {
    for (;;) {
      const buffered = this.router.bufferedAmountForChat(chatId)
      if (buffered === null) throw new Error('Not connected')
      if (buffered <= highWaterMark) return
      await new Promise((resolve) => setTimeout(resolve, DRAIN_POLL_MS))
    }
  }

  onV3Envelope = (listener: (envelope: TransportEnvelope) => void): (() => void) =>
    this.router.onV3Envelope((envelope) => listener(envelope))

  /** Told of each relay that comes or goes; `isConnected` answers for all of them. */
  onConnectionChange = (listener: (connected: boolean) => void): (() => void) =>
    this.router.onConnection((_, connected) => guarded('Connection', () => listener(connected)))

  onEnvelopeState = (
    listener: (id: string, chatId: string, state: EnvelopeSendState) => void,
  ): (() => void) => this.router.onEnvelopeState(listener)

  /** Told when a relay acknowledges an own envelope. */
  onMessageStatus = (listener: (id: string, status: 'sent') => void): (() => void) =>
    this.router.onEnvelopeState((id, _, state) => {
      if (state === 'acked') guarded('Status', () => listener(id, 'sent'))
    })

  setCurrentAvatarId(id: string): void {
    this.currentAvatarId = id
  }

  setCurrentChatId(id: string): void {
    this.currentChatId = id
  }

  requestIceServers = (chatId: string): Promise<ServerFrames['ice_servers']> =>
    this.router.requestIceServers(chatId)

  getPoolRouter = (): PoolRouter => this.router
}

function guarded(name: 'Connection' | 'Status', tell: () => void): void {
  try {
    tell()
  } catch (error) {
    console.error(`[WebSocketAdapter] ${name} handler error:`, error)
  }
}

let pageAdapter: WebSocketAdapter | undefined

/** The page's own transport; the first caller's configuration counts. */
export const getWebSocketAdapter = (config?: Partial<PoolRouterConfig>): WebSocketAdapter =>
  (pageAdapter ??= new WebSocketAdapter(getPoolRouter(config)))
