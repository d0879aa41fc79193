import type { OpenedAccountFile } from './open-account-file'
import { type AccountPlanDeps, keyRowsOf } from './plan-import'

/**
 * Stores the file's private keys for identities that are on this device without them. Call this if the
 * key-vault extension that held them is gone. Returns the ids of those identities.
 */
export async function takeKeysBack(
  deps: Pick<AccountPlanDeps, 'db' | 'keyStore'>,
  { avatars }: Pick<OpenedAccountFile, 'avatars'>,
): Promise<string[]> {
  const { db } = deps
  const taken: string[] = []
  for (const opened of avatars) {
    const known = await db.avatars.where({ did: opened.did }).first()
    const stored = known && (await db.coldKeys.get(known.coldKeyId))
    if (!known || !opened.coldKey.privateKey || stored?.sealed || stored?.privateKey) continue

    const { coldKey, hotKey } = await keyRowsOf(deps, opened, known.id)
    await db.transaction('rw', db.avatars, db.coldKeys, db.hotKeys, async () => {
      // As on a new device, a newer hot key comes from the account's other devices.
      const lost = db.hotKeys.where({ avatarId: known.id })
      await lost.and(({ sealed, privateKey }) => !sealed && !privateKey).delete()
      await db.coldKeys.delete(known.coldKeyId)
      await db.coldKeys.add(coldKey)
      await db.hotKeys.add(hotKey)
      await db.avatars.update(known.id, { coldKeyId: coldKey.id, currentHotKeyId: hotKey.id })
    })
    taken.push(known.id)
  }
  return taken
}
