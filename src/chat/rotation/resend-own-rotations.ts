import { Dexie } from 'dexie'
import { parseTransport } from '@/protocol/events/envelope'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'

/**
 * Sends our key rotations again if we have received nothing in their chat since. A page can close
 * between storing a rotation and sending it, and sync would not deliver it then: members cannot
 * open our announces, which are encrypted under the new key.
 */
export async function resendOwnRotations(
  { db, wsAdapter }: Pick<ChatContext, 'db' | 'wsAdapter'>,
  chatIds: readonly string[],
): Promise<void> {
  const isFollowedByReceived = ({ chatId, timestamp }: RawEventRow) =>
    db.rawEvents
      .where('[chatId+timestamp]')
      .between([chatId, timestamp], [chatId, Dexie.maxKey])
      .filter(({ syncedAt }) => syncedAt !== undefined)
      .first()

  for (const chat of await db.chats.bulkGet([...chatIds])) {
    if (!chat?.keyEpochAt) continue
    for (const row of await db.eventsOfTypes(chat.id, ['CK'])) {
      if (row.syncedAt || (await isFollowedByReceived(row))) continue
      const rotation = parseTransport(row.envelope)
      if (rotation) wsAdapter.sendTransportEnvelopeNoAck(rotation)
    }
  }
}
