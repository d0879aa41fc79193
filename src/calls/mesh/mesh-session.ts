/*
 * Keeps one link to each other spot in a shared map, and passes signals, streams and states
 * between the links and the callbacks in the options, adding the spot to each. A rule that both
 * sides apply to the pair of spots decides who makes the offers; the other side creates its link
 * and waits. A timer measures the links until the session is closed.
 */
import { shouldCreateOffer } from '@/protocol/codes'
import type { MeshSignal } from '@/protocol/events/mesh-signal'
import { PeerLink } from './peer-link'
import type { CreateMeshSession, Mesh, MeshOptions } from './types'
import { usableIceServers } from './usable-ice-servers'

const LINK_PROBE_MS = 2000
/** An offer that has not been answered for this long is repeated. */
const STALLED_AFTER_MS = 8000
/** A device cannot vanish from a call and enter it again in less time. */
const SHORTEST_RETURN_MS = 3000

export const createMeshSession: CreateMeshSession = (options) => new MeshSession(options)

class MeshSession implements Mesh {
  readonly #links = new Map<string, PeerLink>()
  readonly #iceServers: RTCIceServer[]
  readonly #probeTimer = setInterval(() => void this.#probeLinks(), LINK_PROBE_MS)
  #localStream: MediaStream | undefined
  #isClosed = false
  #isProbing = false

  constructor(private readonly options: MeshOptions) {
    this.#iceServers = usableIceServers(options.iceServers)
  }

  get peerDids(): string[] {
    return [...this.#links.keys()]
  }

  peerState(spot: string): RTCPeerConnectionState | undefined {
    return this.#links.get(spot)?.state
  }

  isClosedByPeer(spot: string): boolean {
    return this.#links.get(spot)?.isClosedByPeer ?? false
  }

  /**
   * Keeps the stream for links that are created later. No offer is made here, so set it before
   * `addPeer` for the first offer to include the tracks.
   */
  setLocalStream(stream: MediaStream): void {
    this.#localStream = stream
    for (const link of this.#links.values()) this.#attachLocalTracks(link)
  }

  async replaceLocalStream(stream: MediaStream): Promise<void> {
    this.#localStream = stream
    if (this.options.receiveOnly) return
    await Promise.all([...this.#links.values()].map((link) => link.replaceTracks(stream)))
  }

  async addPeer(spot: string): Promise<void> {
    // The link enters the map before the offer is awaited, so a second call for the same spot
    // returns here.
    if (this.#isClosed || spot === this.options.selfSpot || this.#links.has(spot)) return
    const link = this.#createLink(spot)
    if (this.#makesOffersTo(spot)) await link.offer()
  }

  async handleSignal(spot: string, signal: MeshSignal): Promise<void> {
    if (this.#isClosed || spot === this.options.selfSpot) return
    // Only an offer can create or replace a link. Answers and candidates for an unknown spot are
    // dropped. A replacement made here sends no offer, because `accept` answers the one that came.
    if (signal.k === 'offer' && signal.sdp) {
      if (this.#links.get(spot)?.isReplacedBy(signal.sdp)) this.#replaceLink(spot)
      else if (!this.#links.has(spot)) this.#createLink(spot)
    }
    await this.#links.get(spot)?.accept(signal)
  }

  async reconcile(
    spots: Iterable<string>,
    { stalledAfterMs = STALLED_AFTER_MS }: { stalledAfterMs?: number } = {},
  ): Promise<void> {
    if (this.#isClosed) return
    const wanted = new Set(spots)
    for (const spot of this.peerDids) if (!wanted.has(spot)) this.removePeer(spot)
    const settle = async (spot: string) => {
      const link = this.#links.get(spot)
      if (!link) await this.addPeer(spot)
      else if (this.#makesOffersTo(spot)) await link.repeatStalledOffer(stalledAfterMs)
    }
    // Each failure is caught on its own, so one spot cannot reject the whole call.
    await Promise.all(
      [...wanted].map((spot) =>
        settle(spot).catch((error: unknown) =>
          console.warn(`[MeshSession] Пара с ${spot.slice(-8)} не поднялась:`, error),
        ),
      ),
    )
  }

  async renewPeer(spot: string): Promise<void> {
    const link = this.#links.get(spot)
    if (!link || !this.#makesOffersTo(spot)) return
    // A link that never connected counts as 0 ms and is kept too. One connected for 2 s is
    // replaced only if the other side has closed it.
    if (!link.isClosedByPeer && link.connectedForMs < SHORTEST_RETURN_MS) return
    await this.#replaceLink(spot).offer()
  }

  removePeer(spot: string): void {
    const link = this.#links.get(spot)
    if (!link) return
    // Deleted before the callback runs, so that `onPeerClosed` no longer finds the spot among the
    // links.
    this.#links.delete(spot)
    link.close()
    this.options.onPeerClosed?.(spot)
  }

  close(): void {
    // Set first, so that a callback run by the removals below cannot add a link again.
    this.#isClosed = true
    clearInterval(this.#probeTimer)
    for (const spot of this.peerDids) this.removePeer(spot)
  }

  #makesOffersTo(spot: string): boolean {
    return shouldCreateOffer(this.options.selfSpot, spot)
  }

  #createLink(spot: string): PeerLink {
    const { sendSignal, onRemoteStream, onPeerState } = this.options
    const link = new PeerLink({
      spot,
      iceServers: this.#iceServers,
      makesOffers: this.#makesOffersTo(spot),
      wantsVideo: this.options.isVideo ?? false,
      sendSignal: (signal) => sendSignal(spot, signal),
      onStream: (stream) => onRemoteStream(spot, stream),
      onState: (state, trouble) => onPeerState?.(spot, state, trouble),
    })
    // Overwrites any entry without closing it, so callers first make sure that the spot has no
    // link.
    this.#links.set(spot, link)
    this.#attachLocalTracks(link)
    return link
  }

  #replaceLink(spot: string): PeerLink {
    this.removePeer(spot)
    this.options.onPeerReplaced?.(spot)
    const link = this.#createLink(spot)
    // A new connection fires no event for its initial state, so it is reported here, after the old
    // link's closing and the replacement.
    this.options.onPeerState?.(spot, link.state)
    return link
  }

  #attachLocalTracks(link: PeerLink): void {
    if (this.options.receiveOnly) link.listen()
    else if (this.#localStream) link.attach(this.#localStream)
  }

  async #probeLinks(): Promise<void> {
    // Links are measured one after another, so a round can outlast the interval; the next tick is
    // then skipped.
    if (this.#isProbing) return
    this.#isProbing = true
    for (const [spot, link] of this.#links) {
      const probe = await link.probe()
      // The link may have been removed or replaced during the wait, and its sample must not be
      // credited to the successor.
      if (probe && this.#links.get(spot) === link)
        this.options.onLinkSample?.(spot, probe.sample, probe.appliedBitrate)
    }
    this.#isProbing = false
  }
}
