import type { SealedEvent } from '@/chat/send/sealing'
import type { IncomingCallEvent } from '@/protocol/events/calls'
import type { ProtocolEvent } from '@/protocol/types'
import type { OpenMicrophone } from '../audio/types'
import type { CreateMeshSession } from '../mesh/types'
import type { CallTabs } from './call-tabs'
import type { CallMedia } from './types'

export interface CallDeps {
  /** Returns the DID with which the user takes part in the chat, or an empty string without one. */
  getDidIn(chatId: string): string
  getDeviceId(): string
  /** Returns whether the member has a seat now, or undefined if the chat's roster does not tell. */
  isSeated(chatId: string, did: string): boolean | undefined
  /** Whether the user has blocked the person. */
  isBlocked(did: string): boolean
  hasPeers(chatId: string): boolean
  isOnline(did: string): boolean
  /** Whether a relay forwards the chat's events to us now. */
  canHear(chatId: string): boolean
  /** Whether the others accept what the user sends. The readers of a channel cannot take part in its calls. */
  mayPost(chatId: string): Promise<boolean>
  /** Returns the DIDs of the other people in the chat who can take part in its calls. */
  getChatPeers(chatId: string): Promise<readonly string[]>
  /** Returns an empty string for an unknown member. */
  getParticipantName(chatId: string, did: string): string
  /** Returns the offer of a recent call if it is in this device's log. */
  findOffer(
    chatId: string,
    cid: string,
  ): Promise<Extract<IncomingCallEvent, { kind: 'offer' }> | undefined>

  /**
   * Sends an event that is not logged, for one member if `to` is given. Events leave in the order of
   * the calls. A failure is logged.
   */
  sendEnvelope(event: ProtocolEvent, chatId: string, to?: string): void
  /** Publishes a logged event. Rejects if it could not be published. */
  sendCallEvent(event: ProtocolEvent | SealedEvent, chatId: string): Promise<void>
  /** Signs and encrypts an event ahead. */
  sealCallEvent(event: ProtocolEvent, chatId: string): Promise<SealedEvent>
  /** Sends a sealed event without any delay, and does not log it. Returns false if there is no connection. */
  sendSealedEvent(event: SealedEvent): boolean
  getIceServers(chatId: string): Promise<RTCIceServer[]>

  getUserMedia(media: CallMedia, deviceId: string): Promise<MediaStream>
  openMicrophone: OpenMicrophone
  loadMesh(): Promise<CreateMeshSession>
  tabs: CallTabs
}
