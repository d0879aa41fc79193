import { countWork } from '@/base/counters'
import type { ConcurrencyLimiter } from '@/base/limiter'
import { Listeners } from '@/base/listeners'
import type { Bytes } from '@/protocol/encoding'
import type { BlobFrame, BlobMessage, BlobPeer } from '@/protocol/events/blob-frames'
import type { DownloadStallReason } from '@/storage/schema'
import { ChunkWaiters } from './chunk-waiters'
import type { Claim } from './claim'
import { deal } from './deal'
import { decodeChunk } from './decode-chunk'
import type { BlobTransferDeps } from './deps'
import { DownloadCancelledError, DownloadStalledError } from './errors'
import { Holders } from './holders'
import { BLOB_MIN_GAP_MS, Pace } from './pace'
import { peerKey, peerLabel, postFrame } from './peers'

/** The most chunks that one holder may have outstanding. */
export const BLOB_CLAIM_WINDOW = 16
const BLOB_NO_ANSWER_MS = 10_000
const BLOB_IDLE_HOLDER_ROUNDS = 2
/** A download whose holders answer but send nothing good gives up after this long. */
const BLOB_IDLE_HOLDER_MS = 60_000

export interface DownloadOptions {
  onProgress?: ((received: number, total: number) => void) | undefined
  /** The member who announced the file. */
  senderDid?: string | undefined
  /** A peer known to hold chunks. The denials of quicker members do not count until it replies. */
  knownHolder?: BlobPeer | undefined
  /** Awaited before a chunk that passed its hash is stored. If it throws, the download fails. */
  beforeStore?: ((hash: string, bytes: Bytes) => void | Promise<void>) | undefined
}

export interface DownloadDeps extends BlobTransferDeps {
  /** Stores the chunks of all of a chat's downloads one at a time, in the order they arrived. */
  arrivals: ConcurrencyLimiter
  onEnd(): void
  /** Called when the download stalls because all who answered lack the `missing` chunks. */
  onDenied(missing: string[]): void
}

type BeaconReason = 'silence' | 'priority' | 'window' | 'rollcall' | 'reconnect'
type Timer = ReturnType<typeof setTimeout> | undefined

/**
 * Fetches the missing chunks of one file. It first asks who holds them, then sends beacons that
 * divide them among those who answered: whenever a holder has delivered half of its share, and
 * after a silence.
 */
export class Download {
  /** Resolves when every chunk is stored. */
  readonly result: Promise<void>
  readonly progressListeners = new Listeners<[received: number, total: number]>(
    '[BlobTransfer] Progress listener failed:',
  )
  readonly holders: Holders

  /** The chunks that are not stored yet, the most urgent first. */
  #needed: Set<string>
  /** The needed chunks that have passed their hash and wait to be stored. */
  readonly #pending = new Set<string>()
  #priority = new Set<string>()
  readonly #waiters: ChunkWaiters
  readonly #pace: Pace
  readonly #window: number
  #phase: 'request' | 'streaming' | 'ended' = 'request'
  #resolve!: () => void
  #reject!: (error: unknown) => void
  #lastWrite: Promise<unknown> = Promise.resolve()

  readonly #startedAt = Date.now()
  #lastAnswerAt = this.#startedAt
  #lastProgressAt = this.#startedAt
  #idleRounds = 0
  #lastBeaconKey = ''
  #quietTimer: Timer
  #rollcallTimer: Timer
  #pendingBeacon: Timer

