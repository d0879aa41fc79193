/*
 * Answers other members' asks for file chunks and streams the chunks that fall to this device. An
 * ask is checked against the store, then answered with what is absent and what is queued, and a
 * background loop sends the chunks one by one. A session for each file and requester keeps the
 * queue, the tab lock and the streaming flag between asks, so a later ask reshapes the queue of a
 * loop that is already running. Removing a session from the map stops its loop.
 */
import { errorMessageOf } from '@/base/errors'
import { sleep } from '@/base/sleep'
import { tryTabLock } from '@/platform/tabs/tab-locks'
import { uint8ArrayToBase64 } from '@/protocol/encoding'
import { BLOB_FRAME_CODES, type BlobFrame, type BlobPeer } from '@/protocol/events/blob-frames'
import type { BlobTransferDeps } from './deps'
import { peerKey, peerLabel, postFrame, sendFrame } from './peers'
import { SendQueue } from './send-queue'

const BLOB_SEND_DELAY_MS = 0
/** A requester that stalls does not say so. Its session is dropped after this long. */
const BLOB_RESPONDER_IDLE_MS = 300_000

type Ask = BlobFrame<'request' | 'beacon'>

/** Serves one file to one requester. */
interface Session {
  key: string
  fileId: string
  requester: BlobPeer
  queue: SendQueue
  isStreaming: boolean
  lastHeardAt: number
  releaseLock(): void
}

export interface ChunkServerDeps extends BlobTransferDeps {
  isDownloading(fileId: string): boolean
}

const sessionKey = (fileId: string, requester: BlobPeer) => `${fileId}:${peerKey(requester)}`

/** Replies to other members' requests for chunks, and streams the chunks that are dealt to us. */
export class ChunkServer {
  readonly #responders = new Map<string, Session>()
  /** The chunks sent of each file. All who request the file receive them, whoever they were for. */
  readonly #sent = new Map<string, Set<string>>()
  #isDisposed = false

  constructor(private readonly deps: ChunkServerDeps) {}

