import { Dexie } from 'dexie'
import { freshRowsMiddleware } from '../db/fresh-rows'
import { UPGRADE_STEPS } from './steps'
import versions from './versions.json'

/** Dexie schemas of the tables that a version changes; null for a table that it removes. */
type Layouts = Record<string, string | null>

/**
 * Upgrades a database from an older version to the newest in one transaction. The derived-fields
 * middleware is not installed here, so each step sets those fields itself.
 */
export async function upgradeOldDatabase(name: string, from: number): Promise<void> {
  const db = new Dexie(name, { cache: 'disabled' })
  db.use(freshRowsMiddleware)
  const known: Layouts = {}
  for (const [number, layouts] of versions as [number, Layouts][]) {
    Object.assign(known, layouts)
    // Dexie is slow with many declared versions, so all those before the database's current one are
    // merged.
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