  constructor(
    private readonly deps: DownloadDeps,
    private readonly fileId: string,
    private readonly allChunks: readonly string[],
    private readonly options: DownloadOptions,
  ) {
    this.#needed = new Set(allChunks)
    this.#waiters = new ChunkWaiters(fileId)
    this.#pace = new Pace(deps.options?.initialQuietOverride)
    this.#window = deps.options?.claimWindowOverride ?? BLOB_CLAIM_WINDOW
    this.holders = new Holders(this.#pending, this.#pace)
    if (options.knownHolder) this.holders.noteAnswer(options.knownHolder)
    this.result = new Promise((resolve, reject) => {
      this.#resolve = resolve
      this.#reject = reject
    })
    this.#beginDownload().catch((error: unknown) => this.fail(error))
  }

  get progress(): { received: number; total: number } {
    const total = this.allChunks.length
    return { received: total - this.#needed.size, total }
  }

  get hasIdleHolders(): boolean {
    return this.#idleRounds >= BLOB_IDLE_HOLDER_ROUNDS
  }

  /** False until we know which chunks are stored already and have asked for the rest. */
  get hasAsked(): boolean {
    return this.holders.beaconSeq > 0
  }

  get #hasEnded(): boolean {
    return this.#phase === 'ended'
  }

  /** Stops asking for the chunks that are stored by now, also by another download. */
  async takeStored(): Promise<void> {
    const held = await this.deps.blobStore.filterAvailable([...this.#needed])
    if (this.#hasEnded) return
    for (const hash of held) this.#noteStored(hash)
    this.#emitProgress()
    if (!this.#needed.size) this.#completeDownload()
  }

  prioritize(hashes: readonly string[]): void {
    this.#priority = new Set(this.#stillNeeded(hashes))
    if (!this.#priority.size) return
    this.#needed = new Set([...this.#priority, ...this.#needed])
    if (this.hasAsked) this.#maybeBeacon('priority')
  }

  whenStored(hashes: readonly string[], timeoutMs?: number): Promise<void> {
    return this.#waiters.wait(this.#stillNeeded(hashes), timeoutMs)
  }

  /** Asks again after a reconnection, since whatever was under way is lost. */
  resend(): void {
    if (!this.hasAsked) return
    const { claims } = this.holders
    for (const claim of claims) claim.reset()
    this.#pace.noteReconnect()
    this.#phase = 'request'
    this.#lastAnswerAt = this.#lastProgressAt = Date.now()
    if (claims.length) this.#maybeBeacon('reconnect')
    else this.#sendRequest()
    this.#resetQuietTimer()
  }

  cancel(): void {
    this.#giveUp(new DownloadCancelledError(this.fileId))
  }

  /**
   * Fails the download and notifies the holders that it has ended. Otherwise they would keep claiming
   * chunks that they have already sent and we have dropped.
   */
  #giveUp(error: unknown): void {
    if (this.hasAsked && !this.#hasEnded) postFrame(this.deps, this.fileId, { kind: 'complete' })
    this.fail(error)
  }

  fail(error: unknown): void {
    if (this.#hasEnded) return
    this.#end()
    this.#waiters.fail(error)
    // Reject only after the last write, because the caller may then delete the file's chunks.
    const reject = () => this.#reject(error)
    this.#lastWrite.then(reject, reject)
  }

  // ── Replies from holders ──

  handleBlobSendClaim({ sender, hashes }: BlobFrame<'claim'>): void {
    this.#lastAnswerAt = Date.now()
    this.#pace.noteClaim()
    const claim = this.holders.noteClaim(sender, this.#stillNeeded(hashes))
    this.#log(`BSC from ${peerLabel(sender)}: ${claim.chunks.size} chunks claimed`)
    this.#checkWindow(claim)
    this.#scheduleRollcall()
  }

  handleBlobNotHeld({ sender, hashes }: BlobFrame<'not-held'>): void {
    this.#lastAnswerAt = Date.now()
    const denied = this.#stillNeeded(hashes)
    this.holders.noteDenial(sender, denied)
    this.#log(`BRN from ${peerLabel(sender)}: ${hashes.length} chunks not held`)
    const claim = this.holders.claimOf(sender)
    if (claim && denied.filter((hash) => claim.chunks.delete(hash)).length) this.#checkWindow(claim)
    if (denied.some((hash) => this.#isDenied(hash))) this.#scheduleRollcall()
  }

  /** Checks the chunk first, so that wrong bytes neither count as progress nor block a good copy. */
  async handleBlobResponse(frame: BlobFrame<'chunk'>): Promise<void> {
    const { sender, hash } = frame
    this.#lastAnswerAt = Date.now()
    this.holders.noteAnswer(sender)
    if (!this.#wants(frame)) return
    const bytes = await decodeChunk(frame)
    if (!bytes) return this.holders.claimOf(sender)?.noteBadChunk()
    if (!this.#wants(frame)) return

    this.#pending.add(hash)
    this.#phase = 'streaming'
    this.#lastProgressAt = Date.now()
    this.#idleRounds = 0
    this.#pace.noteChunk()
    this.holders.claimOf(sender)?.noteGoodChunk()
    this.#pace.flowExpected = this.holders.isFlowExpected()
    this.#resetQuietTimer()
    void this.deps.arrivals.run(() =>
      this.#store(hash, bytes).catch((error: unknown) => this.#giveUp(error)),
    )
  }

  #wants({ sender, hash }: BlobFrame<'chunk'>): boolean {
    if (this.#hasEnded || !this.#needed.has(hash) || this.#pending.has(hash)) return false
    // Chunks sent to other members reach us too, at their pace. They must not pile up in memory
    // when our disk is slower.
    if (this.#pending.size < 2 * this.#window) return true
    return this.holders.claimOf(sender)?.chunks.has(hash) ?? false
  }

  async #store(hash: string, bytes: Bytes): Promise<void> {
    if (this.#hasEnded) return
    await this.options.beforeStore?.(hash, bytes)
    if (this.#hasEnded) return
    this.#lastWrite = this.deps.blobStore.put(hash, bytes, this.deps.chatId)
    await this.#lastWrite
    if (this.#hasEnded) return

    this.#noteStored(hash)
    for (const claim of this.holders.claims) if (claim.chunks.delete(hash)) this.#checkWindow(claim)
    this.#emitProgress()
    if (!this.#needed.size) this.#completeDownload()
    else if (this.#everyoneDeniedRest()) this.#scheduleRollcall()
  }

  // ── Asking ──

  async #beginDownload(): Promise<void> {
    await this.takeStored()
    if (this.#hasEnded) return
    this.#sendRequest()
    this.#resetQuietTimer()
  }

  #sendRequest(): void {
    this.#log(`Sending BRQ: ${this.#needed.size} chunks needed`)
    this.#ask({ kind: 'request', need: [...this.#needed] })
  }

  #ask(message: BlobMessage): void {
    postFrame(this.deps, this.fileId, message)
    this.holders.beaconSeq++
    this.#pace.noteBeacon()
  }

  #checkWindow(claim: Claim): void {
    if (claim.takeTopUp()) this.#maybeBeacon('window')
  }

  #maybeBeacon(reason: BeaconReason): void {
    const cooldown = reason === 'priority' ? 0 : this.#pace.beaconCooldown()
    if (cooldown <= 0) return this.#sendBeacon(reason)
    this.#pendingBeacon ??= setTimeout(() => {
      this.#pendingBeacon = undefined
      this.#maybeBeacon(reason)
    }, cooldown)
  }

  #sendBeacon(reason: BeaconReason): void {
    const missing = [...this.#needed].filter((hash) => !this.#pending.has(hash))
    const claimed = this.holders.claimedChunks()
    const open = missing.filter((hash) => !claimed.has(hash))
    if (!(reason === 'silence' || reason === 'priority' ? missing : open).length) return

    const roster = this.holders.roster(this.#window)
    const key = [...roster.map(({ holder }) => peerKey(holder)).sort(), ...open].join()
    if (reason === 'rollcall') {
      const hasTaker = roster.some(({ isFresh, room }) => isFresh && room >= this.#window / 2)
      if (key === this.#lastBeaconKey || (roster.length && !hasTaker)) return
    }
    this.#lastBeaconKey = key

    const { need, shares } = deal(open, this.#priority, roster, this.#window)
    const counts = `${open.length} open of ${missing.length} missing, ${shares.length} assigned`
    this.#log(`[${this.#phase}] Beacon (${reason}): ${counts}, roster ${roster.length}`)
    countWork(`file.beacon.${reason}`)
    this.#ask({
      kind: 'beacon',
      need: [...need, ...missing.filter((hash) => claimed.has(hash))],
      shares: roster.length ? shares : undefined,
    })
    this.holders.noteDeal({ need, shares })
  }

  /** Waits for a pause in the replies before acting, so the quickest holder does not decide alone. */
  #scheduleRollcall(): void {
    clearTimeout(this.#rollcallTimer)
    if (this.#hasEnded) return
    this.#rollcallTimer = setTimeout(() => {
      const error = new DownloadStalledError(this.fileId, this.#denialReason())
      this.#waiters.fail(error, (hash) => this.#isDenied(hash))
      if (this.#phase === 'request' && this.#everyoneDeniedRest()) this.#stall(error.reason)
      else this.#maybeBeacon('rollcall')
    }, BLOB_MIN_GAP_MS)
  }

  #resetQuietTimer(): void {
    clearTimeout(this.#quietTimer)
    const untilIdle = this.#lastProgressAt + BLOB_IDLE_HOLDER_MS - Date.now()
    const delay = Math.min(this.#pace.quietMs, untilIdle)
    this.#quietTimer = setTimeout(() => this.#handleSilence(), delay)
  }

  #handleSilence(): void {
    const now = Date.now()
    this.#phase = 'request'
    // While chunks wait for a slow disk, the holders' windows are full and the silence is our own.
    if (this.#pending.size) this.#lastAnswerAt = this.#lastProgressAt = now
    if (now - this.#lastAnswerAt >= BLOB_NO_ANSWER_MS) return this.#stall('no-answer')
    if (this.#everyoneDeniedRest()) return this.#stall(this.#denialReason())
    if (now - this.#lastProgressAt >= BLOB_IDLE_HOLDER_MS) return this.#stall('idle-holder')
    if (this.holders.claims.length) this.#idleRounds++
    for (const claim of this.holders.claims) claim.noteSilence()
    this.#maybeBeacon('silence')
    this.#pace.noteSilence()
    this.#resetQuietTimer()
  }

  // ── Ending ──

  #isDenied(hash: string): boolean {
    return !this.#pending.has(hash) && this.holders.deniedByEveryone(hash)
  }

  #everyoneDeniedRest(): boolean {
    for (const hash of this.#needed) if (!this.#isDenied(hash)) return false
    return true
  }

  #denialReason(): DownloadStallReason {
    const { senderDid } = this.options
    return !senderDid || this.holders.hasAnswered(senderDid) ? 'waiting-holder' : 'waiting-sender'
  }

  #stall(reason: DownloadStallReason): void {
    const missing = `${this.#needed.size} of ${this.allChunks.length} chunks missing`
    this.#log(`Download stalled (${reason}): ${missing}`)
    countWork(`file.download.stalled.${reason}`)
    if (this.#everyoneDeniedRest()) this.deps.onDenied([...this.#needed])
    this.fail(new DownloadStalledError(this.fileId, reason))
  }

  #completeDownload(): void {
    if (this.#hasEnded) return
    this.#end()
    if (this.hasAsked) {
      this.#log(`Download complete: ${this.allChunks.length} chunks`)
      postFrame(this.deps, this.fileId, { kind: 'complete' })
    }
    this.#resolve()
  }

  #end(): void {
    this.#phase = 'ended'
    for (const timer of [this.#quietTimer, this.#rollcallTimer, this.#pendingBeacon])
      clearTimeout(timer)
    this.deps.onEnd()
  }

  // ── Bookkeeping ──

  #stillNeeded(hashes: readonly string[]): string[] {
    return hashes.filter((hash) => this.#needed.has(hash))
  }

  #noteStored(hash: string): void {
    for (const set of [this.#pending, this.#needed, this.#priority]) set.delete(hash)
    this.#waiters.noteStored(hash)
  }

  #emitProgress(): void {
    const { received, total } = this.progress
    this.progressListeners.emit(received, total)
  }

  #log(text: string): void {
    console.log(`[BlobTransfer] +${Date.now() - this.#startedAt}ms ${text}`)
  }
}
