import type { MeshSignal } from '@/protocol/events/mesh-signal'

export type LinkQuality = 'good' | 'degraded' | 'bad'

/** Why a link failed: what the TURN server answered, or that no path was found. */
export type LinkTrouble = 'relay_busy' | 'relay_rejected' | 'no_route'

export interface LinkSample {
  state: LinkQuality
  /** The largest share of our packets that the other side lost, from 0 to 1. */
  loss: number
  /** In bits per second; 0 if unknown. */
  availableBitrate: number
  /** In seconds; 0 if unknown. */
  rtt: number
  narrow: boolean
  packetsReceived: number
}

export interface MeshOptions {
  selfSpot: string
  iceServers: RTCIceServer[]
  /** Whether this device only listens and sends nothing. */
  receiveOnly: boolean
  /** Whether it is a video call, so that the others may send pictures. */
  isVideo?: boolean
  sendSignal: (spot: string, signal: MeshSignal) => void
  onRemoteStream: (spot: string, stream: MediaStream) => void
  onPeerClosed?: (spot: string) => void
  /**
   * Called when a device that left and came back gets a new connection. What was known of the old
   * one, such as that the device only listened, no longer holds.
   */
  onPeerReplaced?: (spot: string) => void
  /** `appliedBitrate` is the cap on the sound that we send, or 0 if there is none. */
  onLinkSample?: (spot: string, sample: LinkSample, appliedBitrate: number) => void
  /** `trouble` comes with the state "failed", once nothing more is tried. */
  onPeerState?: (spot: string, state: RTCPeerConnectionState, trouble?: LinkTrouble) => void
}

/** The connections of one call, one to each other spot. After `close`, every call does nothing. */
export interface Mesh {
  /** The spots of all links. */
  readonly peerDids: string[]
  peerState(spot: string): RTCPeerConnectionState | undefined
  /**
   * Whether the other device has closed the link, as when its page is reloaded. The state of the link
   * shows that only after some seconds, and a page that crashes cannot tell.
   */
  isClosedByPeer(spot: string): boolean
  setLocalStream(stream: MediaStream): void
  /** Sends the tracks of a new stream in place of the old ones, such as another microphone's. */
  replaceLocalStream(stream: MediaStream): Promise<void>
  addPeer(spot: string): Promise<void>
  handleSignal(spot: string, signal: MeshSignal): Promise<void>
  /** Opens links to new spots, closes those of others, and repeats unanswered offers. */
  reconcile(spots: Iterable<string>, options?: { stalledAfterMs?: number }): Promise<void>
  /**
   * Replaces a link that had been connected, because the device entered the call again. Only the
   * side that makes the offers does so; the other side replaces its link when the offer arrives.
   */
  renewPeer(spot: string): Promise<void>
  removePeer(spot: string): void
  close(): void
}

export type CreateMeshSession = (options: MeshOptions) => Mesh
