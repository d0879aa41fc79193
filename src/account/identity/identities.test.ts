/*
 * Tests the identity modules together against a real database, with console output silenced. Each
 * test starts with empty tables and a newly loaded page, whose modules have their own state and
 * their own database object. The database imported at the top therefore acts as another tab: tests
 * use it to prepare rows, to change them behind the page's back and to check what was stored.
 * Opening a second page stands for a reload, another tab or another device, depending on what the
 * test does to the tables before.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { generateAvatarKeysV2, generateHotKeyPair } from '@/keys/crypto/did-crypto'
import { getKeyStore } from '@/keys/sealed/key-store'
import { generateVaultKeyPair } from '@/protocol/crypto/vault-keys'
import { db } from '@/storage/database'
import type { AvatarRow, PoolConfig } from '@/storage/schema'
import { until } from '@test/support/until'

type Page = Awaited<ReturnType<typeof openPage>>

/** Simulates a page load: fresh module state over the same database. */
async function openPage() {
  // Without the reset, the imports below would return the modules of the previous page, with its
  // current identity still set.
  vi.resetModules()
  // Comes right after the reset and before the modules under test, because the reset also discards
  // what an earlier import had set up.
  await import('@test/support/key-ports')
  const page = {
    ...(await import('@/storage/database')),
    ...(await import('../current-user')),
    ...(await import('./identities')),
    ...(await import('./create-avatar')),
    ...(await import('./chat-avatars')),
    ...(await import('./avatar-actions')),
    ...(await import('./profile-ports')),
    ...(await import('../vault-pool')),
    ...(await import('../mailbox-pool')),
    ...(await import('@/keys/identity/avatar-key-cache')),
  }
  await page.initialize()
  return page
}

/**
 * Writes an identity with real keys straight to the tables, past the check that allows only one
 * per device. The given fields are applied last, so they can override any default, such as
 * isDefault.
 */
async function storeIdentity(localUserId: string, id: string, fields: Partial<AvatarRow> = {}) {
  const { did, coldKey, hotKey } = await generateAvatarKeysV2(id, id)
  await db.saveColdKey(coldKey)
  await db.saveHotKey(hotKey)
  const keys = { did, coldKeyId: coldKey.id, currentHotKeyId: hotKey.id }
  const row = { id, name: id, localUserId, createdAt: new Date(), isDefault: true, ...keys }
  await db.avatars.add({ ...row, ...fields })
}

let page: Page

beforeEach(async () => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  await db.open()
  // The tables are emptied before the page opens, since initialize reads them and leaves a local
  // user there that the tests rely on.
  await Promise.all(db.tables.map((table) => table.clear()))
  getKeyStore().lockKeyStore()
  page = await openPage()
})

