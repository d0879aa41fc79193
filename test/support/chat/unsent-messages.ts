import { toRawEventRow } from '@/chat/receive/event-log'
import type { ChatService } from '@/chat/chat-service'
import { buildMessageEnvelope } from '@/protocol/events/builders'
import { opaqueId } from '@/protocol/encoding'
import { nowMicroseconds } from '@/protocol/time'

/** Logs and applies `count` of our own messages without sending them to a relay. */
export async function writeUnsentMessages(service: ChatService, chatId: string, count: number) {
  const did = service.currentAvatarDid()
  const rows = await Promise.all(
    Array.from({ length: count }, async (_, at) => {
      const event = buildMessageEnvelope(did, `message ${at}`)
      const ts = nowMicroseconds()
      return toRawEventRow(await service.sealOwnTransport(event, chatId, opaqueId(), ts), event)
    }),
  )
  await service.handleSyncedEvents(chatId, await service.db.logRawEventsIfAbsent(rows))
}
