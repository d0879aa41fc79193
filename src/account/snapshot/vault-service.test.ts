/*
 * Runs the real service over a database of file rows and checks which snapshots it downloads, in
 * what order, and which bodies it drops. Each snapshot decrypts to the same empty content, so only
 * the rows' ids, times and status matter. The dependencies look at `state` on each call, which
 * lets a test change the conditions midway. Reading goes on in the background, hence the waiting
 * with `until`.
 */
import { expect, it, onTestFinished } from 'vitest'
import { until } from '@test/support/until'
import { randomUuid } from '@/base/uuid'
import { ChatDatabase } from '@/storage/database'
import type { AvatarRow, FileMetadataRow } from '@/storage/schema'
import { VAULT_FILE } from './vault-snapshot'
import { VaultService } from './vault-service'

const CHAT = 'vault:sync:1'
const SNAPSHOT = JSON.stringify({ v: 1, entries: [] })
/**
 * Throws if the service calls a dependency that these tests do not expect it to use.
 */
const unused = (): never => expect.unreachable()

/** Builds the service over a database with one identity, and records what it downloads. */
async function startService(files: Partial<FileMetadataRow>[]) {
  const db = new ChatDatabase(randomUuid())
  const avatar: Partial<AvatarRow> = { id: 'me', did: 'did:me', currentHotKeyId: 'hot' }
  await db.avatars.add(avatar as AvatarRow) // the service reads no other field
  const vaultFile = { chatId: CHAT, name: VAULT_FILE, senderDid: 'did:me', eventId: 'e' }
  // By default a row is an unread snapshot from another device of the same identity: its sender is
  // known here and its `eventId` is not empty. The test's own fields come last and replace these.
  const rows = files.map((file) => ({ ...vaultFile, createdAt: new Date(), ...file }))
  await db.fileMetadata.bulkAdd(rows as FileMetadataRow[])
  const state = {
    isCaughtUp: false,
    isOffline: false,
    downloads: [] as string[],
    dropped: [] as string[],
    isLocked: (_id: string) => false,
  }
  const service = new VaultService({
    db,
    importChatKeys: unused,
    hotKeys: () => ({
      publicKey: unused,
      // The downloaded blob holds the file's id, so `text` is that id and `isLocked` can decide
      // for each file.
      decryptECIES: async (_, text) =>
        state.isLocked(text) ? expect.fail('another key') : SNAPSHOT,
    }),
    openPoolKey: unused,
    pools: { initialize: unused, addPool: unused, connectToServer: unused, getPools: unused },
    syncEnabled: () => true,
    isCaughtUp: () => state.isCaughtUp,
    droppedChats: async () => new Set(),
    isConnected: () => true,
    dropFileBody: async (id) => void state.dropped.push(id),
    connectForSync: unused,
    connectRestoredChat: unused,
    sendFile: unused,
    async downloadFile(_, id) {
      state.downloads.push(id)
      if (state.isOffline) throw new Error('nobody has it')
      // The service takes this status as the sign that a snapshot has been read, and stops looking
      // for older ones there.
      await db.fileMetadata.update(id, { downloadStatus: 'complete' })
      return new Blob([id])
    },
  })
  // The service is stopped first, so that its timers and subscriptions end before the database
  // closes.
  onTestFinished(() => {
    service.stop()
    db.close()
  })
  return { db, service, state }
}

it('reads the newest snapshot, and the older ones once the account is known', async () => {
  const { service, state } = await startService([
    { id: 'old', announcedAtMs: 1 },
    { id: 'older', announcedAtMs: 0 },
    { id: 'new', announcedAtMs: 3 },
    { id: 'foreign', announcedAtMs: 4, senderDid: 'did:keeper' },
  ])
  service.startWatching(CHAT)
  await until(() => expect(state.downloads).toEqual(['new']))
  // 'old' and 'older' have been waiting since the first call, held back because they are not the
  // latest. 'foreign' is never a candidate, as its sender is not an identity of this database.
  state.isCaughtUp = true
  service.startWatching(CHAT)
  await until(() => expect(state.downloads).toEqual(['new', 'old', 'older']))
  // The read of 'new' is remembered, so its result comes back without a fourth download.
  expect(await service.restoreVault('me', CHAT)).toBe(0)
  expect(state.downloads).toHaveLength(3)
})

it('does not read what this device sent, and reads nothing older than what it has read', async () => {
  const { service, state } = await startService([
    { id: 'own', announcedAtMs: 4, eventId: '', downloadStatus: 'complete' },
    { id: 'unread', announcedAtMs: 3 },
    { id: 'read', announcedAtMs: 2, downloadStatus: 'complete' },
    { id: 'superseded', announcedAtMs: 1 },
  ])
  // 'own' has an empty `eventId` and is passed over. 'unread' is queued, and 'read' ends the
  // search before 'superseded'.
  state.isCaughtUp = true
  service.startWatching(CHAT)
  await until(() => expect(state.downloads).toEqual(['unread']))
})

it('gives up on snapshots from before a change of the hot key', async () => {
  const { service, state } = await startService([
    { id: 'new', announcedAtMs: 3 },
    { id: 'old', announcedAtMs: 2 },
    { id: 'older', announcedAtMs: 1 },
  ])
  state.isCaughtUp = true
  state.isLocked = (id) => id !== 'new'
  service.startWatching(CHAT)
  // 'old' is downloaded but cannot be opened, which takes 'older' off the queue without a
  // download.
  await until(() => expect(state.downloads).toEqual(['new', 'old']))
  // Only the named file is queued again, and its finished read is reused.
  await service.onVaultFileArrived(CHAT, 'new')
  expect(state.downloads).toEqual(['new', 'old'])
})

it('reads a snapshot that nobody could deliver as soon as it has been downloaded', async () => {
  const { db, service, state } = await startService([{ id: 'late', announcedAtMs: 1 }])
  state.isOffline = true
  await expect(service.restoreVault('me', CHAT)).rejects.toThrow('nobody has it')
  state.isOffline = false
  // The failed download left a subscription to this row. The new status wakes it, and the file is
  // read a second time, as a failed read is not remembered.
  await db.fileMetadata.update('late', { downloadStatus: 'complete' })
  await until(() => expect(state.downloads).toEqual(['late', 'late']))
})

it('keeps the ten newest snapshots of other devices', async () => {
  const { service, state } = await startService([
    { id: 'new', announcedAtMs: 99 },
    ...Array.from({ length: 12 }, (_, at) => ({
      id: `read ${at}`,
      announcedAtMs: at,
      downloadStatus: 'complete' as const,
    })),
  ])
  state.isCaughtUp = true
  service.startWatching(CHAT)
  // With 'new' there are 13 received snapshots. The ten newest are 'new' and 'read 11' down to
  // 'read 3', so the last three are dropped.
  await until(() => expect(state.dropped).toEqual(['read 2', 'read 1', 'read 0']))
})
