import type { Frame, LinkHello } from '../link/frames'
import type { SealedChannel } from '../link/sealed-channel'
import type { NodeTransport } from '../link/transport'
import type { ClientKeyStore } from './client-keys'
import type { DeviceKeyAccess, ServiceCard } from './device'
import type { NodeGateAnswer, GateRefusal, NodeGateState, NodeGate } from './gate'

export interface SessionDeps {
  inner: NodeTransport
  keys: ClientKeyStore
  gate: NodeGate
  device?: DeviceKeyAccess | undefined
  clientName?: string
  /** Returns the shell's background service, which the user's password lets in too. */
  vouchForService?: () => Promise<ServiceCard | undefined>
  serviceIsIn?: () => Promise<void>
  /** How long the node may owe the page a hello or an answer before the link is given up. */
  silenceLimitMs?: number | undefined
  /** Receives a line for the log about each thing that went wrong. */
  onRefused: (text: string) => void
}

export type NodeAnswer =
  | { ok: true; result: Frame }
  | { ok: false; refusal: GateRefusal; message: string }

/** The steps of one handshake. Each rejects with `HandshakeSuperseded` once a newer one has begun. */
export interface Handshake extends Pick<SessionDeps, 'gate' | 'keys' | 'device' | 'clientName'> {
  hello: LinkHello
  report: (text: string) => void
  /** Throws if a newer handshake has begun. */
  check: () => void
  /** Asks the user. Rejects if the question is withdrawn. */
  ask: (question: NodeGateState) => Promise<NodeGateAnswer>
  /** Sends a sealed request of the session and waits for its answer. */
  request: (frame: Frame, origin?: 'user' | 'auto') => Promise<NodeAnswer>
  /** Sends the opening of a session, which travels in the open, and waits for its answer. */
  open: (channel: SealedChannel, proof: Frame) => Promise<NodeAnswer>
  /** Forgets the link and connects again. */
  reconnect: () => void
  /** Waits longer after each refusal. */
  pause: (refusal: GateRefusal) => Promise<void>
}

/** A newer handshake has begun, or the link is gone. The older one ends without an error message. */
export class HandshakeSuperseded extends Error {
  override readonly name = 'HandshakeSuperseded'
}
