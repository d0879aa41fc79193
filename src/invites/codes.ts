import { getRandomValues } from '@/protocol/encoding'
import type { ChatDatabase } from '@/storage/database'
import type { InviteData } from './link'

/**
 * Omits look-alike letters and digits. It has 32 characters, so `byte % 32` picks each equally
 * often.
 */
const ALPHABET = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'

export const generateShortCode = (): string =>
  Array.from(getRandomValues(new Uint8Array(8)), (byte) => ALPHABET[byte % 32]).join('')

/** Stores an issued invite under its short code. The code works only on this device. */
export async function storeInvite(
  db: ChatDatabase,
  code: string,
  invite: InviteData,
): Promise<void> {
  await db.invites.add({ code, data: invite, createdAt: new Date(), usedCount: 0 })
}

export const getInviteByCode = (db: ChatDatabase, code: string): Promise<InviteData> =>
  db.transaction('rw', db.invites, async () => {
    const row = await db.invites.where({ code }).first()
    if (!row) throw new Error('Invalid invite code')
    await db.invites.update(row.id!, { usedCount: row.usedCount + 1 })
    return row.data as InviteData // Safe: only `storeInvite` writes these rows.
  })
