/*
 * Runs whole imports of one sample account file against a database and key store, then checks the
 * rows left behind. The file is decrypted once while the module loads, and tests vary it by
 * spreading copies. `importHere` builds the dependencies and calls `importAccount`, and
 * `contentOf` takes a snapshot of every table, so that a test can compare the state before and
 * after. Several tests import twice, since merging into a device that already holds the identity
 * follows other rules than a first restore.
 */
import { beforeEach, expect, test } from 'vitest'
import { AvatarKeyCache } from '@/keys/identity/avatar-key-cache'
import { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import { KeyStore } from '@/keys/sealed/key-store'
import { createLocalColdKeySigner } from '@/keys/identity/local-cold-key'
import { ChatDatabase } from '@/storage/database'
import type { CollectionPendingRow } from '@/storage/schema'
import { READ_ON_SCREEN } from '@/storage/messages/read-cursors'
import {
  accountFileFixture,
  ANNAS_FILE_PASSWORD,
  useFullKeyDerivation,
} from '@test/support/account-files'
import { createLocalHotKeySigner } from '@/keys/identity/local-hot-key'
import { restoredChatRow } from '../restored-chat'
import { importAccount, importAvatar } from './import-account'
import { takeKeysBack } from './take-keys-back'
import { type OpenedAccountFile, openAccountFile } from './open-account-file'

// Has to come before the top-level `await` below, which already derives keys while the module
// loads.
useFullKeyDerivation()

const file = await openAccountFile(accountFileFixture('account.kiv.json'), ANNAS_FILE_PASSWORD)
const [anna] = file.avatars
/**
 * Starts with the vault pool's slug, because a sync chat is accepted only from that pool.
 */
const syncChatId = `${file.vaultPool!.slug}:sync:1`
/** The sample account with a sync chat and a picture. */
const whole: OpenedAccountFile = {
  ...file,
  syncChatInvite: syncChatId,
  images: [{ avatarDid: anna!.did, data: 'picture', createdAt: new Date() }],
}

/**
 * Gives each test a database name of its own (`import-0`, `import-1` and so on), so no rows carry
 * over from the test before.
 */
let number = 0
let db: ChatDatabase
let keyStore: KeyStore
beforeEach(async () => {
  db = new ChatDatabase(`import-${number++}`)
  keyStore = new KeyStore()
  await db.ensureLocalUser()
})

/**
 * Reads `keyStore` when called, so it gets the one that `beforeEach` has just made. Two tabs in
 * one test share that store, but each call has its own key manager and avatar cache.
 */
const depsOf = (tab: ChatDatabase) => ({
  db: tab,
  keyStore,
  chatKeys: new ChatKeyManager(tab),
  avatarKeys: new AvatarKeyCache(),
  // An invite link resolves to itself, so a test can pass a plain chat id as `syncChatInvite`.
  chatOfInvite: (link: string) => link,
})
const importHere = (account = whole, tab = db) => importAccount(depsOf(tab), account, 'anna')

/** Returns all rows, by table. */
async function contentOf({ tables }: ChatDatabase) {
  const rows = await Promise.all(tables.map((table) => table.toArray()))
  // `Promise.all` keeps the order of its input, so `rows[at]` belongs to the table at the same
  // index.
  return Object.fromEntries(tables.map(({ name }, at) => [name, rows[at]]))
}

test('restores the account, with its private keys sealed', async () => {
  const { importedAvatars, primary, errors } = await importHere()
  expect(errors).toEqual([])
  expect(importedAvatars).toEqual([primary])
  expect(primary).toMatchObject({ did: anna!.did, isDefault: true, language: 'ru' })

  const content = await contentOf(db)
  expect(content.localUsers).toMatchObject([{ syncChatId, vaultPoolId: file.vaultPool!.id }])
  expect(content.chats).toMatchObject([
    { name: 'Allotment', createdBy: '', participantAvatarId: primary.id },
    { name: 'Seeds', lastActivity: new Date(0) },
  ])
  expect(content.readCursors).toMatchObject([{ lastReadMsgId: 'message-7' }])
  // The plan lists three pools, since the vault pool is both `file.vaultPool` and an entry of
  // `file.pools`. Only two rows may remain.
  expect(content.pools).toHaveLength(2)
  expect(content.buddyBots).toMatchObject([{ name: 'Attic', autoInvite: false }])
  // Searches the text of all tables at once, so a private key written in the clear to any of them
  // fails the test.
  for (const { privateKey } of [anna!.coldKey, anna!.hotKey])
    expect(JSON.stringify(content)).not.toContain(privateKey)
  expect(JSON.stringify(content)).not.toContain(file.vaultPool!.vaultPrivateKey)

  // Uses a new `KeyStore`, not the one that sealed the rows, so the cold key must be usable
  // without that instance.
  const cold = createLocalColdKeySigner(db, new KeyStore())
  const sealed = await cold.deriveVaultKeys(primary.id)
  expect(sealed.publicKey).toBeTruthy()
})

test('does not take what was read on another screen for read on this one', async () => {
  const chats = [{ ...file.chats[0]!, readMsgId: `${READ_ON_SCREEN}5` }]
  await importHere({ ...whole, chats })
  expect(await db.readCursors.toArray()).toMatchObject([{ lastReadMsgId: '' }])
})

test('leaves it to the chats which name a restored identity has chosen last', async () => {
  const recordOf = (key: string): CollectionPendingRow => ({
    id: key,
    chatId: syncChatId,
    owner: anna!.did,
    name: 'settings',
    envelope: '{}',
    record: { id: key, key, ts: 1, seatTs: 1, author: anna!.did, body: {} },
  })
  // Both records carry `syncChatId`, as the planner drops records of any other chat.
  const records = ['avatar:name', 'set:language'].map(recordOf)
  const restored: string[][] = []
  const restoreRecords = async (rows: readonly CollectionPendingRow[]) =>
    void restored.push(rows.map(({ id }) => id))
  // In the first round the identity is new, so its name record is held back. In the second it is
  // known, and both records go through.
  for (const _ of ['new', 'known'])
    await importAccount({ ...depsOf(db), restoreRecords }, { ...whole, records }, 'anna')
  expect(restored).toEqual([['set:language'], ['avatar:name', 'set:language']])
})

test('restores a public channel, which has no keys', async () => {
  const [allotment] = file.chats
  // Empty keys are falsy, so `planChatKeys` builds no key rows and reports no error.
  const channel = { ...allotment!, chatId: 'dev:news:1', metaKey: '', contentKey: '' }
  const { errors } = await importHere({ ...whole, chats: [{ ...channel, encryptionMode: 'none' }] })
  expect(errors).toEqual([])
  expect(await db.chats.get('dev:news:1')).toMatchObject({ encryptionMode: 'none' })
})

test('takes back the keys of an identity whose key-vault extension is gone', async () => {
  const { primary } = await importHere()
  // While the keys are still present there is nothing to take back, so the list is empty.
  expect(await takeKeysBack({ db, keyStore }, file)).toEqual([])
  await createLocalColdKeySigner(db, keyStore).wipeLocalMaterial(primary.id)
  await createLocalHotKeySigner(db, keyStore).wipeLocalMaterial(primary.id)

  expect(await takeKeysBack({ db, keyStore }, file)).toEqual([primary.id])
  const hot = createLocalHotKeySigner(db, keyStore)
  expect(await hot.publicKey(primary.id)).toBe(anna!.hotKey.publicKey)
  // A matching public key alone would not show that the private key is back, so the test also
  // signs with it.
  expect(await hot.signData(primary.id, 'tea')).toBeTruthy()
  expect(await createLocalColdKeySigner(db, keyStore).status(primary.id)).toBe('present')
})

test('changes nothing when the same file is imported again, or in two tabs at once', async () => {
  // The same name opens the same database through a second connection, so the two imports compete
  // for the same rows.
  const otherTab = new ChatDatabase(db.name)
  await Promise.all([importHere(), importHere(whole, otherTab)])
  const before = await contentOf(db)
  // Marks the key rows as changed since the import. Importing again must not replace them with
  // fresh rows that lack the mark.
  await db.chatKeys.toCollection().modify({ provenAt: 1 })
  expect((await importHere()).importedAvatars).toEqual([])
  const after = await contentOf(db)
  expect(after.chatKeys).toEqual(before.chatKeys!.map((key) => ({ ...key, provenAt: 1 })))
  // Chat keys were compared above, with the mark. Blanking them on both sides lets all other
  // tables be compared exactly.
  expect({ ...after, chatKeys: [] }).toEqual({ ...before, chatKeys: [] })
  expect(after.avatars).toHaveLength(1)
  expect(after.avatarImages).toHaveLength(1)
  otherTab.close()
})

test('keeps every table as it was if a write fails', async () => {
  const before = await contentOf(db)
  // Throws when the avatar row is added, in the middle of the import. Rows written earlier in the
  // same transaction must be rolled back too.
  db.avatars.hook('creating', () => {
    throw new Error('disk full')
  })
  await expect(importHere()).rejects.toThrow()
  expect(await contentOf(db)).toEqual(before)
})

test('adds no identity beside that of another person', async () => {
  await importHere()
  const avatar = (await db.avatars.toArray())[0]!
  // The planner looks up identities by DID, so it now takes Anna for a new one. The import must
  // still refuse her beside the existing identity.
  await db.avatars.update(avatar.id, { did: 'boris' })
  await expect(importHere()).rejects.toThrow('belongs to another identity')
})

test('takes a sync chat only from the vault pool, and no pool whose slug is taken', async () => {
  const [garden] = file.pools
  await db.pools.add({ ...garden!, id: 'other', name: 'Weeds' })
  const { errors } = await importHere({ ...whole, syncChatInvite: 'garden:sync:1' })
  // The taken slug is reported without failing the import. The refused sync chat, whose prefix is
  // `garden` and not the vault pool's slug, adds no message.
  expect(errors).toEqual(['Слаг «garden» уже занят пулом «Weeds»'])
  expect((await db.localUsers.toArray())[0]).not.toHaveProperty('syncChatId')
})

test("keeps the device's own sync chat, unless its keys are lost", async () => {
  await importHere()
  const own = `${file.vaultPool!.slug}:sync:own`
  await db.localUsers.toCollection().modify({ syncChatId: own })
  const now = new Date()
  await db.chats.add(restoredChatRow({ id: own, createdAt: now, lastActivity: now }, 'anna'))
  const [key] = await db.chatKeys.toArray()
  // Copies an existing key row under another id, which is enough for the device's own chat to
  // count as having keys.
  await db.chatKeys.add({ ...key!, id: 'own', chatId: own })
  await importHere()
  expect(await db.localUsers.toArray()).toMatchObject([{ syncChatId: own }])

  // The chat row stays and only its key goes, so the missing key is what lets the file's sync chat
  // take over.
  await db.chatKeys.delete('own')
  await importHere()
  expect(await db.localUsers.toArray()).toMatchObject([{ syncChatId }])
})

test('merges an identity without its cold key only if the hot key is held here', async () => {
  const keyless = { ...anna!, coldKey: { ...anna!.coldKey, privateKey: '' } }
  await importHere()
  const { importedAvatars } = await importHere({ ...whole, avatars: [keyless] })
  expect(importedAvatars).toEqual([])
  // Has Anna's DID but a hot key that this device does not hold. Without a cold key to prove the
  // identity, `isKnown` throws instead of merging.
  const stranger = { ...keyless, hotKey: anna!.coldKey }
  const account = { ...whole, avatars: [stranger] }
  await expect(importHere(account)).rejects.toThrow('another identity')
})

test('imports a file of the first version once', async () => {
  const importOnce = () =>
    importAvatar(depsOf(db), accountFileFixture('avatar.kiv'), ANNAS_FILE_PASSWORD, 'anna')
  expect(await importOnce()).toMatchObject({ name: 'Anna', localUserId: 'anna' })
  // The second import merges without adding an identity, and `importAvatar` turns that empty
  // result into an error.
  await expect(importOnce()).rejects.toThrow('already exists on this device')
  expect(await db.avatars.count()).toBe(1)
})
