/*
 * Times unlocking a stored identity and signing once with each of its two keys, against a single
 * PBKDF2 derivation. The set-up creates the identity in a database of its own and replaces the
 * default password, and each measured run works on that stored state.
 */
import { KeyStore } from '@/keys/sealed/key-store'
import { createLocalColdKeySigner } from '@/keys/identity/local-cold-key'
import { createLocalHotKeySigner } from '@/keys/identity/local-hot-key'
import { DEFAULT_PASSWORD } from '@/keys/sealed/sealing'
import { ChatDatabase } from '@/storage/database'
import { makeIdentity } from '@test/support/identity'
import { bench } from '../bench'

const PASSWORD = 'correct horse'

const db = new ChatDatabase('bench-unlock')
// The database has a fixed name, so whatever an earlier run left in it is removed first.
await db.delete()
await db.open()
const store = new KeyStore()
const { id, did } = await makeIdentity(db, 'anna', store)
await createLocalColdKeySigner(db, store).changePassword(id, DEFAULT_PASSWORD, PASSWORD)

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'unlock, then one signature with each key',
      atMost: 1.2,
      async bare() {
        const salt = new Uint8Array(16)
        const password = new TextEncoder().encode(PASSWORD)
        const { subtle } = crypto
        const material = await subtle.importKey('raw', password, 'PBKDF2', false, ['deriveKey'])
        const derivation = { name: 'PBKDF2', hash: 'SHA-256', salt, iterations: 600_000 }
        const kind = { name: 'AES-GCM', length: 256 }
        await subtle.deriveKey(derivation, material, kind, false, ['decrypt'])
      },
      async ours() {
        // The store is new for each run. Keys that the set-up put into `store` are not in it, so
        // both signers have to be given the password before they sign.
        const afterReload = new KeyStore()
        const cold = createLocalColdKeySigner(db, afterReload)
        const hot = createLocalHotKeySigner(db, afterReload)
        await cold.unlock(id, PASSWORD)
        await hot.adoptVaultSalt(id, PASSWORD)
        await hot.signData(id, 'text')
        await cold.proveOwnership(id, did, 'hot public key')
      },
    },
  ],
})
