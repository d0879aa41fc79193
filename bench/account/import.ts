/*
 * Measures restoring an account file into an empty database against bare decoding, decryption and
 * bulk insertion. At load it exports a large source account and imports that file once, which
 * yields the rows that the baseline will write. Both sides run through the same timing helper,
 * which empties the database before it starts the clock.
 */
import { exportAccount } from '@/account/file/export-account'
import { importAccount } from '@/account/file/import-account'
import { openAccountFile } from '@/account/file/open-account-file'
import {
  decryptFromAccountFile,
  deriveAccountFileKey,
  encryptForAccountFile,
} from '@/keys/account-file/account-file-format'
import { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import { AvatarKeyCache } from '@/keys/identity/avatar-key-cache'
import { createLocalColdKeySigner } from '@/keys/identity/local-cold-key'
import { createLocalHotKeySigner } from '@/keys/identity/local-hot-key'
import { KeyStore } from '@/keys/sealed/key-store'
import { base64ToUint8Array, decodeUtf8, uint8ArrayToBase64, utf8 } from '@/protocol/encoding'
import { ChatDatabase } from '@/storage/database'
import { bench } from '../bench'
import { createLargeAccount } from '../support/large-account'

const PASSWORD = 'password'
const SALT = uint8ArrayToBase64(utf8('sixteen bytes...'))

const source = await createLargeAccount('bench-import-source')
const { file } = await exportAccount(
  {
    db: source.db,
    cold: createLocalColdKeySigner(source.db, source.keyStore),
    hot: createLocalHotKeySigner(source.db, source.keyStore),
    inviteOwnDevice: async () => 'https://chat.example/join/#link',
  },
  { password: PASSWORD },
)

/** Returns an open, empty database. */
async function emptyDatabase(): Promise<ChatDatabase> {
  // The name is the same on each call, so whatever an earlier run stored must be cleared. The
  // local user is created after the clearing, which would otherwise remove it again.
  const db = new ChatDatabase('bench-import')
  await Promise.all(db.tables.map((table) => table.clear()))
  await db.ensureLocalUser()
  return db
}

async function importInto(db: ChatDatabase): Promise<void> {
  const deps = {
    db,
    keyStore: new KeyStore(),
    chatKeys: new ChatKeyManager(db),
    avatarKeys: new AvatarKeyCache(),
    chatOfInvite: (link: string) => link,
  }
  await importAccount(deps, await openAccountFile(file, PASSWORD), 'anna')
}

const first = await emptyDatabase()
await importInto(first)
/**
 * The outer array follows the order of the tables. The baseline relies on this when it pairs
 * rows[at] with db.tables[at].
 */
const rows = await Promise.all(first.tables.map((table) => table.toArray()))
const sealed = await encryptForAccountFile(
  JSON.stringify(rows),
  await deriveAccountFileKey(PASSWORD, SALT),
)

/** Leaves the time for emptying the database out of the figure. */
async function timed(work: (db: ChatDatabase) => Promise<void>): Promise<number> {
  const db = await emptyDatabase()
  const start = performance.now()
  await work(db)
  return performance.now() - start
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'importing an account with 1,000 chats of five members, until the commit',
      atMost: 2,
      bare: () =>
        timed(async (db) => {
          // Each of the file's five sealed parts has its own key, and so have the keys on the device.
          for (let count = 1; count < 6; count++) await deriveAccountFileKey(PASSWORD, SALT)
          const key = await deriveAccountFileKey(PASSWORD, SALT)
          // The results of this line and the next are thrown away. They add the cost of decoding
          // and decrypting, while the insert takes the rows kept in memory.
          decodeUtf8(base64ToUint8Array(file))
          JSON.parse(await decryptFromAccountFile(sealed, key))
          // bulkAdd rejects a key that already exists, so the local user made by emptyDatabase has
          // to go before the saved one is added.
          await db.localUsers.clear()
          await db.transaction('rw', db.tables, () =>
            Promise.all(db.tables.map((table, at) => table.bulkAdd(rows[at]!))),
          )
        }),
      ours: () => timed(importInto),
    },
  ],
})
