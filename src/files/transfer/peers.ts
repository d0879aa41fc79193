import { logError } from '@/base/errors'
import {
  BLOB_FRAME_CODES,
  buildBlobFrame,
  type BlobMessage,
  type BlobPeer,
} from '@/protocol/events/blob-frames'
import type { BlobTransferDeps } from './deps'

export type SendDeps = Pick<BlobTransferDeps, 'instanceId' | 'myDid' | 'sendFn'>

export const peerKey = ({ did, device }: BlobPeer): string => (device ? `${did}\0${device}` : did)

/** A short form of a peer for log lines. */
export const peerLabel = ({ did, device = 'без устройства' }: BlobPeer): string =>
  `${did.slice(-8)}/${device.slice(-8)}`

export async function sendFrame(
  deps: SendDeps,
  fileId: string,
  message: BlobMessage,
): Promise<void> {
  const sender = { did: deps.myDid, device: deps.instanceId }
  await deps.sendFn(buildBlobFrame({ ...message, sender, fileId }))
}

/** Sends a frame without waiting. A failure is only logged: the requester's timers make up for it. */
export function postFrame(deps: SendDeps, fileId: string, message: BlobMessage): void {
  sendFrame(deps, fileId, message).catch(
    logError(`[BlobTransfer] Failed to send ${BLOB_FRAME_CODES[message.kind]}:`),
  )
}
