import { onTestFinished, vi } from 'vitest'
import type { BlobTransferDeps } from '@/files/transfer/deps'
import { BlobTransfer } from '@/files/transfer/blob-transfer'
import type { DownloadOptions } from '@/files/transfer/download'
import { sha256Hex, utf8, type Bytes } from '@/protocol/encoding'
import { buildBlobFrame, readBlobFrame, type BlobFrame } from '@/protocol/events/blob-frames'

export const FILE_ID = 'file'
const LATENCY_MS = 10
/** How long a chunk occupies its sender's socket. */
const CHUNK_MS = 20

export interface Member {
  transfer: BlobTransfer
  chunks: Map<string, Bytes>
  /** Replaces each outgoing frame with any number of frames, to make the member lie or fall silent. */
  rewrite: (frame: BlobFrame) => BlobFrame[]
  /** Runs the clock until the download ends. `error` is undefined if it completed. */
  fetch: (options?: DownloadOptions) => Promise<{ ms: number; error?: unknown }>
}

/** The members of one chat and one file, on a fake clock. Like a relay, it gives all frames to all. */
export class Swarm {
  readonly hashes: string[]
  readonly frames: BlobFrame[] = []
  /** Returns the extra delay of each copy of a frame that is delivered. */
  deliveries: (frame: BlobFrame) => number[] = () => [0]
  readonly #content = new Map<string, Bytes>()
  readonly #receivers: ((frame: BlobFrame) => void)[] = []

  constructor(chunkCount: number) {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    for (let i = 0; i < chunkCount; i++) this.#content.set(sha256Hex(`#${i}`), utf8(`#${i}`))
    this.hashes = [...this.#content.keys()]
  }

  sent<Kind extends BlobFrame['kind']>(kind: Kind, did?: string): BlobFrame<Kind>[] {
    const matching = this.frames.filter((it) => it.kind === kind && (!did || it.sender.did === did))
    return matching as BlobFrame<Kind>[] // The filter has checked the kind.
  }

  /** Adds a member that holds the given chunks. Joining twice under one DID opens a second tab. */
  join(did: string, held: string[] = [], overrides: Partial<BlobTransferDeps> = {}): Member {
    const chunks = new Map(held.map((hash) => [hash, this.#content.get(hash)!]))
    const transfer = new BlobTransfer({
      myDid: did,
      instanceId: 'device',
      chatId: 'chat',
      lockScope: did,
      blobStore: {
        filterAvailable: async (hashes) => hashes.filter((hash) => chunks.has(hash)),
        get: async (hash) => chunks.get(hash),
        put: async (hash, bytes) => void chunks.set(hash, bytes),
      },
      waitForRoom: () => new Promise((resolve) => setTimeout(resolve, CHUNK_MS)),
      sendFn: async (event) => member.rewrite(readBlobFrame(event)!).forEach((it) => this.send(it)),
      ...overrides,
    })
    const member: Member = {
      transfer,
      chunks,
      rewrite: (frame) => [frame],
      fetch: (options) => runToEnd(transfer.startDownload(FILE_ID, this.hashes, options)),
    }
    let lane = Promise.resolve()
    this.#receivers.push((frame) => (lane = lane.then(() => transfer.handleFrame(frame))))
    onTestFinished(() => transfer.dispose())
    return member
  }

  send(frame: BlobFrame): void {
    this.frames.push(frame)
    const received = readBlobFrame(buildBlobFrame(frame))!
    for (const delay of this.deliveries(frame))
      setTimeout(() => this.#receivers.forEach((receive) => receive(received)), LATENCY_MS + delay)
  }
}

async function runToEnd(work: Promise<unknown>): Promise<{ ms: number; error?: unknown }> {
  const startedAt = Date.now()
  const run: { outcome?: { ms: number; error?: unknown } } = {}
  work.then(
    () => (run.outcome = { ms: Date.now() - startedAt }),
    (error: unknown) => (run.outcome = { ms: Date.now() - startedAt, error }),
  )
  while (!run.outcome) {
    if (Date.now() - startedAt > 600_000) throw new Error('The download never ends')
    await vi.advanceTimersByTimeAsync(100)
  }
  return run.outcome
}
