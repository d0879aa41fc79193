/*
 * Measures exporting a large account against the cryptography and reading that such an export
 * needs at least. The account is built once when the module loads, and both sides read the same
 * database. The baseline derives keys, reads three tables and then encodes, encrypts and
 * base64-encodes the rows in one go, while the other side runs the app's own export.
 */
import { exportAccount } from '@/account/file/export-account'
import { deriveAccountFileKey, newAccountFileSalt } from '@/keys/account-file/account-file-format'
import { createLocalColdKeySigner } from '@/keys/identity/local-cold-key'
import { createLocalHotKeySigner } from '@/keys/identity/local-hot-key'
import { getRandomValues, uint8ArrayToBase64, utf8 } from '@/protocol/encoding'
import { bench } from '../bench'
import { createLargeAccount } from '../support/large-account'

const { db, keyStore } = await createLargeAccount('bench-export')

const deriveKey = () => deriveAccountFileKey('password', newAccountFileSalt())

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'exporting an account with 1,000 chats of five members',
      atMost: 2,
      async bare() {
        // Each of the file's five sealed parts has its own key, and so have the keys on the device.
        for (let count = 1; count < 6; count++) await deriveKey()
        // The loop runs for counts 1 to 5 and this call makes the sixth derivation, but only this
        // key encrypts anything.
        const key = await deriveKey()
        const rows = await Promise.all([
          db.chats.toArray(),
          db.chatKeys.toArray(),
          db.rawEvents.where('streamType').equals('membership').toArray(),
        ])
        const iv = getRandomValues(new Uint8Array(12))
        const text = utf8(JSON.stringify(rows))
        const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, text)
        uint8ArrayToBase64(new Uint8Array(sealed))
      },
      async ours() {
        await exportAccount(
          {
            db,
            cold: createLocalColdKeySigner(db, keyStore),
            hot: createLocalHotKeySigner(db, keyStore),
            inviteOwnDevice: async () => 'https://chat.example/join/#link',
          },
          { password: 'password' },
        )
      },
    },
  ],
})
