/*
 * Times how `ContactsService` takes in 2,000 remote contacts, against a plain bulk insert of the
 * rows that result. The service's own output serves as the baseline's input, so both sides store
 * the same rows.
 */
import type { ContactRecord } from '@/contacts/contact'
import { ContactsService } from '@/contacts/contacts-service'
import { ChatDatabase } from '@/storage/database'
import type { ContactRow } from '@/storage/schema'
import { bench } from '../bench'

const CONTACTS = 2000
const USER = 'avatar-anna'

/**
 * The time adds one microsecond per contact, so no two are equal.
 */
const records = Array.from({ length: CONTACTS }, (_, at): ContactRecord => ({
  did: `did:kiv:avatar-2NEpo7TZRRrLZSi2U${at}`,
  name: `Boris ${at}`,
  addedAtMicros: Date.UTC(2025, 4, 1) * 1000 + at,
  coldPublicKey: `MFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAE${'a'.repeat(86)}==`,
  hotPublicKey: `MFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAE${'b'.repeat(86)}==`,
  group: 'other',
}))

const db = new ChatDatabase('bench-contacts')

/** The rows that the service stores, kept for the baseline. */
let rows: ContactRow[] = []

/**
 * Clearing the table makes all records new, and a new service carries nothing over from earlier
 * runs.
 */
async function applyAll(): Promise<number> {
  await db.contacts.clear()
  const contacts = new ContactsService(db)
  const start = performance.now()
  await contacts.applyRemote(USER, records)
  const taken = performance.now() - start
  rows = await db.contacts.toArray()
  return taken
}
// Runs once before any measure, because the baseline would otherwise insert an empty list.
await applyAll()

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `taking in ${CONTACTS} new contacts from another device`,
      atMost: 3,
      async bare() {
        await db.contacts.clear()
        const start = performance.now()
        await db.contacts.bulkAdd(rows)
        return performance.now() - start
      },
      ours: applyAll,
    },
  ],
})
