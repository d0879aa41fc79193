/*
 * Produces unsent history in two steps: all messages are sealed in parallel, then they are logged
 * and applied to the chat as one batch.
 */
import { rawEventOf } from '@/chat/receive/log'
import type { ChatService } from '@/chat/service'
import { buildMessageEnvelope } from '@/protocol/events/builders'
import { opaqueId } from '@/protocol/encoding'
import { nowMicroseconds } from '@/protocol/time'

/** Logs and shows so many own messages that no relay has seen. */
export async function writeUnsent(service: ChatService, chatId: string, count: number) {
  const did = service.currentAvatarDid()
  const rows = await Promise.all(
    Array.from({ length: count }, async (_, at) => {
      // The texts count from zero, so a `count` of 3 gives `message 0` to `message 2`.
      const event = buildMessageEnvelope(did, `message ${at}`)
      const ts = nowMicroseconds()
      return rawEventOf(await service.sealOwnTransport(event, chatId, opaqueId(), ts), event)
    }),
  )
  await service.handleSyncedEvents(chatId, await service.db.logRawEventsIfAbsent(rows))
}
