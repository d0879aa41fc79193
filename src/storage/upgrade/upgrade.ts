import { Dexie } from 'dexie'
import versions from './versions.json'

/** Takes a store of any older version through all its upgrade steps, or leaves it as it was. */
export async function upgradeOldDatabase(name: string): Promise<void> {
  const db = new Dexie(name, { cache: 'disabled' })
  for (const [version, tables] of versions as [number, Record<string, string | null>][])
    db.version(version).stores(tables)
  await db.open()
  db.close()
}
