import type { MeshCandidate, MeshSignal } from '@/protocol/events/mesh-signal'
import { freshLadder, ladderCap, stepLadder } from './bitrate-ladder'
import { gradeLink } from './link-quality'
import { classifyRelayError } from './relay-errors'
import type { LinkQuality, LinkSample, LinkTrouble } from './types'

/** A link on which nothing has arrived for this long is shown as bad. */
const PEER_QUIET_MS = 1000
/** A connected link without new packets for this long counts as disconnected. */
const PEER_SILENT_MS = 20_000
/** So many times the offering side tries other network paths after a failure. */
const ICE_RESTART_LIMIT = 2
/** A link that has not found a single network path after this long has failed. */
const NO_PATH_LIMIT_MS = 45_000
/** How long a link waits for network paths before it looks for them again. */
const NO_PATH_RETRY_MS = 15_000
/** How long the answering side of a failed link waits for the other side to try again. */
const RESTART_LIMIT_MS = 5000
/** So many times an unanswered offer is repeated. */
const RENEGOTIATION_LIMIT = 3

export interface PeerLinkOptions {
  spot: string
  iceServers: RTCIceServer[]
  /** Of each pair of spots, one makes the offers and the other answers them. */
  makesOffers: boolean
  /** Whether to request video even if we send none, for example without a camera. */
  wantsVideo: boolean
  sendSignal: (signal: MeshSignal) => void
  onStream: (stream: MediaStream) => void
  onState: (state: RTCPeerConnectionState, trouble?: LinkTrouble) => void
}

/** The connection to one other spot. */
export class PeerLink {
  readonly #pc: RTCPeerConnection
  readonly #name: string
  /** Candidates that arrived before the description that they belong to. */
  #earlyCandidates: MeshCandidate[] = []
  #hasRemoteDescription = false
  #negotiatedAt = Date.now()
  #renegotiations = 0
  #iceRestarts = 0
  #relayTrouble: LinkTrouble | undefined
  #connectedAt: number | undefined
  #packetsReceived = 0
  #lastPacketAt = Date.now()
  #isSilent = false
  readonly #createdAt = Date.now()
  #hasGivenUp = false
  #ladder = freshLadder
  #appliedBitrate = 0

  #turn = Promise.resolve()
  #endWaits!: () => void
  readonly #closed = new Promise<void>((resolve) => (this.#endWaits = resolve))

