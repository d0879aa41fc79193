import { rolesGrantPermission } from '@/protocol/trust/rules'
import type { ChatDatabase } from '@/storage/database'
import type { ChatRow } from '@/storage/schema'
import { anySeatOf } from './any-seat-of'
import { rolesAtTime } from './roles-at-time'

/**
 * Whether the DID could delete others' messages at time `at` (µs, on the relays' clock), even if they have left since.
 */
export async function mayDeleteAny(
  db: ChatDatabase,
  { id: chatId }: Pick<ChatRow, 'id'>,
  did: string,
  at: number,
): Promise<boolean> {
  const seat = await anySeatOf({ db }, chatId, did)
  if (!seat) return false
  return rolesGrantPermission(await rolesAtTime(db, seat, at), 'msg:delete_any')
}
