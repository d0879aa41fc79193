/*
 * Tests how devices of one account exchange snapshots, which are sent as files named `VAULT_FILE`.
 * Each test starts a phone and a laptop on a test relay, changes something on one of them and
 * polls the other's database until the change is there. `sendSettings` writes to the user's row
 * and then asks the vault to save, so that what arrives can be traced to a snapshot. Tests that
 * expect something not to happen first wait for a sign that the snapshot has arrived.
 */
import { expect, it } from 'vitest'
import { AccountDevice } from '@test/support/chat/account-device'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { VAULT_FILE } from '@/account/snapshot/vault-snapshot'

/**
 * Sent and received snapshots are both rows of this table, so tests that mean one kind have to
 * filter further, by `eventId` or `downloadStatus`.
 */
const snapshots = async ({ client }: AccountDevice) =>
  (await client.db.fileMetadata.toArray()).filter(({ name }) => name === VAULT_FILE)

/** Sends a snapshot without publishing the settings in the account's collections. */
async function sendSettings({ client, account }: AccountDevice, settings: Record<string, unknown>) {
  const [user] = await client.db.localUsers.toArray()
  await client.db.updateLocalUserSettings(user!.id, settings)
  await account.vault.saveVaultToAllBuddies()
}

it('shares folders, settings, the picture and chats, and sends nothing twice', async () => {
  const relay = await testRelay()
  const phone = await AccountDevice.named('phone', relay)
  const { db, avatar } = phone.client
  const [chat, left] = [await phone.client.create(), await phone.client.create()]
  await phone.command('chat.leave', { chat: left })
  // A device that was there before the departure may have taken the chat over in time.
  await phone.account.vault.saveVaultToAllBuddies()
  // The laptop is added only after the phone has left one chat and saved, so the first snapshot it
  // starts from should already lack that chat.
  const laptop = await phone.device('laptop', relay)
  // With all fields, as the account's record gives it back.
  const lists = { conditions: [], includedChatIds: [], excludedChatIds: [] }
  await db.putUserFolder({ id: 'work', name: 'Work', order: 10, ...lists })
  await db.updateAvatarDetails(avatar.id, { image: 'aGk=' })
  await sendSettings(phone, { language: 'ru' })

  const other = laptop.client.db
  await until(async () => {
    expect(await other.chatFolders.get('work')).toMatchObject({ name: 'Work' })
    expect((await other.avatars.toArray())[0]).toMatchObject({ image: 'aGk=' })
    expect(await laptop.settings()).toMatchObject({ language: 'ru' })
    expect(await other.chats.get(chat)).toMatchObject({ name: 'Tea' })
  })
  expect(await other.chats.get(left)).toBeUndefined()
  // The number of snapshots sent so far is not fixed, so it is measured first. Saving again
  // without a change must leave it as it is.
  const { length } = await snapshots(phone)
  await phone.account.vault.saveVaultToAllBuddies()
  expect(await snapshots(phone)).toHaveLength(length)
})

it('names a chat that an older version has announced without its title', async () => {
  const relay = await testRelay()
  const phone = await AccountDevice.named('phone', relay)
  const laptop = await phone.device('laptop', relay)
  const chat = await phone.client.create()
  const { chats } = laptop.client.db
  await until(async () => expect(await chats.get(chat)).toMatchObject({ type: 'group' }))
  // Takes the title away on the laptop only. The phone still has it, so the next snapshot can
  // supply it.
  await chats.update(chat, { name: '' })
  // The changed language gives the snapshot new content, as an unchanged one would not be sent
  // again.
  await sendSettings(phone, { language: 'ru' })
  await until(async () => expect(await chats.get(chat)).toMatchObject({ name: 'Tea' }))
})

it('keeps only the newest snapshot that it has sent, from which a new device starts', async () => {
  const relay = await testRelay()
  const phone = await AccountDevice.named('phone', relay)
  await phone.client.create()
  // Three different values make three snapshots, of which the phone may keep only the one with
  // 'es-AR'.
  for (const language of ['ru', 'en', 'es-AR']) await sendSettings(phone, { language })
  const held = (await snapshots(phone)).filter((row) => row.downloadStatus === 'complete')
  expect(held).toHaveLength(1)
  // The blobs left must be exactly the chunks of the one snapshot held, which shows that the
  // bodies of the earlier ones are deleted, and not just their rows.
  expect(await phone.client.db.fileBlobs.count()).toBe(held[0]!.chunks.length)

  const laptop = await phone.device('laptop', relay)
  await until(async () => expect(await laptop.settings()).toMatchObject({ language: 'es-AR' }))
})

it('takes no snapshot while sync is off, and catches up when it is on', async () => {
  const relay = await testRelay()
  const phone = await AccountDevice.named('phone', relay)
  const laptop = await phone.device('laptop', relay)
  await phone.command('sync.set', { on: false })
  // The laptop needs the account's identity in the storage chat before it can send anything there.
  // Both devices share that identity, hence one member.
  await until(async () =>
    expect(await laptop.client.members(await phone.storageChat())).toHaveLength(1),
  )
  await sendSettings(laptop, { language: 'ru' })
  const received = async () => (await snapshots(phone)).filter(({ eventId }) => eventId)
  await until(async () => expect(await received()).toHaveLength(1))
  // This is checked only once the snapshot is there. Earlier, the old language would prove
  // nothing.
  expect((await phone.settings()).language).not.toBe('ru')
  await phone.command('sync.set', { on: true })
  await until(async () => expect(await phone.settings()).toMatchObject({ language: 'ru' }))
})

it('takes the snapshots that came before sync was switched on for the first time', async () => {
  const relay = await testRelay()
  const phone = await AccountDevice.named('phone', relay)
  await phone.client.create()
  const laptop = await phone.device('laptop', relay, {
    // Sync is switched off before the laptop starts, both in the stored settings and in the port
    // that reports them, so that it has never been on there.
    async prepare({ db, service }) {
      const [user] = await db.localUsers.toArray()
      await db.updateLocalUserSettings(user!.id, { crossDeviceSync: false })
      Object.assign(service.ports.identity, { settings: () => ({ crossDeviceSync: false }) })
    },
  })
  await sendSettings(phone, { language: 'ru' })
  // The snapshot has to be on the laptop before sync is switched on, or a later one could bring
  // the language.
  await until(async () => expect(await snapshots(laptop)).not.toHaveLength(0))
  await laptop.command('sync.set', { on: true })
  await until(async () => expect(await laptop.settings()).toMatchObject({ language: 'ru' }))
})
