import { sleep } from '@/base/sleep'
import type { TransportEnvelope } from '@/protocol/types'
import type { ServerFrames } from './frames'
import { RelayError } from './relay-error'
import { getPoolRouter, type PoolRouter } from './router'
import type { EnvelopeSendState, PoolRouterConfig } from './router-state'

const DRAIN_POLL_MS = 20

/** The chat service's view of the relays: a single transport for all chats. */
export class WebSocketAdapter {
  constructor(private readonly router: PoolRouter) {}

  /** Connects any pools that are not connected yet, and subscribes to the chat. */
  async connect(chatId: string): Promise<void> {
    if (!this.router.isInitialized) await this.router.initialize()
    if (this.router.getConnections().length) await this.router.attachUnservedPools()
    else if (this.router.getPools().length) await this.router.connectAll()
    if (!this.isSubscribed(chatId)) this.router.subscribe(chatId)
  }

  disconnect = (): void => this.router.disconnectAll()

  isConnected = (): boolean =>
    this.router.getConnections().some(({ status }) => status === 'connected')

  subscribe = (chatId: string): void => this.router.subscribe(chatId)
  unsubscribe = (chatId: string): void => this.router.unsubscribe(chatId)
  /** Whether a relay has confirmed the chat's subscription. */
  isSubscribed = (chatId: string): boolean => this.router.isSubscribed(chatId)

  /** Resolves when the relay has acknowledged the envelope. */
  sendTransportEnvelope = (envelope: TransportEnvelope): Promise<void> =>
    this.router.sendTransportEnvelopeTracked(envelope)

  /** Takes an envelope out of the queue. Returns false if it is not waiting there. */
  withdrawEnvelope = (envelopeId: string): boolean => this.router.withdrawEnvelope(envelopeId)

  sendTransportEnvelopeNoAck = (envelope: TransportEnvelope): void =>
    this.router.sendTransportEnvelope(envelope)

  /**
   * Sends the envelope only if its pool is ready right now; never queues it. Returns whether it was
   * sent.
   */
  sendTransportEnvelopeEphemeral = (envelope: TransportEnvelope): boolean =>
    this.router.sendTransportEnvelopeEphemeral(envelope)

  /**
   * Resolves once the chat's socket has at most `highWaterMark` bytes buffered. Rejects if it is
   * not connected.
   */
  async waitForDrain(chatId: string, highWaterMark: number): Promise<void> {
    for (;;) {
      const buffered = this.router.bufferedAmountForChat(chatId)
      if (buffered === null) throw new RelayError('Not connected')
      if (buffered <= highWaterMark) return
      await sleep(DRAIN_POLL_MS)
    }
  }

  /** Lets an envelope that was dropped be received if it is sent again. */
  forgetEnvelope = (envelope: TransportEnvelope): void => this.router.forgetEnvelope(envelope)

  onV3Envelope = (listener: (envelope: TransportEnvelope) => void): (() => void) =>
    this.router.onV3Envelope((envelope) => listener(envelope))

  /**
   * Fires whenever any single relay connects or disconnects. Use `isConnected` for the overall
   * state.
   */
  onConnectionChange = (listener: (connected: boolean) => void): (() => void) =>
    this.router.onConnection((_, connected) => guarded('Connection', () => listener(connected)))

  onEnvelopeState = (
    listener: (id: string, chatId: string, state: EnvelopeSendState) => void,
  ): (() => void) => this.router.onEnvelopeState(listener)

  /** Fires when a relay acknowledges an envelope that we sent. */
  onMessageStatus = (listener: (id: string, status: 'sent') => void): (() => void) =>
    this.router.onEnvelopeState((id, _, state) => {
      if (state === 'acked') guarded('Status', () => listener(id, 'sent'))
    })

  requestIceServers = (chatId: string): Promise<ServerFrames['ice_servers']> =>
    this.router.requestIceServers(chatId)

  getPoolRouter = (): PoolRouter => this.router
}

function guarded(name: 'Connection' | 'Status', callback: () => void): void {
  try {
    callback()
  } catch (error) {
    console.error(`[WebSocketAdapter] ${name} handler error:`, error)
  }
}

let pageAdapter: WebSocketAdapter | undefined

/** Returns the page's shared adapter. Only the first call's `config` is used. */
export const getWebSocketAdapter = (config?: Partial<PoolRouterConfig>): WebSocketAdapter =>
  (pageAdapter ??= new WebSocketAdapter(getPoolRouter(config)))
