/*
 * Repairs one address book in two steps: rows that share a DID are merged into the oldest, then
 * missing avatar ids are copied from chat seats. Merging comes first, so a gap that a duplicate
 * can fill needs no seat. Each step logs its own failure, so the second runs even if the first was
 * rolled back.
 */
import { logError } from '@/base/errors'
import { omitNullish } from '@/base/values'
import type { ChatDatabase } from '@/storage/database'
import type { Contact } from './contact'

type BookDatabase = Pick<ChatDatabase, 'contacts' | 'chatIntroductions' | 'transaction'>

/** Merges the rows that older versions stored twice, and adds avatar ids that they did not store. */
export async function repairBook(db: BookDatabase, localUserId: string): Promise<void> {
  await db
    .transaction('rw', db.contacts, () => collapseDuplicates(db, localUserId))
    .catch(logError('Failed to merge duplicate contact:'))
  await migrateAvatarIds(db, localUserId).catch(logError('Failed to migrate avatarIds:'))
}

async function collapseDuplicates({ contacts }: BookDatabase, localUserId: string): Promise<void> {
  const rows = await contacts.where({ localUserId }).toArray()
  const byDid = new Map<string, Contact[]>()
  for (const row of rows) byDid.set(row.avatarDid, [...(byDid.get(row.avatarDid) ?? []), row])
  if (byDid.size === rows.length) return
  for (const group of byDid.values()) {
    const [keeper, ...others] = group.toSorted((a, b) => addedTime(a) - addedTime(b))
    if (!keeper || !others.length) continue
    // The merged row keeps the keeper's id, so `put` overwrites the keeper. The surrounding
    // transaction ensures that the others are not deleted unless this write holds.
    await contacts.put(others.reduce(mergeInto(keeper), keeper))
    await contacts.bulkDelete(others.map(({ id }) => id))
  }
  console.log(`[Contacts] ${rows.length - byDid.size} duplicate rows were merged`)
}

/** A row without a readable time counts as the newest. */
function addedTime({ addedAt }: Partial<Contact>): number {
  const time = new Date(addedAt ?? NaN).getTime()
  return Number.isNaN(time) ? Number.MAX_SAFE_INTEGER : time
}

/** Fills the gaps of the oldest row. If several later rows have a value, the newest one counts. */
const mergeInto =
  (keeper: Contact) =>
  (merged: Contact, other: Contact): Contact => {
    const { nickname, note, avatarId, coldPublicKey, currentPublicKeyId, lastKnownKeys } = other
    const details = { nickname, note, avatarId, coldPublicKey, currentPublicKeyId, lastKnownKeys }
    // Tests the keeper, not `merged`, so that later rows can overwrite each other. If the keeper
    // has no nickname and the next rows have "Al" and then "Bo", the result is "Bo".
    const gaps = Object.entries(details).filter(
      ([field, value]) => value && !keeper[field as keyof typeof details],
    )
    // A name equal to the DID is only a placeholder, so a real name from a later row may replace
    // it.
    const isNamed = keeper.lastKnownName !== keeper.avatarDid
    const takesName = !isNamed && other.lastKnownName !== other.avatarDid
    const knownKeys = new Set(merged.publicKeys.map(({ publicKey }) => publicKey))
    return {
      ...merged,
      ...Object.fromEntries(gaps),
      ...(takesName && { lastKnownName: other.lastKnownName }),
      commonChats: [...new Set([...merged.commonChats, ...other.commonChats])],
      publicKeys: [
        ...merged.publicKeys,
        ...other.publicKeys.filter(({ publicKey }) => !knownKeys.has(publicKey)),
      ],
      ...omitNullish({ lastInteraction: latest(merged.lastInteraction, other.lastInteraction) }),
    }
  }

const latest = (a: Date | undefined, b: Date | undefined) => (a && b ? (a > b ? a : b) : (a ?? b))

async function migrateAvatarIds(db: BookDatabase, localUserId: string): Promise<void> {
  const rows = await db.contacts.where({ localUserId }).toArray()
  const missing = rows.filter(({ avatarId }) => !avatarId)
  if (!missing.length) return
  const dids = missing.map(({ avatarDid }) => avatarDid)
  const seats = await db.chatIntroductions.where('avatarDid').anyOf(dids).toArray()
  // A Map keeps the last entry for a key. Reversing the seats makes the first one found for a
  // person win.
  const avatarIds = new Map(seats.toReversed().map((seat) => [seat.avatarDid, seat.avatarId]))
  const changes = missing.flatMap(({ id, avatarDid }) => {
    const avatarId = avatarIds.get(avatarDid)
    return avatarId ? [{ key: id, changes: { avatarId } }] : []
  })
  if (changes.length) await db.contacts.bulkUpdate(changes)
}
