import { isRecord } from '@/protocol/encoding'

interface WantedChunks {
  fileId: string
  hashes: string[]
}

/**
 * Tells the tab that downloads a file which chunks another tab is waiting for. Only one tab downloads
 * each file, and a film may have to be read from its end before it can start.
 */
export class WantedChunksChannel {
  readonly #channel: BroadcastChannel | undefined

  /** `onWanted` is called with the requests of the other tabs that share the database. */
  constructor(databaseName: string, onWanted: (fileId: string, hashes: readonly string[]) => void) {
    if (!globalThis.BroadcastChannel) return
    this.#channel = new BroadcastChannel(`kiv.files.wanted:${databaseName}`)
    this.#channel.onmessage = ({ data }: MessageEvent<unknown>) => {
      if (isWantedChunks(data)) onWanted(data.fileId, data.hashes)
    }
  }

  ask(fileId: string, hashes: readonly string[]): void {
    this.#channel?.postMessage({ fileId, hashes: [...hashes] } satisfies WantedChunks)
  }

  close(): void {
    this.#channel?.close()
  }
}

// Only this module posts to the channel.
const isWantedChunks = (data: unknown): data is WantedChunks =>
  isRecord(data) && typeof data.fileId === 'string' && Array.isArray(data.hashes)
