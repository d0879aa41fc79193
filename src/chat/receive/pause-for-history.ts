import { pause } from '@/base/steps'
import { frameClass } from '@/protocol/events/envelope'
import type { TransportEnvelope } from '@/protocol/types'

const LARGE_FRAME_CHARS = 64 * 1024

/**
 * Lets the page respond to the user between the steps of the work on a large sync response.
 * Decrypting it, verifying it and reading its events each take up to 100 ms.
 */
export async function pauseForHistory(transport: TransportEnvelope): Promise<void> {
  if (frameClass(transport) === 'r' && transport.e.length > LARGE_FRAME_CHARS) await pause()
}
