import { toRawEventRow } from '@/chat/receive/event-log'
import type { ChatService } from '@/chat/chat-service'
import { buildMessageEnvelope } from '@/protocol/events/builders'
import { opaqueId } from '@/protocol/encoding'
import { nowMicroseconds } from '@/protocol/time'

/** Signs and encrypts `count` of our own messages, without storing or sending them. */
export const sealMessages = (service: ChatService, chatId: string, count: number) =>
  Promise.all(
    Array.from({ length: count }, async (_, at) => {
      const event = buildMessageEnvelope(service.identities.speakerDidIn(chatId), `message ${at}`)
      const transport = await service.sealOwnTransport(event, chatId, opaqueId(), nowMicroseconds())
      return { event, transport }
    }),
  )

/** Logs and applies `count` of our own messages without sending them to a relay. */
export async function writeUnsentMessages(service: ChatService, chatId: string, count: number) {
  const sealed = await sealMessages(service, chatId, count)
  const rows = sealed.map(({ event, transport }) => toRawEventRow(transport, event))
  await service.handleSyncedEvents(chatId, await service.db.logRawEventsIfAbsent(rows))
}
