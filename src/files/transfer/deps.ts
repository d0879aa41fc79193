import type { ProtocolEvent } from '@/protocol/types'
import type { ChunkStore } from '@/storage/chunk-store'

export interface BlobTransferDeps {
  myDid: string
  /** This installation's device id. */
  instanceId?: string | undefined
  chatId: string
  blobStore: Pick<ChunkStore, 'filterAvailable' | 'get' | 'put'>
  /** Returns those of a file's chunks that may be served in this chat. By default all are. */
  servable?(fileId: string, hashes: readonly string[]): Promise<readonly string[]>
  /** Sends a frame into the chat, once. Rejects if a chunk could not be sent. */
  sendFn(event: ProtocolEvent): Promise<void>
  /** Called when a requester is done with a file, with those of its chunks that we have sent. */
  onServed?(fileId: string, sent: ReadonlySet<string>): void
  /** Resolves when the relay's socket can take another chunk. Rejects if it is closed. */
  waitForRoom(): Promise<void>
  /** Names the storage that this device's tabs share. Only one of them serves each requester. */
  lockScope: string
  options?: BlobTransferOptions
}

export interface BlobTransferOptions {
  /** How long a download first waits in silence before it asks again, in milliseconds. */
  initialQuietOverride?: number
  /** How many chunks one holder may have outstanding. */
  claimWindowOverride?: number
  /** The pause between two chunks for one requester, in milliseconds. */
  sendDelayOverride?: number
}
