/*
 * Checks a metadata event against the chat id; an invalid one is logged and reported as false, so
 * callers must test the result.
 */
import { genesisBuilder } from '@/protocol/events/genesis'
import type { ProtocolEvent } from '@/protocol/types'

export async function verifyGenesis(metadata: ProtocolEvent, chatId: string): Promise<boolean> {
  const { valid, error } = await genesisBuilder.verify(metadata, chatId)
  if (!valid) console.error(`[ChatService] Genesis verification failed: ${error}`)
  return valid
}
