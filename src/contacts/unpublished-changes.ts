import { nowMicroseconds } from '@/protocol/time'
import type { ChatDatabase } from '@/storage/database'

type Tables = Pick<ChatDatabase, 'localUsers'>

/**
 * Notes when contacts were changed or removed here (µs), by DID. The changes may have to wait for the
 * account's keys, and the page may close before.
 */
export async function noteContactChanges(
  { localUsers }: Tables,
  localUserId: string,
  changes: Readonly<Record<string, number>>,
): Promise<void> {
  await localUsers.toCollection().modify((user) => {
    const { contactChanges = {} } = user
    user.contactChanges = {
      ...contactChanges,
      [localUserId]: { ...contactChanges[localUserId], ...changes },
    }
  })
}

/**
 * Returns when the contacts were changed whose last change is missing from the account's records, by
 * DID. Forgets the other changes. `recordedAt` holds the times of the records (µs).
 */
export async function unpublishedContactChanges(
  { localUsers }: Tables,
  localUserId: string,
  recordedAt: ReadonlyMap<string, number>,
): Promise<Map<string, number>> {
  const unpublished = new Map<string, number>()
  const now = nowMicroseconds()
  await localUsers.toCollection().modify((user) => {
    const changes = Object.entries(user.contactChanges?.[localUserId] ?? {})
    // Returning false keeps the row as it is.
    if (!changes.length) return false
    for (const [did, at] of changes) {
      const record = recordedAt.get(did) ?? 0
      // If our clock was fast, the change must not outlast the later ones of other devices.
      if (at > record) unpublished.set(did, Math.min(at, Math.max(now, record + 1)))
    }
    user.contactChanges = {
      ...user.contactChanges,
      [localUserId]: Object.fromEntries(unpublished),
    }
    return true
  })
  return unpublished
}
