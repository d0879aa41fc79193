import { Dexie } from 'dexie'
import { logError } from '@/base/errors'
import type { AccountCollections } from '@/collections/personal/account-records'
import type { ChatDatabase } from '@/storage/database'
import type { CollectionRecord } from '@/storage/schema'
import { BLOCKED } from './blocks'

/** Each device publishes its own record, so those of others would only be left behind. */
const DEVICES = 'devices'

interface Move {
  /** The storage chat that the account has left. */
  from: string
  /** The storage chat that it uses now. */
  to: string
  /** The DID of the identity whose records are moved. */
  owner: string
}

/**
 * Copies an identity's records from one storage chat into another, with their times. A newer record
 * that the other chat holds stays. Blocks come first, so that nobody gets through for long.
 */
export async function moveRecords(
  { db, collections }: { db: ChatDatabase; collections: Pick<AccountCollections, 'store'> },
  { from, to, owner }: Move,
): Promise<void> {
  const newest = new Map<string, CollectionRecord>()
  const own = db.collectionRecords
    .where('[chatId+owner+name]')
    .between([from, owner], [from, owner, Dexie.maxKey])
  for (const record of await own.sortBy('ts'))
    if (record.name !== DEVICES && !record.closed)
      newest.set(`${record.name} ${record.key}`, record)
  const sorted = [...newest.values()].sort(
    (a, b) => Number(b.name === BLOCKED) - Number(a.name === BLOCKED),
  )
  for (const { name, key, ts, body } of sorted) {
    const { t, s } = body
    const failed = logError(`[AccountStorage] ${name} ${key} was not moved:`)
    await collections
      .store({ chat: to, owner, name }, key, t && s && { t, s }, { setAt: ts })
      .catch(failed)
  }
}
