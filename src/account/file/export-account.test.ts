/*
 * Exports a test person's account and opens the resulting files again, so that writing and reading
 * are checked against each other. Before each test, a new database gets a vault pool, a sync chat,
 * chats with and without keys, a read position, membership events and a history bot. The tests
 * then change single rows or members of the shared `deps`. `exportHere` uses both as they are when
 * it is called, so a change has to come before the call.
 */
import { beforeEach, expect, test } from 'vitest'
import type { AvatarFile } from '@/keys/account-file/account-file'
import { unpackAccountFile } from '@/keys/account-file/account-file-format'
import { WrongColdKeyPasswordError } from '@/keys/sealed/sealing'
import { sealPoolKey } from '@/keys/sealed/sealed-keys'
import { DEFAULT_PASSWORD } from '@/platform/deployment'
import {
  computeVaultPoolId,
  computeVaultSlug,
  generateVaultKeyPair,
  type VaultKeyPair,
} from '@/protocol/crypto/vault-keys'
import type { PoolConfig, RawEventRow } from '@/storage/schema'
import { openSealedText, useFullKeyDerivation } from '@test/support/account-files'
import { Person } from '@test/support/person'
import { buildVaultSnapshot } from '../snapshot/build-snapshot'
import { type AccountExportRequest, exportAccount, exportAvatar } from './export-account'
import { openAccountFile } from './open-account-file'

useFullKeyDerivation()

const PASSWORD = 'file password'
const CREATED = new Date(1_700_000_000_000)
/**
 * A Date gives milliseconds, so this is the same moment in microseconds: 1,700,000,000,000,000,
 * which a number still holds exactly.
 */
const READ_AT = Number(CREATED) * 1000
const LINK = 'https://chat.example/join/#sync'

let anna: Person
let vault: VaultKeyPair
let deps: Parameters<typeof exportAccount>[0]

beforeEach(async () => {
  anna = await Person.named('anna')
  const { db, store, cold, hot, chatKeys, avatar } = anna
  vault = await generateVaultKeyPair()
  const vaultPool: PoolConfig = {
    id: computeVaultPoolId(vault.publicKey),
    slug: computeVaultSlug(vault.publicKey),
    name: 'Vault',
    serverUrl: 'wss://relay.example',
    poolKey: '',
    type: 'vault',
    vaultPublicKey: vault.publicKey,
    vaultPrivateKey: vault.privateKey,
    createdAt: CREATED,
  }
  // The pool is stored sealed, but the tests expect its plain private key in the opened file, so
  // the export has to unseal it on the way.
  await db.pools.add(await sealPoolKey(vaultPool, db, store))
  const owner = await db.ensureLocalUser()
  // Without a sync chat id, the export would neither ask for an invitation nor look for records.
  await db.localUsers.update(owner.id, { syncChatId: `${vaultPool.slug}:sync:1` })
  for (const chatId of ['tea', 'left']) await chatKeys.createBasicChat(chatId, avatar, chatId)
  await db.chats.update('left', { participation: { state: 'departed' } })
  // Only the chat row is copied, not the keys, so this chat has to stay out of the files.
  await db.chats.add({ ...(await db.chats.get('tea'))!, id: 'without keys' })
  // The id must equal what `readCursorId` builds from the chat and the DID, because the export
  // looks cursors up by id alone.
  await db.readCursors.add({
    id: `tea:${avatar.did}`,
    chatId: 'tea',
    avatarDid: avatar.did,
    lastReadTs: READ_AT,
    lastReadMsgId: 'm1',
    updatedAt: 1,
  })
  await db.rawEvents.bulkAdd([loggedEvent('J', 2), loggedEvent('G', 1)])
  await db.buddyBots.add({
    id: 'attic',
    name: 'Attic',
    buddyDid: 'did:attic',
    autoInvite: true,
    createdAt: CREATED,
  })
  // Built anew for each test, so a test can replace a member without affecting the next one.
  deps = { db, cold, hot, inviteOwnDevice: async () => LINK }
})

/**
 * The cast allows a row with only some of its fields. The type doubles as the id, so two events of
 * one type would share an id.
 */
const loggedEvent = (envelopeType: string, timestamp: number) =>
  ({
    id: envelopeType,
    chatId: 'tea',
    streamType: 'membership',
    envelopeType,
    timestamp,
    envelope: `{"${envelopeType}":1}`,
  }) as RawEventRow

const exportHere = (request: Partial<AccountExportRequest> = {}) =>
  exportAccount(deps, { password: PASSWORD, ...request })

test('writes the whole account, whose keys only the password opens', async () => {
  const { file, missing } = await exportHere()
  expect(missing).toEqual([])

  const opened = await openAccountFile(file, PASSWORD)
  const { avatars, buddies, chats, pools, vaultPool, syncChatInvite } = opened
  expect(buddies).toEqual([{ name: 'Attic', buddyDid: 'did:attic', autoInvite: true }])
  expect(avatars).toMatchObject([{ did: anna.avatar.did, name: 'anna' }])
  // 'left' is expected although the user has departed from it, because its keys are still stored.
  expect(chats).toMatchObject([{ chatId: 'left' }, { chatId: 'tea', readTs: READ_AT }])
  expect(chats[1]!.membership).toEqual([
    { t: 'G', env: '{"G":1}' },
    { t: 'J', env: '{"J":1}' },
  ])
  expect(pools).toMatchObject([{ vaultPrivateKey: vault.privateKey, createdAt: CREATED }])
  expect(vaultPool).toMatchObject({ vaultPrivateKey: vault.privateKey })
  expect(syncChatInvite).toBe(LINK)

  // Unpacking takes no password, so this text is what the file shows without one. The private
  // keys, the link and the bot's name must not appear in it, although opening the file with the
  // password gives them all.
  const text = JSON.stringify(unpackAccountFile(file))
  const [{ coldKey, hotKey }] = avatars as [(typeof avatars)[number]]
  for (const secret of [
    coldKey.privateKey,
    hotKey.privateKey,
    vault.privateKey,
    LINK,
    '"k"',
    'Attic',
  ])
    expect(text).not.toContain(secret)
})

