/*
 * Measures sealing an account snapshot and merging it back, and counts the rows that the merge
 * writes. The service gets dependencies that use no network: what it sends lands in one variable,
 * and a download returns that variable. The import callbacks throw, because a snapshot is merged
 * into the very database it was made from and should bring nothing new.
 */
import type { VaultServiceDeps } from '@/account/snapshot/deps'
import { VAULT_FILE } from '@/account/snapshot/vault-snapshot'
import { VaultService } from '@/account/snapshot/vault-service'
import { randomUuid } from '@/base/uuid'
import { importPrivateKeyForECDH, importPublicKeyForECDH } from '@/keys/crypto/did-crypto'
import { createLocalHotKeySigner } from '@/keys/identity/local-hot-key'
import { openPoolKey } from '@/keys/sealed/sealed-keys'
import { decodeUtf8, uint8ArrayToBase64, utf8 } from '@/protocol/encoding'
import type { FileMetadataRow } from '@/storage/schema'
import { bench } from '../bench'
import { createLargeAccount } from '../support/large-account'

const { subtle } = crypto
const AES = { name: 'AES-GCM', length: 256 }
const IV = { name: 'AES-GCM', iv: new Uint8Array(12) }

const { db, keyStore, avatar } = await createLargeAccount('bench-snapshot')
const hotKeys = createLocalHotKeySigner(db, keyStore)
const chatId = (await db.ensureLocalUser()).syncChatId!
const nothing = async () => {}

let sent = new Blob()
const deps: VaultServiceDeps = {
  db,
  importChatKeys: expectNothingNew,
  hotKeys: () => hotKeys,
  openPoolKey: (pool) => openPoolKey(pool, keyStore),
  pools: { initialize: nothing, addPool: nothing, connectToServer: nothing, getPools: () => [] },
  syncEnabled: () => true,
  isCaughtUp: () => true,
  droppedChats: async () => new Set(),
  isConnected: () => true,
  connectForSync: nothing,
  connectRestoredChat: expectNothingNew,
  sendFile: async (_, file) => void (sent = file),
  downloadFile: async () => sent,
  dropFileBody: nothing,
}

function expectNothingNew(): never {
  throw new Error('The snapshot holds nothing new')
}

const readRows = () => Promise.all([db.chats.toArray(), db.chatKeys.toArray()])
// Each run needs its own service, because a service sends and reads a snapshot only once.
const seal = () => new VaultService(deps).saveVaultToAllBuddies()
const merge = () => new VaultService(deps).restoreVault(avatar.id, chatId)

const { sealed } = (await db.hotKeys.get(avatar.currentHotKeyId))!
const privateKey = await importPrivateKeyForECDH(await keyStore.openWithKeyStore(sealed!))
const publicKey = await importPublicKeyForECDH((await hotKeys.publicKey(avatar.id))!)
/**
 * Both sides of this ECDH agreement come from the account itself. The key is derived again on each
 * call, so that its cost falls within the baseline's time.
 */
const sharedKey = () =>
  subtle.deriveKey({ name: 'ECDH', public: publicKey }, privateKey, AES, false, [
    'encrypt',
    'decrypt',
  ])

// Has to run before the decryption below, because sent is an empty blob until a snapshot has been
// sealed.
await seal()
const file: Partial<FileMetadataRow> = { id: randomUuid(), name: VAULT_FILE, eventId: 'e', chatId }
const announced = { ...file, senderDid: avatar.did, isDeleted: false, createdAt: new Date() }
await db.fileMetadata.put(announced as FileMetadataRow) // the service reads no other field
const snapshot = await hotKeys.decryptECIES(avatar.id, await sent.text())
/**
 * The baseline opens the same text as the app's merge, so both handle the same amount of data.
 */
const bareBox = await subtle.encrypt(IV, await sharedKey(), utf8(snapshot))

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'sealing a snapshot of 1,000 chats',
      atMost: 3,
      async bare() {
        const text = utf8(JSON.stringify(await readRows()))
        uint8ArrayToBase64(new Uint8Array(await subtle.encrypt(IV, await sharedKey(), text)))
      },
      ours: seal,
    },
    {
      name: 'merging a snapshot with nothing new',
      atMost: 3,
      async bare() {
        const bytes = await subtle.decrypt(IV, await sharedKey(), bareBox)
        JSON.parse(decodeUtf8(bytes))
        await readRows()
      },
      async ours() {
        // Awaited but not returned, since bench would take a returned value as the figure instead
        // of the elapsed time.
        await merge()
      },
    },
    {
      name: 'rows written by that merge',
      atMost: 0,
      unit: 'rows',
      ours: () => rowsWrittenDuring(merge),
    },
  ],
})

async function rowsWrittenDuring(work: () => Promise<unknown>): Promise<number> {
  const { prototype } = IDBObjectStore
  // oxlint-disable-next-line typescript/unbound-method -- called below with its store
  const { put } = prototype
  let rows = 0
  // Counts the calls to put on any object store, one for each row. Rows written with add would not
  // show up. The store is passed on as this, because the native method needs it.
  prototype.put = function (...args) {
    rows++
    return put.apply(this, args)
  }
  // Restores the method even when the work fails, or later writes would still go through this
  // wrapper.
  await work().finally(() => (prototype.put = put))
  return rows
}
