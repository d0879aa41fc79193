import type { BlobFrame, BlobPeer } from '@/protocol/events/blob-frames'
import type { DownloadStallReason, FileMetadataRow } from '@/storage/schema'
import { peerKey } from '../transfer/peers'

/** How long a denial holds. It may only mean that the file's announcement had not reached that device yet. */
const DENIAL_MS = 300_000
/** Beyond this, all are forgotten. That costs one more request for each file. */
const MAX_DENIALS = 10_000

/** The devices that have just said or shown that they lack a file. Once they have got it, they say so themselves. */
export class Denials {
  /** When each of them said so last (ms). */
  readonly #times = new Map<string, number>()

  note({ kind, fileId, sender }: BlobFrame): void {
    this.#note(kind, keyOf(fileId, sender))
    // Presence names a member, but no device. What the member's last device said then counts.
    if (sender.device) this.#note(kind, keyOf(fileId, { did: sender.did }))
  }

  #note(kind: BlobFrame['kind'], key: string): void {
    if (kind === 'claim' || kind === 'chunk' || kind === 'complete')
      return void this.#times.delete(key)
    // Otherwise, the device has denied the file, or asks for it itself. It answers nobody while it does.
    if (this.#times.size >= MAX_DENIALS) this.#times.clear()
    this.#times.set(key, Date.now())
  }

  hasRecent = (fileId: string, peer: BlobPeer): boolean =>
    Math.abs(Date.now() - (this.#times.get(keyOf(fileId, peer)) ?? -Infinity)) < DENIAL_MS

  /** Corrects a stall's reason that blames the silence of the sender, if one of their devices lacks the file, too. */
  correctReason<Reason extends DownloadStallReason | undefined>(
    reason: Reason,
    { id, senderDid }: FileMetadataRow,
  ): Reason | 'waiting-holder' {
    const blamesSender = reason === 'waiting-sender' || reason === 'no-answer'
    return blamesSender && this.hasRecent(id, { did: senderDid }) ? 'waiting-holder' : reason
  }
}

const keyOf = (fileId: string, peer: BlobPeer): string => `${fileId} ${peerKey(peer)}`
