import { isNonEmptyString } from '@/base/values'
import type { AccountFileRecord } from '@/keys/account-file/account-file'
import { recordsIn } from '@/protocol/encoding'
import { buildValueEvent, parseValue } from '@/protocol/events/collection-events'
import { parseTransport, readEvent } from '@/protocol/events/envelope'
import type { ChatDatabase } from '@/storage/database'
import type { CollectionPendingRow } from '@/storage/schema'

/**
 * The collections that only the account's own devices hold, and whose loss the user would notice.
 * Messages from before a hot key rotation can be decrypted only with the earlier keys in "hotkeys".
 */
const KEPT = ['blocked', 'contacts', 'folders', 'hotkeys', 'pinned', 'settings', 'stickerpacks']

/** Exports the records that another device would pass on, in case there is none left. */
export async function exportRecords(
  { collectionRecords }: ChatDatabase,
  storageChat: string,
  owners: readonly string[],
): Promise<AccountFileRecord[]> {
  const places = owners.flatMap((owner) => KEPT.map((name) => [storageChat, owner, name]))
  const rows = await collectionRecords.where('[chatId+owner+name]').anyOf(places).toArray()
  return rows
    .filter(({ closed }) => !closed)
    .map(({ envelope: env, author, ts, seatTs = ts, ...value }) => ({
      env,
      event: { ...buildValueEvent(author, value), tb: ts, o: ts - seatTs },
    }))
}

export const readRecords = (value: unknown): CollectionPendingRow[] =>
  recordsIn(value).flatMap(({ env: envelope, event }) => {
    if (!isNonEmptyString(envelope)) return []
    const [transport, content] = [parseTransport(envelope), readEvent(event)]
    const parsed = transport && content && parseValue(transport.id, content)
    return parsed ? { id: transport.id, chatId: transport.c, envelope, ...parsed } : []
  })