  constructor(private readonly options: PeerLinkOptions) {
    this.#name = options.spot.slice(-8)
    this.#pc = new RTCPeerConnection({ iceServers: options.iceServers })
    this.#pc.onicecandidate = ({ candidate }) => {
      // The last event, which marks the end, has no candidate or an empty one.
      if (!candidate?.candidate) return
      const { sdpMid, sdpMLineIndex, usernameFragment } = candidate
      const c = { candidate: candidate.candidate, sdpMid, sdpMLineIndex, usernameFragment }
      options.sendSignal({ k: 'candidate', c })
    }
    this.#pc.ontrack = ({ track, streams }) =>
      options.onStream(streams[0] ?? new MediaStream([track]))
    this.#pc.onicecandidateerror = (event) => this.#noteRelayError(event)
    this.#pc.onconnectionstatechange = () => this.#followState()
  }

  get state(): RTCPeerConnectionState {
    return this.#pc.connectionState
  }

  /** Whether the other side has said that it closes the link. */
  get isClosedByPeer(): boolean {
    return this.#pc.getReceivers().some(({ transport }) => transport?.state === 'closed')
  }

  /** How long ago the link was first connected, in milliseconds; 0 if it never was. */
  get connectedForMs(): number {
    return this.#connectedAt === undefined ? 0 : Date.now() - this.#connectedAt
  }

  /** Sends those tracks of the stream that are not sent yet. */
  attach(stream: MediaStream): void {
    const sent = this.#pc.getSenders().map(({ track }) => track)
    for (const track of stream.getTracks())
      if (!sent.includes(track)) this.#pc.addTrack(track, stream)
  }

  /** Asks for sound without sending any. */
  listen(): void {
    if (!this.#pc.getTransceivers().length)
      this.#pc.addTransceiver('audio', { direction: 'recvonly' })
  }

  async replaceTracks(stream: MediaStream): Promise<void> {
    const tracks = stream.getTracks()
    for (const sender of this.#pc.getSenders()) {
      const replacement = tracks.find(({ kind }) => kind === sender.track?.kind)
      if (!replacement) continue
      try {
        await sender.replaceTrack(replacement)
      } catch (error) {
        console.warn(`[MeshSession] ${this.#name} дорожка не заменилась:`, error)
      }
    }
    if (this.state !== 'closed') this.attach(stream)
  }

  offer({ iceRestart = false } = {}): Promise<void> {
    this.#negotiatedAt = Date.now()
    return this.#inTurn(async () => {
      const offer = await this.#pc.createOffer({
        iceRestart,
        // Leave the option out instead of passing `false`, which would reject the peer's video.
        ...(this.options.wantsVideo && { offerToReceiveVideo: true }),
      })
      await this.#pc.setLocalDescription(offer)
      this.#sendDescription('offer', offer)
    })
  }

  /** Repeats an offer that has not been answered in time, or that has led nowhere. */
  async repeatStalledOffer(stalledAfterMs: number): Promise<void> {
    // Without a single path to try, a connection stays new and never fails. There may be one by now.
    const isStuck = this.#hasRemoteDescription && this.state === 'new'
    if (isStuck && Date.now() - this.#negotiatedAt > NO_PATH_RETRY_MS) return this.#restartIce()
    if (this.#hasRemoteDescription || this.#renegotiations >= RENEGOTIATION_LIMIT) return
    if (Date.now() - this.#negotiatedAt < stalledAfterMs) return
    const count = ++this.#renegotiations
    console.warn(
      `[MeshSession] Пара с ${this.#name} не продвинулась, пересогласование ${count} из ${RENEGOTIATION_LIMIT}`,
    )
    // Without the flag, the repeated offer would take back a restart that is under way.
    await this.offer({ iceRestart: this.#iceRestarts > 0 })
  }

  /** Whether an offer comes from another connection than the one that this link leads to. */
  isReplacedBy(sdp: string): boolean {
    const known = fingerprintOf(this.#pc.remoteDescription?.sdp)
    return known !== undefined && known !== fingerprintOf(sdp)
  }

  accept(signal: MeshSignal): Promise<void> {
    return this.#inTurn(async () => {
      if (signal.k === 'candidate') return this.#acceptCandidate(signal.c)
      if (!signal.sdp) return
      if (signal.k === 'answer') return this.#acceptAnswer(signal.sdp)
      await this.#setRemoteDescription({ type: 'offer', sdp: signal.sdp })
      const answer = await this.#pc.createAnswer()
      await this.#pc.setLocalDescription(answer)
      this.#sendDescription('answer', answer)
    })
  }

  /**
   * Measures the link and adapts the quality of the sound that we send. Returns undefined if the link
   * is not connected or has gone silent.
   */
  async probe(): Promise<{ sample: LinkSample; appliedBitrate: number } | undefined> {
    this.#giveUpSearch()
    if (this.state !== 'connected') return
    const reports: { type: string }[] = []
    try {
      const stats = await this.#pc.getStats()
      stats.forEach((report: { type: string }) => reports.push(report))
    } catch {
      return
    }
    if (this.state !== 'connected') return
    const sample = gradeLink(reports)
    const silentMs = this.#followSilence(sample.packetsReceived)
    if (this.#isSilent) return
    // The other figures are from before the silence, and say nothing of how much sound fits.
    if (silentMs > PEER_QUIET_MS) sample.state = 'bad'
    else await this.#adaptBitrate(sample.state)
    return { sample, appliedBitrate: this.#appliedBitrate }
  }

  close(): void {
    this.#pc.onicecandidate = null
    this.#pc.ontrack = null
    this.#pc.onicecandidateerror = null
    this.#pc.onconnectionstatechange = null
    this.#pc.close()
    this.#endWaits()
  }

  /**
   * Runs one step of the negotiation at a time. The browser never finishes a step during which the
   * connection is closed, so the wait ends then.
   */
  #inTurn(step: () => Promise<void>): Promise<void> {
    const done = this.#turn.then(() =>
      this.state === 'closed' ? undefined : Promise.race([step(), this.#closed]),
    )
    this.#turn = done.catch(() => {})
    return done
  }

  #sendDescription(k: 'offer' | 'answer', { sdp }: RTCSessionDescriptionInit): void {
    if (sdp) this.options.sendSignal({ k, sdp })
  }

  async #acceptAnswer(sdp: string): Promise<void> {
    if (this.#pc.signalingState === 'have-local-offer')
      await this.#setRemoteDescription({ type: 'answer', sdp })
  }

  async #setRemoteDescription(description: RTCSessionDescriptionInit): Promise<void> {
    await this.#pc.setRemoteDescription(description)
    this.#hasRemoteDescription = true
    for (const candidate of this.#earlyCandidates.splice(0)) await this.#addCandidate(candidate)
  }

  async #acceptCandidate(candidate: MeshCandidate): Promise<void> {
    if (!candidate.candidate) return
    if (this.#hasRemoteDescription) await this.#addCandidate(candidate)
    else this.#earlyCandidates.push(candidate)
  }

  /** A candidate that the browser refuses is skipped, because the others may do. */
  async #addCandidate(candidate: MeshCandidate): Promise<void> {
    try {
      await this.#pc.addIceCandidate(candidate)
    } catch (error) {
      console.warn(`[MeshSession] ${this.#name} кандидат не принят:`, error)
    }
  }

  #noteRelayError({ errorCode, url }: RTCPeerConnectionIceErrorEvent): void {
    const trouble = classifyRelayError(errorCode, url)
    if (!trouble) return
    this.#relayTrouble = trouble
    console.warn(
      `[MeshSession] ${this.#name} отказ сервера связи: ${errorCode} ${url} (${trouble})`,
    )
  }

  #followState(): void {
    const { state } = this
    console.info(`[MeshSession] ${this.#name} связь: ${state}`)
    if (state === 'connected') {
      this.#connectedAt ??= Date.now()
      this.#lastPacketAt = Date.now()
      this.#iceRestarts = 0
      this.#renegotiations = 0
      this.#relayTrouble = undefined
    }
    const isLastAttempt = this.options.makesOffers && this.#iceRestarts >= ICE_RESTART_LIMIT
    if (state === 'failed' && isLastAttempt) return this.#reportFailure()
    this.options.onState(state)
    if (state !== 'failed') return
    if (!this.options.makesOffers) {
      setTimeout(() => this.state === 'failed' && this.#reportFailure(), RESTART_LIMIT_MS)
      return
    }
    this.#restartIce().catch((error: unknown) =>
      console.warn(`[MeshSession] ${this.#name} путь не перезапущен:`, error),
    )
  }

  #reportFailure(): void {
    this.options.onState('failed', this.#relayTrouble ?? 'no_route')
  }

  /**
   * Reports a link as failed that has no path to try, which the browser leaves new for ever. A path
   * that appears later is still used.
   */
  #giveUpSearch(): void {
    if (this.#hasGivenUp || this.state !== 'new') return
    if (Date.now() - this.#createdAt <= NO_PATH_LIMIT_MS) return
    this.#hasGivenUp = true
    this.#reportFailure()
  }

  #restartIce(): Promise<void> {
    this.#iceRestarts++
    this.#hasRemoteDescription = false
    return this.offer({ iceRestart: true })
  }

  /**
   * Reports when the other side falls silent, and when it is heard again. Returns for how long nothing
   * has arrived.
   */
  #followSilence(packetsReceived: number): number {
    const now = Date.now()
    const isClosed = this.isClosedByPeer
    if (!isClosed && (packetsReceived > this.#packetsReceived || !this.#isSentTo())) {
      this.#packetsReceived = packetsReceived
      this.#lastPacketAt = now
      if (this.#isSilent) {
        this.#isSilent = false
        console.info(`[MeshSession] ${this.#name} снова слышен`)
        this.options.onState(this.state)
      }
      return 0
    }
    const silentMs = now - this.#lastPacketAt
    // The browser calls a connection that the other side has closed connected for some seconds more.
    if ((isClosed || silentMs > PEER_SILENT_MS) && !this.#isSilent) {
      this.#isSilent = true
      const seconds = Math.round(silentMs / 1000)
      console.warn(`[MeshSession] ${this.#name} молчит ${seconds} с — связь считаем потерянной`)
      this.options.onState('disconnected')
    }
    return silentMs
  }

  /** Whether the other side sends anything. One who only listens does not, and is not lost. */
  #isSentTo(): boolean {
    return this.#pc
      .getTransceivers()
      .some(({ currentDirection }) => /^(sendrecv|recvonly)$/.test(currentDirection ?? ''))
  }

  async #adaptBitrate(state: LinkQuality): Promise<void> {
    const before = this.#ladder
    this.#ladder = stepLadder(before, state, Date.now())
    const cap = ladderCap(this.#ladder)
    if (this.#ladder.step === before.step || cap === this.#appliedBitrate) return
    try {
      for (const sender of this.#pc.getSenders())
        if (sender.track?.kind === 'audio') await setMaxBitrate(sender, cap)
    } catch (error) {
      return console.warn('[MeshSession] Не удалось применить предел битрейта:', error)
    }
    this.#appliedBitrate = cap
    console.info(`[MeshSession] предел исходящего: ${cap || 'снят'}`)
  }
}

/** Identifies the connection that a description belongs to. */
const fingerprintOf = (sdp = ''): string | undefined => /^a=fingerprint:(.+)/m.exec(sdp)?.[1]

async function setMaxBitrate(sender: RTCRtpSender, cap: number): Promise<void> {
  const parameters = sender.getParameters()
  if (!parameters.encodings.length) parameters.encodings = [{}]
  for (const encoding of parameters.encodings)
    if (cap) encoding.maxBitrate = cap
    else delete encoding.maxBitrate
  await sender.setParameters(parameters)
}
