import { logError } from '@/base/errors'
import { isStateType } from '@/protocol/codes'
import type { TransportEnvelope } from '@/protocol/types'
import type { ChatContext } from '../../chat-context'
import { decodeTransport } from '../decode'
import { routeDecodedEnvelope } from '../relay-listeners'

/**
 * Decrypts, verifies and routes one collection record of a sync response. Records are never logged,
 * so this skips the log look-up, and it leaves the few decode slots to live messages.
 */
export async function receiveSyncedRecord(
  context: ChatContext,
  transport: TransportEnvelope,
): Promise<void> {
  const decoded = await decodeTransport(context, transport, 'history')
  if (decoded && isStateType(decoded.metadata.T))
    await routeDecodedEnvelope(context, decoded).catch(logError('[Collections] Record not routed:'))
}
