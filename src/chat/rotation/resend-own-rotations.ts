import { Dexie } from 'dexie'
import { parseTransport } from '@/protocol/events/envelope'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'

/** A new chat key, and what members need before they accept it: its sender's key and the reason. */
const ROTATION_EVENTS: ReadonlySet<string> = new Set(['K', 'R', 'CK'])

/**
 * Sends our chat key rotations again if we have received nothing in their chat since, together with
 * the hot key changes and removals around them. A page can close between storing them and sending
 * them, and sync would not deliver them then: members cannot open our announces, which are encrypted
 * under the new key.
 */
export async function resendOwnRotations(
  { db, wsAdapter }: Pick<ChatContext, 'db' | 'wsAdapter'>,
  chatIds: readonly string[],
): Promise<void> {
  for (const chat of await db.chats.bulkGet([...chatIds])) {
    if (!chat?.keyEpochAt) continue
    const unanswered = await ownEventsSinceReceived(db, chat.id)
    if (!unanswered.some(({ envelopeType }) => envelopeType === 'CK')) continue
    for (const { envelope } of unanswered) {
      const event = parseTransport(envelope)
      if (event) wsAdapter.sendTransportEnvelopeNoAck(event)
    }
  }
}

/** Returns our rotation events that are newer than everything received in the chat, oldest first. */
async function ownEventsSinceReceived(
  db: ChatContext['db'],
  chatId: string,
): Promise<RawEventRow[]> {
  const newestFirst = await db.rawEvents
    .where('[chatId+streamType+wallClockTime]')
    .between([chatId, 'membership', Dexie.minKey], [chatId, 'membership', Dexie.maxKey])
    .reverse()
    .until(({ syncedAt }) => syncedAt !== undefined)
    .toArray()
  const own = newestFirst.filter((row) => ROTATION_EVENTS.has(row.envelopeType)).reverse()
  const since = own[0]
  if (!since) return []
  const received = await db.rawEvents
    .where('[chatId+timestamp]')
    .between([chatId, since.timestamp], [chatId, Dexie.maxKey])
    .reverse()
    .filter(({ syncedAt }) => syncedAt !== undefined)
    .first()
  return received ? own.filter(({ timestamp }) => timestamp > received.timestamp) : own
}
