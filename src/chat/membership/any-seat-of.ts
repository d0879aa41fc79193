import type { ChatDatabase } from '@/storage/database'
import { introductionRecord } from './introduction-record'
import type { Seat } from './seats'

/** Returns the DID's seat, whether active or closed. */
export async function anySeatOf(
  { db }: { db: ChatDatabase },
  chatId: string,
  did: string,
): Promise<Seat | undefined> {
  const seat = await db.getIntroductionByDid(chatId, did)
  return seat && introductionRecord(seat)
}
