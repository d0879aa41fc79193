/*
 * Keeps the table of keepers and picks out the ones to invite automatically. Lookup and insertion
 * share one read-write transaction, so two registrations of the same DID at once cannot both add a
 * row.
 */
import { translate } from '@/locales'
import { secureId } from '@/protocol/encoding'
import type { ChatDatabase } from '@/storage/database'
import type { BuddyBotRecord } from '@/storage/schema'

/** Registers a keeper. If its DID is registered already, returns the existing record. */
export const saveKeeper = (
  db: ChatDatabase,
  buddyDid: string,
  name?: string,
  autoInvite = true,
): Promise<BuddyBotRecord> =>
  db.transaction('rw', db.buddyBots, async () => {
    const known = buddyDid && (await db.buddyBots.where({ buddyDid }).first())
    // The stored record wins: a different name or autoInvite in this call is ignored.
    if (known) return known
    const record: BuddyBotRecord = {
      id: secureId('buddy'),
      name: name || translate('buddy.default_name'),
      buddyDid,
      autoInvite,
      createdAt: new Date(),
    }
    await db.buddyBots.add(record)
    return record
  })

/**
 * Filtered in memory, because IndexedDB cannot use booleans as index keys.
 */
export async function autoInvitedKeepers({ buddyBots }: ChatDatabase): Promise<BuddyBotRecord[]> {
  return (await buddyBots.toArray()).filter(({ autoInvite }) => autoInvite)
}
