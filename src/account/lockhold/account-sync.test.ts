/*
 * Runs the whole sync, both pull and push, between a new chat database and a fake extension that
 * holds Anna's account from a fixture file. Before each test the dependencies are rebuilt and the
 * fake is installed afresh. The tests then edit the extension's side with `changeVault` or the
 * device's side through `db`, sync, and compare both sides. Some sync twice, because the rules on
 * what wins only show once the device has data of its own.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { vaultOf } from '@dev/lockhold/account-file'
import { changeVault, readVault } from '@dev/lockhold/vault'
import {
  accountFileFixture,
  ANNAS_FILE_PASSWORD,
  useFullKeyDerivation,
} from '@test/support/account-files'
import { installLockhold } from '@test/support/fakes/lockhold'
import { makeIdentity, newIdentity } from '@test/support/identity'
import { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import { AvatarKeyCache } from '@/keys/identity/avatar-key-cache'
import { KeyStore } from '@/keys/sealed/key-store'
import { ChatDatabase } from '@/storage/database'
import { syncAccountWithLockhold } from './account-sync'
import type { LockholdPullDeps } from './pull-account'

const { subtle } = globalThis.crypto
/**
 * Must be read before `useFullKeyDerivation` runs, since it is put back below. The `!` relies on
 * the test setup having defined `deriveKey` on `subtle` itself: a method that is merely inherited
 * has no own descriptor.
 */
const quickDerivation = Object.getOwnPropertyDescriptor(subtle, 'deriveKey')!
useFullKeyDerivation()
const annas = await vaultOf(accountFileFixture('account.kiv.json'), ANNAS_FILE_PASSWORD)
// Only the file needs the full derivation.
Object.defineProperty(subtle, 'deriveKey', quickDerivation)

/**
 * Gives each test a database name of its own, so no rows carry over from the test before.
 */
let number = 0
let deps: LockholdPullDeps
let dropped: string[]
beforeEach(async () => {
  const db = new ChatDatabase(`lockhold-${number++}`)
  dropped = []
  deps = {
    db,
    keyStore: new KeyStore(),
    chatKeys: new ChatKeyManager(db),
    avatarKeys: new AvatarKeyCache(),
    // Reads `dropped` at call time, so a test can assign a new list after `deps` has been built.
    droppedChats: async () => new Set(dropped),
    // Has to return a promise, because the pull attaches a `catch` to the result.
    connectForSync: async () => {},
  }
  await installLockhold(annas)
})
afterEach(() => vi.unstubAllGlobals())

const work = { id: 'work', name: 'Work', order: 1, conditions: [], stamp: 5 }

it('brings the account to an empty device, without private keys', async () => {
  await changeVault(() => ({ settings: { settings: { enterToSend: false }, folders: [work] } }))
  const { db } = deps
  // These numbers count what the extension offered and the pull accepted, not rows that were new.
  expect(await syncAccountWithLockhold(deps)).toEqual({
    pools: 2,
    chats: 2,
    settingsApplied: true,
    skippedLeft: [],
  })
  const [avatar] = await db.avatars.toArray()
  expect(avatar).toMatchObject({ did: annas.identity.did, isDefault: true })
  // The pull passes empty private keys, and the rows are then marked as external: the device knows
  // the public keys but cannot sign with them itself.
  expect(await db.coldKeys.toArray()).toMatchObject([{ source: 'external' }])
  expect(await db.hotKeys.get(avatar!.currentHotKeyId)).toMatchObject({ source: 'external' })
  expect(await db.chats.toArray()).toMatchObject([{ name: 'Allotment' }, { name: 'Seeds' }])
  expect(await db.chatFolders.get('work')).toMatchObject({ name: 'Work' })
  const [user] = await db.localUsers.toArray()
  expect(user!.settings).toMatchObject({ enterToSend: false })
})

