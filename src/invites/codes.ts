import { getRandomValues } from '@/protocol/encoding'
import type { ChatDatabase } from '@/storage/database'
import type { InviteData } from './link'

/** Without letters and digits that look alike. Its 32 signs come up equally often. */
const ALPHABET = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'

export const generateShortCode = (): string =>
  Array.from(getRandomValues(new Uint8Array(8)), (byte) => ALPHABET[byte % 32]).join('')

/** Keeps an issued invite; only this device finds it by its code. */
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
    return row.data as InviteData // as `storeInvite` put it there
  })
