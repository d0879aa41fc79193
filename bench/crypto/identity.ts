/*
 * Times the creation of an identity from an empty device, against a baseline that makes the same
 * kinds of keys and rows by hand. `emptyDevice` brings the tables, the key store and the current
 * user back to the start before each run. Both sides start their clock after it, so the reset is
 * not measured.
 */
import '@test/support/key-ports'
import { setCurrentIdentity, setLocalUser, setOwnIdentities } from '@/account/current-user'
import { createAvatar } from '@/account/identity/create-avatar'
import { generateAvatarKeysV2 } from '@/keys/crypto/did-crypto'
import { getKeyStore, newSealKey, sealWith } from '@/keys/sealed/key-store'
import { DEFAULT_PASSWORD } from '@/keys/sealed/sealing'
import { deriveVaultKeyPair } from '@/protocol/crypto/vault-keys'
import { db } from '@/storage/database'
import { bench } from '../bench'

/** Resets the database to that of a first visit and returns the new local user's id. */
async function emptyDevice(): Promise<string> {
  await db.open()
  const tables = [db.localUsers, db.avatars, db.coldKeys, db.hotKeys, db.pools]
  await Promise.all(tables.map((table) => table.clear()))
  // The tables alone are not enough: the key store and the identities set below live in memory and
  // would carry over from the previous run.
  getKeyStore().lockKeyStore()
  const user = await db.createDefaultLocalUser()
  setLocalUser(user)
  setOwnIdentities([])
  setCurrentIdentity(null)
  return user.id
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'creating an identity',
      atMost: 1.5,
      async bare() {
        const localUserId = await emptyDevice()
        const start = performance.now()
        const { did, coldKey, hotKey } = await generateAvatarKeysV2('anna', 'Anna')
        // One seal key protects all three secrets of the run, so it is derived from the password a
        // single time.
        const lock = await newSealKey(DEFAULT_PASSWORD)
        // Takes the private key out of the row, so that the stored row holds it in sealed form
        // alone.
        const { privateKey: cold = '', ...coldRow } = coldKey
        const { privateKey: hot = '', ...hotRow } = hotKey
        await db.coldKeys.add({ ...coldRow, sealed: await sealWith(lock, cold) })
        await db.hotKeys.add({ ...hotRow, sealed: await sealWith(lock, hot) })
        const now = new Date()
        const keys = { did, coldKeyId: coldKey.id, currentHotKeyId: hotKey.id }
        const avatar = { id: 'anna', name: 'Anna', localUserId, isDefault: true, createdAt: now }
        await db.avatars.add({ ...avatar, ...keys })
        // The vault's key pair is derived from the private cold key, so this step has to wait for
        // the key generation above.
        const pair = await deriveVaultKeyPair(cold)
        const pool = { id: 'vault', slug: 'vault', name: 'Vault', serverUrl: '', poolKey: '' }
        const sealed = await sealWith(lock, pair.privateKey)
        await db.pools.add({ ...pool, type: 'vault', createdAt: now, sealed })
        // Comes last, as it links the user to the pool that has just been stored.
        await db.localUsers.update(localUserId, { vaultPoolId: pool.id })
        return performance.now() - start
      },
      async ours() {
        await emptyDevice()
        const start = performance.now()
        await createAvatar('Anna')
        return performance.now() - start
      },
    },
  ],
})