test('includes public channels, which have no keys, unless they were left', async () => {
  const { db } = deps
  const channel = { ...(await db.chats.get('without keys'))!, encryptionMode: 'none' as const }
  const leaving = { participation: { state: 'leaving' as const } }
  await db.chats.bulkAdd([
    { ...channel, id: 'news' },
    { ...channel, ...leaving, id: 'old news' },
  ])
  const { chats } = await openAccountFile((await exportHere()).file, PASSWORD)
  // 'news' comes last because public channels are appended to the chats with keys. 'old news' is
  // dropped for its 'leaving' state, while 'left' stays because it has keys.
  expect(chats.map(({ chatId }) => chatId)).toEqual(['left', 'tea', 'news'])
})

test('names a direct chat after the other person, not after the user', async () => {
  const { did } = anna.avatar
  const founders = {
    type: 'direct',
    name: 'anna',
    creatorDid: 'did:boris',
    targetDid: did,
  } as const
  // The chat carries Anna's own name because she is the invited one, so the peer must be found
  // through the creator's DID.
  await anna.db.chats.update('tea', founders)
  await anna.seat('tea', anna.avatar, { avatarName: 'anna' })
  // The vault snapshot has to pass on the same names as the file. Each call builds it from the
  // rows stored at that moment.
  const snapshot = async () =>
    (await buildVaultSnapshot({ ...deps, openPoolKey: async () => undefined }, anna.avatar))
      ?.entries
  // Only Anna has a seat so far, and hers must not count, so the creator's abbreviated DID serves
  // as the name.
  expect(await snapshot()).toMatchObject([{ chatId: 'tea', chatName: 'did:boris' }])
  await anna.seat('tea', { did: 'did:boris' }, { avatarName: 'Boris' })
  // This seat belongs neither to the user nor to the peer. A lookup that merely skipped the user's
  // own seat could pick it.
  await anna.seat('tea', { did: 'did:bot' }, { avatarName: 'History Bot' })
  const { chats } = await openAccountFile((await exportHere()).file, PASSWORD)
  expect(chats).toMatchObject([{ chatId: 'left' }, { chatId: 'tea', chatName: 'Boris' }])
  expect(await snapshot()).toMatchObject([{ chatId: 'tea', chatName: 'Boris' }])
})

test('opens keys under a key password, and only with it', async () => {
  // The two passwords now differ: the stored keys need this one, while the file is still opened
  // with `PASSWORD`.
  await anna.cold.changePassword(anna.avatar.id, DEFAULT_PASSWORD, 'key password')
  const { file, missing } = await exportHere({ vaultPassword: 'key password' })
  expect(missing).toEqual([])
  const { vaultPool } = await openAccountFile(file, PASSWORD)
  expect(vaultPool).toMatchObject({ vaultPrivateKey: vault.privateKey })
  // A wrong key password rejects the export instead of adding to `missing`, because the identities
  // are exported before the sections that may fail.
  await expect(exportHere({ vaultPassword: 'wrong' })).rejects.toThrow(WrongColdKeyPasswordError)
})

test('names what a file lacks, and writes the rest', async () => {
  // The row stays but its key can no longer be parsed. That makes the chat unexportable, whereas a
  // chat without any key row would be left out unreported.
  await anna.db.chatKeys.where({ chatId: 'left' }).modify({ key: '{' })
  deps.inviteOwnDevice = async () => Promise.reject(new Error('no relay'))
  const { file, missing } = await exportHere()
  // The sections are built concurrently, so the order in which they are noted is not fixed.
  expect(missing.sort()).toEqual(['chatKeys', 'syncChatInvite'])
  const { chats } = await openAccountFile(file, PASSWORD)
  expect(chats.map(({ chatId }) => chatId)).toEqual(['tea'])
})

test('writes no file without identities, or for keys that the extension holds', async () => {
  await expect(exportHere({ avatarId: 'nobody' })).rejects.toThrow('Личности nobody')
  await anna.db.coldKeys.toCollection().modify({ source: 'external' })
  await expect(exportHere()).rejects.toThrow('KIV Lockhold, и наружу оно их не отдаёт: anna.')
  // Anna is still chosen, but without a cold key row her export yields nothing. This reaches the
  // check after the identities are exported, not the one for an empty choice.
  await anna.db.coldKeys.clear()
  await expect(exportHere()).rejects.toThrow('No avatars to export')
})

test('writes the older version for a single identity', async () => {
  const file = await exportAvatar(deps, { password: PASSWORD, avatarId: anna.avatar.id })
  const { v, did, hotKey, salt } = unpackAccountFile(file) as unknown as AvatarFile
  // The older version has the DID at its top level, since it holds one identity and not a list.
  expect([v, did]).toEqual([1, anna.avatar.did])
  expect(openSealedText(hotKey.encryptedPrivateKey, PASSWORD, salt)).toMatch(/^MI/)
})