  /** Resolves once the frame is answered. Its chunks follow in the background. */
  async serve(frame: Ask): Promise<void> {
    const { deps } = this
    const { fileId, need } = frame
    const isRequest = frame.kind === 'request'
    if (this.#isDisposed) return
    if (deps.isDownloading(fileId)) return log(frame, 'молчу — сам качаю этот файл')
    this.#sweepIdleSessions()

    // Chunks that may not be served here never reach the store lookup, so they are denied just
    // like chunks we lack.
    const servable = (await deps.servable?.(fileId, need)) ?? need
    const held = new Set(await deps.blobStore.filterAvailable([...servable]))
    if (!held.size) {
      log(frame, `не держу ни одного из ${need.length}${isRequest ? ' — BRN' : ''}`)
      if (isRequest) postFrame(deps, fileId, { kind: 'not-held', hashes: need })
      return
    }
    const session = await this.#openSession(frame)
    if (!session) return

    const { mine, elsewhere } = this.#splitShares(frame)
    // A request is denied everything we lack, a beacon only what it dealt to us. If a, b and c are
    // needed, we hold a, and a beacon deals us a and b, it is denied b; a request is denied b and
    // c.
    const absent = (isRequest ? need : mine).filter((hash) => !held.has(hash))
    if (absent.length) postFrame(deps, fileId, { kind: 'not-held', hashes: absent })

    // No await lies between this read and the start of the loop, which sets the flag at once, so
    // two asks cannot start two loops.
    const { queue, isStreaming } = session
    const share = mine.filter((hash) => held.has(hash))
    session.lastHeardAt = Date.now()
    // A requester that relies on no holder has started anew or was cut off, and has missed what we sent.
    if (isRequest || !frame.shares) queue.forgetSent()
    queue.update({ need, share, elsewhere })
    postFrame(deps, fileId, { kind: 'claim', hashes: queue.claim })
    const counts = `держу ${held.size} из ${need.length}, назначено мне ${share.length}, в очереди ${queue.size}`
    log(frame, isStreaming ? `${counts}, поток уже идёт` : counts)
    if (!isStreaming) void this.#streamChunks(session)
  }

  /**
   * A sender without a session is ignored, so a repeated frame does not report the file as served
   * twice.
   */
  handleBlobComplete({ fileId, sender }: BlobFrame<'complete'>): void {
    const session = this.#responders.get(sessionKey(fileId, sender))
    if (!session) return
    this.#end(session)
    this.deps.onServed?.(fileId, this.#sent.get(fileId) ?? new Set())
  }

  endAllSessions(): void {
    for (const session of this.#responders.values()) this.#end(session)
  }

  dispose(): void {
    this.#isDisposed = true
    this.endAllSessions()
  }

  /** Returns null if another tab serves this requester. All tabs hear the same frames. */
  async #openSession({ fileId, sender: requester }: Ask): Promise<Session | null> {
    const key = sessionKey(fileId, requester)
    const running = this.#responders.get(key)
    if (running) return running

    const { chatId, lockScope } = this.deps
    const releaseLock = await tryTabLock(`kiv.files.serve:${lockScope}:${chatId}:${key}`)
    // The server may have been disposed while we waited for the lock. No session would then exist
    // to release it, so it is given back here.
    if (!releaseLock || this.#isDisposed) {
      releaseLock?.()
      return null
    }
    const queue = new SendQueue()
    const lastHeardAt = Date.now()
    const session = { key, fileId, requester, queue, isStreaming: false, lastHeardAt, releaseLock }
    this.#responders.set(key, session)
    return session
  }

  /**
   * Each share is a slice of `need`. With chunks a to f, our share at 0 with count 4 and another's
   * at 4 with count 1, `mine` is a to d, `elsewhere` is e, and f is in neither. A share that names
   * no device counts as ours on each of the member's devices.
   */
  #splitShares(frame: Ask): { mine: string[]; elsewhere: Set<string> } {
    const { myDid, instanceId } = this.deps
    const mine = new Set<string>()
    const elsewhere = new Set<string>()
    for (const { holder, first, count } of (frame.kind === 'beacon' && frame.shares) || []) {
      const isMine = holder.did === myDid && (!holder.device || holder.device === instanceId)
      for (const hash of frame.need.slice(first, first + count))
        (isMine ? mine : elsewhere).add(hash)
    }
    return { mine: [...mine], elsewhere }
  }

  async #streamChunks(session: Session): Promise<void> {
    const pause = this.deps.options?.sendDelayOverride ?? BLOB_SEND_DELAY_MS
    session.isStreaming = true
    try {
      while (this.#isActive(session) && session.queue.size) {
        // Waiting before the read keeps no chunk in memory, and lets a beacon reorder the queue.
        await this.deps.waitForRoom()
        // The session may have ended during the wait for room.
        if (this.#isActive(session)) await this.#sendNext(session)
        if (pause && session.queue.size) await sleep(pause)
      }
    } catch (error) {
      const requester = session.requester.did.slice(-8)
      console.warn(
        `[BlobTransfer] Send failed, ending session for ${requester}:`,
        errorMessageOf(error),
      )
      this.#end(session)
    }
    // Nothing is awaited after the last look at the queue, so no ask can add chunks in between and
    // still find the flag set.
    session.isStreaming = false
  }

  async #sendNext({ fileId, queue }: Session): Promise<void> {
    const hash = queue.take()
    if (!hash) return
    const sessions = [...this.#responders.values()].filter((it) => it.fileId === fileId)
    // Done before the read is awaited, so that another session of this file does not send the same
    // chunk meanwhile.
    for (const other of sessions) other.queue.skip(hash)
    const bytes = await this.deps.blobStore.get(hash)
    if (!bytes) return sessions.forEach((it) => it.queue.forget(hash))
    await sendFrame(this.deps, fileId, { kind: 'chunk', hash, data: uint8ArrayToBase64(bytes) })
    this.#sent.set(fileId, (this.#sent.get(fileId) ?? new Set()).add(hash))
  }

  /**
   * Runs when an ask arrives, not on a timer, so an expired session keeps its lock until then.
   */
  #sweepIdleSessions(): void {
    const oldest = Date.now() - BLOB_RESPONDER_IDLE_MS
    for (const session of this.#responders.values())
      if (!session.isStreaming && session.lastHeardAt < oldest) this.#end(session)
  }

  /**
   * Compares the session itself, not just its key, because a newer session of the same requester
   * may have replaced it.
   */
  #isActive(session: Session): boolean {
    return this.#responders.get(session.key) === session
  }

  #end(session: Session): void {
    if (!this.#isActive(session)) return
    this.#responders.delete(session.key)
    session.releaseLock()
  }
}

function log({ kind, fileId, sender }: Ask, text: string): void {
  const subject = `${fileId.slice(0, 12)} от ${peerLabel(sender)}`
  console.log(`[BlobTransfer] [serve ${BLOB_FRAME_CODES[kind]}] ${subject}: ${text}`)
}