// The first sync fills the device, the edits below then contradict the extension's copy, and the
// second sync must not undo them.
it('keeps what was changed, deleted, left or blocked on this device', async () => {
  await changeVault(() => ({ settings: { settings: { enterToSend: false }, folders: [work] } }))
  await syncAccountWithLockhold(deps)
  const { db } = deps
  const [user] = await db.localUsers.toArray()
  const [left, blocked] = await db.chats.toArray()
  const [club] = await db.pools.filter(({ type }) => type !== 'vault').toArray()
  await db.updateLocalUserSettings(user!.id, { enterToSend: true })
  await db.deleteUserFolder('work')
  await db.chats.update(left!.id, { participation: { state: 'departed' } })
  await db.chats.delete(blocked!.id)
  // The blocked chat has no row any more, so this set alone keeps the pull from restoring it.
  dropped = [blocked!.id]
  await db.deletePool(club!.id)
  // The pull skips a pool by its id in this table. The missing pool row alone would look like a
  // pool still to be added.
  await db.forgottenPools.put({ id: club!.id, slug: club!.slug, at: new Date() })

  const { skippedLeft } = await syncAccountWithLockhold(deps)
  // Just the departed chat is reported. The blocked one is filtered out without a mention.
  expect(skippedLeft).toEqual([left!.id])
  expect((await db.localUsers.get(user!.id))!.settings).toMatchObject({ enterToSend: true })
  expect(await db.chatFolders.count()).toBe(0)
  // What remains is the row of the departed chat, which was kept and not revived.
  expect(await db.chats.count()).toBe(1)
  expect(await db.pools.count()).toBe(1)
  // The push follows the pull, so the device's `true` has replaced the extension's `false`.
  expect((await readVault()).settings!.settings).toMatchObject({ enterToSend: true })
})

it('gives the extension the account, and then names the chats whose keys are damaged', async () => {
  await syncAccountWithLockhold(deps)
  const { db } = deps
  const [chat] = await db.chats.toArray()
  // An empty object is no usable key, so this chat cannot be exported while the other one still
  // can.
  await db.chatKeys.where({ chatId: chat!.id }).modify({ key: '{}' })
  // Empties the extension first, so that whatever it holds afterwards must have come from the
  // push.
  await changeVault(() => ({ pools: [], chats: [] }))
  await expect(syncAccountWithLockhold(deps)).rejects.toMatchObject({
    name: 'LockholdPartialPushError',
    chatIds: [chat!.id],
  })
  const { pools, chats, settings } = await readVault()
  expect(pools).toEqual(expect.arrayContaining(annas.pools))
  expect(chats).toHaveLength(1)
  // Settings are sent after the chats, so finding them here shows that the damaged chat did not
  // cut the push short.
  expect(settings?.settings).toBeTruthy()
})

it('refuses an extension with another identity or an older hot key, and writes nothing', async () => {
  const { db } = deps
  const boris = await makeIdentity(db, 'boris', deps.keyStore)
  // The device has only Boris and the extension has Anna, so no avatar matches her `did`.
  await expect(syncAccountWithLockhold(deps)).rejects.toThrow('other keys')
  const [cold, hot] = [await db.coldKeys.get(boris.coldKeyId), await newIdentity()]
  const coldKey = { publicKey: cold!.publicKey, privateKey: '' }
  // Now the `did` and the cold key are those of Boris, which leaves the unfamiliar hot key as the
  // reason to refuse.
  await changeVault(() => ({
    identity: { did: boris.did, name: 'Boris', coldKey, hotKey: hot.hot },
  }))
  await expect(syncAccountWithLockhold(deps)).rejects.toThrow('other keys')
  expect(await db.avatars.count()).toBe(1)
  expect(await db.chats.count()).toBe(0)
  expect((await readVault()).pools).toEqual(annas.pools)
})

it('follows a hot key that another device has replaced, but never back', async () => {
  const { db } = deps
  await syncAccountWithLockhold(deps)
  const [avatar] = await db.avatars.toArray()
  const { hot } = await newIdentity()
  const renewed = { ...annas.identity, hotKey: hot }
  await changeVault(() => ({ identity: renewed }))
  // No chat on this device knows the new key yet, so it is not adopted and the current one stays.
  await expect(syncAccountWithLockhold(deps)).rejects.toThrow('other keys')
  // An active introduction with the new key is the evidence that lets the next sync switch to it.
  await db.chatIntroductions.add({
    id: 'seat',
    chatId: 'garden:allotment',
    avatarId: avatar!.id,
    avatarDid: avatar!.did,
    hotPublicKey: hot.publicKey,
    hotKeyAt: new Date(),
    isActive: true,
    introducedAt: new Date(),
  })
  await syncAccountWithLockhold(deps)
  expect(await db.getCurrentHotKeyForAvatar(avatar!.id)).toMatchObject({ publicKey: hot.publicKey })
  // The device still has a row for the earlier key, and a key that it already knows is never
  // adopted again.
  await changeVault(() => ({ identity: annas.identity }))
  await expect(syncAccountWithLockhold(deps)).rejects.toThrow('other keys')
})
