import type { ProtocolEvent } from '@/protocol/types'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'
import { storedEventOf } from '../membership/membership-storage'

export interface LoggedChange {
  row: RawEventRow
  event: ProtocolEvent
}

/** Returns a chat's logged events of the given types, except for those that no chat key decrypts. */
export async function loggedChanges(
  { db, keys }: Pick<ChatContext, 'db' | 'keys'>,
  chatId: string,
  types: string[],
): Promise<LoggedChange[]> {
  const changes: LoggedChange[] = []
  for (const row of await db.eventsOfTypes(chatId, types)) {
    const event = await storedEventOf(chatId, row.envelope, keys.chatKeys)
    if (event) changes.push({ row, event })
  }
  return changes
}
