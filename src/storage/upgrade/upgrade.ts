import { Dexie } from 'dexie'
import { freshRows } from '../db/fresh-rows'
import { UPGRADE_STEPS } from './steps'
import versions from './versions.json'

/** Layouts of the tables that a version changes; null for one that it removes. */
type Layouts = Record<string, string | null>

/**
 * Takes a store from an older version through all that came after it, in one transaction. No
 * derived field is filled in: each step says itself what becomes of a row.
 */
export async function upgradeOldDatabase(name: string, from: number): Promise<void> {
  const db = new Dexie(name, { cache: 'disabled' })
  db.use(freshRows)
  const known: Layouts = {}
  for (const [number, layouts] of versions as [number, Layouts][]) {
    Object.assign(known, layouts)
    // The library takes long over many versions, so those before the store's own are one.
    if (number < Math.floor(from)) continue
    const version = db.version(number).stores({ ...known })
    const step = UPGRADE_STEPS.get(number)
    if (step) version.upgrade(step)
  }
  try {
    await db.open()
  } finally {
    db.close()
  }
}
