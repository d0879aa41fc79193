/*
 * Gives a failed download one of two error types, stalled or cancelled. Each carries the file id
 * and a literal `code`, so a union of the two narrows on `code`; a stall also keeps its reason,
 * which selects the message.
 */
import type { DownloadStallReason } from '@/storage/schema'

/**
 * The `Record` type makes a newly added reason fail to compile until it has a message here.
 */
const STALL_MESSAGES: Record<DownloadStallReason, (fileId: string) => string> = {
  'waiting-sender': (id) => `Download waits: the sender has not answered the request for ${id}`,
  'waiting-holder': (id) =>
    `Download waits: no answering holder has the missing chunks of ${id} yet`,
  'idle-holder': (id) => `Download stalled: the holder of ${id} answers and does not send`,
  'no-answer': (id) => `Download stalled: nobody answered the request for ${id}`,
  'no-seat': (id) => `Download waits: only the members of its chat get ${id}`,
}

/** Nobody can send the missing chunks right now. Another attempt may succeed later. */
export class DownloadStalledError extends Error {
  override readonly name = 'DownloadStalledError'
  readonly code = 'stalled'

  constructor(
    readonly fileId: string,
    readonly reason: DownloadStallReason,
  ) {
    super(STALL_MESSAGES[reason](fileId))
  }
}

export class DownloadCancelledError extends Error {
  override readonly name = 'DownloadCancelledError'
  readonly code = 'cancelled'

  constructor(
    readonly fileId: string,
    message = 'Download cancelled',
  ) {
    super(message)
  }
}