describe('createAvatar', () => {
  it('creates one identity for concurrent calls, and it survives a reload', async () => {
    expect(page.isInitialized()).toBe(true)
    expect(page.currentIdentity()).toBeNull()
    const [anna, again] = await Promise.all([
      page.createAvatar(' Anna '),
      page.createAvatar('Anna'),
    ])
    // Both calls get the very same object, because the second one joins the creation that is still
    // running. A call made after it has ended is refused instead, as checked below.
    expect(again).toBe(anna)
    expect(page.currentIdentity()).toBe(anna)
    expect(anna).toMatchObject({ name: 'Anna', isDefault: true, language: 'en' })
    await expect(page.createAvatar('Boris')).rejects.toThrow('already has an identity')

    const reloaded = await openPage()
    expect(reloaded.currentIdentity()).toMatchObject({ id: anna.id, did: anna.did })
    expect(reloaded.ownIdentities()).toHaveLength(1)
  })

  it('creates one identity for two tabs', async () => {
    const tab = await openPage()
    // The tabs share no module state, so both generate keys and only the transaction that adds the
    // row decides. The loser deletes its own keys and loads the winner's identity, which is why
    // the ids are compared here and not the objects.
    const [anna, again] = await Promise.all([page.createAvatar('Anna'), tab.createAvatar('Anna')])
    expect(again.id).toBe(anna.id)
    expect(tab.currentIdentity()?.id).toBe(anna.id)
    for (const table of [db.avatars, db.coldKeys, db.hotKeys]) expect(await table.count()).toBe(1)
  })

  it('stores no private key in plain text, and derives the same mailbox on every device', async () => {
    const { id, coldKeyId } = await page.createAvatar('Anna')
    const written = await Promise.all(
      [db.coldKeys, db.hotKeys, db.pools].map((table) => table.toArray()),
    )
    // Makes sure that there are rows to search: the pattern below would also be absent from empty
    // tables.
    expect(written.map((rows) => rows.length)).toEqual([1, 1, 1])
    // Ignoring case, the pattern also finds the field vaultPrivateKey.
    expect(JSON.stringify(written)).not.toMatch(/privateKey/i)

    const mailbox = await page.mailboxPublicKey()
    expect(mailbox).toBeTruthy()
    expect((await db.localUsers.toArray())[0]).toMatchObject({ vaultPoolId: `vlt:${mailbox}` })

    // Simulate a second device that has the identity but not its mailbox pool.
    await db.pools.clear()
    await db.localUsers.clear()
    await db.localUsers.add({ ...(await db.createDefaultLocalUser()), id: 'other' })
    // The identity moves to the new local user, so that the next page finds it there. Its keys
    // stay, as the mailbox keys are derived from the identity.
    await db.avatars.update(id, { localUserId: 'other' })
    expect(await db.coldKeys.get(coldKeyId)).toBeDefined()
    const other = await openPage()
    const both = await Promise.all([other.ensureMailboxPool(), other.ensureMailboxPool()])
    expect(both.map(({ vaultPublicKey }) => vaultPublicKey)).toEqual([mailbox, mailbox])
    expect(await db.pools.count()).toBe(1)
  })

  it('encrypts a mailbox key that an older version stored in plain text', async () => {
    await page.createAvatar('Anna')
    const { openPoolKey } = await import('@/keys/sealed/sealed-keys')
    const [{ sealed: _, ...pool }] = (await db.pools.toArray()) as [PoolConfig]
    // A random key differs from the derived one, so the last check proves that the stored key was
    // kept and not derived anew.
    const vaultPrivateKey = (await generateVaultKeyPair()).privateKey
    await db.pools.put({ ...pool, vaultPrivateKey })

    await page.ensureMailboxPool()
    const [stored] = await db.pools.toArray()
    expect(stored).not.toHaveProperty('vaultPrivateKey')
    expect(await openPoolKey(stored!)).toBe(vaultPrivateKey)
  })

  it('succeeds when the mailbox pool cannot be saved, and the pool is created later', async () => {
    // The spy has to be on the page's own database object, since the one imported at the top
    // belongs to other modules. Only the first write fails, so the later attempt can succeed.
    const save = vi.spyOn(page.db.pools, 'put').mockRejectedValueOnce(new Error('Full'))
    expect(await page.createAvatar('Anna')).toBe(page.currentIdentity())
    expect(save).toHaveBeenCalledOnce()
    expect(await page.mailboxPublicKey()).toBeUndefined()
    expect(await page.ensureMailboxPool()).toMatchObject({ type: 'vault' })
  })
})

describe('initialize', () => {
  it('picks the local user who has identities when there are several', async () => {
    const [empty] = await db.localUsers.toArray()
    const owner = { ...empty!, id: 'owner', createdAt: new Date() }
    await db.localUsers.add(owner)
    await storeIdentity('owner', 'anna')
    page = await openPage()
    expect(page.localUser()?.id).toBe('owner')
    expect(page.currentIdentity()?.id).toBe('anna')
  })

  it('loads an identity whose keys are lost, and gives every identity a language', async () => {
    const owner = page.localUser()!.id
    // The early creation time puts this identity first in the list, although it is not the
    // default.
    await storeIdentity(owner, 'lost', { isDefault: false, createdAt: new Date(0) })
    await storeIdentity(owner, 'good')
    await db.hotKeys.where({ avatarId: 'lost' }).delete()
    page = await openPage()
    expect(page.ownIdentities().map(({ id }) => id)).toEqual(['lost', 'good'])
    // The time zero cannot stem from the row, which was created just now and has no language time.
    expect(page.currentIdentity()).toMatchObject({ id: 'good', languageAt: new Date(0) })
  })

  it('can be retried after a failure', async () => {
    vi.resetModules()
    await import('@test/support/key-ports')
    const { initialize, isInitialized } = await import('./identities')
    const storage = await import('@/storage/database')
    // This is the database object that the freshly imported identities module uses, and the spy is
    // set before initialize runs.
    const open = vi.spyOn(storage.db, 'open').mockRejectedValueOnce(new Error('Closed'))
    await expect(initialize()).rejects.toThrow('Closed')
    expect(isInitialized()).toBe(false)
    // The second call has to start over and not repeat the first rejection.
    await initialize()
    expect(isInitialized()).toBe(true)
    open.mockRestore()
  })
})

it('picks up identity changes made by other tabs', async () => {
  const { id } = await page.createAvatar('Anna')
  const shown = page.ownIdentities()
  await db.avatars.update(id, { lastUsedAt: new Date() })
  await db.avatars.update(id, { name: 'Anna K.' })
  // The change reaches the page some time after the write, so the check is repeated until it
  // holds.
  await until(() => expect(page.currentIdentity()?.name).toBe('Anna K.'))
  // The list read earlier is unchanged: an update replaces rows and does not modify them in place.
  expect(shown[0]?.name).toBe('Anna')
  await db.avatars.update(id, { description: 'Color: #112233' })
  await until(() => expect(page.currentIdentity()?.description).toBe('Color: #112233'))

  const key = await generateHotKeyPair(id)
  await db.saveHotKey(key)
  // The key is saved before the identity refers to it, so the page can find it as soon as it
  // notices the change.
  await db.avatars.update(id, { currentHotKeyId: key.id })
  await until(() => expect(page.avatarKeyCache.getHotPublicKey(id)).toBe(key.publicKey))
})

it('returns the identity that was used in a chat, or else the one that takes part in it', async () => {
  const owner = page.localUser()!.id
  await storeIdentity(owner, 'anna')
  await storeIdentity(owner, 'work', { isDefault: false })
  page = await openPage()
  await page.switchToAvatar('work', 'c1')
  // Without a chat, the switch changes only the current identity, and c1 keeps its own.
  await page.switchToAvatar('anna')
  expect((await page.getAvatarForChat('c1'))?.id).toBe('work')
  // Nothing is known about c2, so the default identity is returned.
  expect((await page.getAvatarForChat('c2'))?.id).toBe('anna')
  await db.table('chats').add({ id: 'c3', participantAvatarId: 'work' })
  expect((await page.getAvatarForChat('c3'))?.id).toBe('work')
  // Without a seat there, the default identity was only used because the chat was not known yet.
  await page.bindAvatarToChat('anna', 'c3')
  // The chat now remembers anna, but she has no introduction there, so the participant work is
  // preferred.
  expect((await page.getAvatarForChat('c3'))?.id).toBe('work')
  await expect(page.switchToAvatar('nobody')).rejects.toThrow('Avatar not found')
})

describe('changing identities', () => {
  const seats = { update: vi.fn(async () => {}), leave: vi.fn(async () => {}) }
  // Runs after the outer setup, so it fills the ports of the page that the test will use.
  beforeEach(() => page.profilePorts.fill({ loadAnnouncer: async () => seats }))

  it('keeps, restores and deletes gallery pictures', async () => {
    const { id } = await page.createAvatar('Anna')
    await page.rememberAvatarImage(id, 'first')
    await page.rememberAvatarImage(id, '')
    await page.setAvatarImage(id, 'second')
    // The empty picture was not stored, and setting a picture directly does not add it to the
    // gallery, so one entry is left.
    const [kept, ...others] = await page.getAvatarImageGallery(id)
    await page.setAvatarImageFromGallery(id, kept!.id)
    expect([page.currentIdentity()?.image, others]).toEqual(['first', []])
    await page.deleteGalleryImage(kept!.id)
    expect(await page.getAvatarImageGallery(id)).toEqual([])
  })

  it('deletes an identity with its keys after leaving its chats, but never the last one', async () => {
    const anna = await page.createAvatar('Anna')
    await storeIdentity(anna.localUserId, 'work', { isDefault: false })
    // The second identity was written behind the page's back. Until the page lists it, deleting
    // anna would be refused as deleting the last one.
    await until(() => expect(page.ownIdentities()).toHaveLength(2))
    const seat = { id: 'seat', chatId: 'tea', avatarId: anna.id, avatarDid: anna.did }
    await db.table('chatIntroductions').add({ ...seat, isActive: true })
    const contact = { avatarDid: 'did:kiv:boris', group: 'other', addedAt: new Date() }
    for (const { id } of await db.avatars.toArray())
      await db.table('contacts').add({ ...contact, id: `of ${id}`, localUserId: id })
    // The refusal is still pending after the first attempt below, which fails while loading and
    // never gets to leave a chat.
    seats.leave.mockRejectedValueOnce(new Error('Refused'))

    const notLoaded = async () => Promise.reject(new Error('Not loaded'))
    page.profilePorts.fill({ loadAnnouncer: notLoaded })
    await expect(page.deleteAvatar(anna.id)).rejects.toThrow('Not loaded')
    page.profilePorts.fill({ loadAnnouncer: async () => seats })
    // The refused chat is reported, and the identity is deleted all the same.
    expect(await page.deleteAvatar(anna.id)).toEqual({ unannounced: ['tea'] })
    expect(seats.leave).toHaveBeenCalledWith(expect.objectContaining({ did: anna.did }), 'tea')
    expect(page.currentIdentity()).toMatchObject({ id: 'work', isDefault: true })
    expect([await db.coldKeys.count(), await db.hotKeys.count()]).toEqual([1, 1])
    expect(await db.contacts.toCollection().primaryKeys()).toEqual(['of work'])
    await expect(page.deleteAvatar('work')).rejects.toThrow('device reset')
  })
})
