/*
 * Times the start of the account storage on a database with 1,000 chats against plainly reading
 * the same tables, and counts the writes that such a start causes. `createAccount` fills the
 * database once, with local rows and records that agree. `prepareStart` then builds a new service
 * over that database for each run and hands back the part to be timed. Waiting for an idle
 * database keeps setup, start and leftover work apart, so that no phase is charged for another.
 */
import { sleep } from '@/base/sleep'
import { AccountStorage } from '@/chat/devices/account-storage'
import { followChatMembershipPull } from '@/chat/devices/account-watch'
import { engineThings } from '@/chat/devices/engine-things'
import { describeThisDevice } from '@/chat/devices/this-device'
import { AccountRecords, type SharedThing } from '@/collections/personal/account-records'
import { PersonalState } from '@/collections/personal/personal-state'
import { sharedPlayPositions } from '@/collections/personal/shared-positions'
import { SharedSettings } from '@/collections/personal/shared-settings'
import { MediaPositionStore } from '@/files/media-position-store'
import { nowMicroseconds } from '@/protocol/time'
import { ensureLocalUser } from '@/storage/user/local-user'
import { bench } from '../bench'
import { createGroup, offlineMember, offlineService } from '../support/offline-member'
import { transactionsDuring } from '../support/transactions-during'

const CHATS = 1000
/**
 * Has the shape of a subscription: it ignores its listener and returns a stop function that does
 * nothing.
 */
const NEVER = () => () => {}

const anna = await offlineMember('anna')
const { db, avatar } = anna
const storageChat = await createAccount()

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `start with ${CHATS} chats, read marks and positions, until all is applied`,
      atMost: 3,
      async bare() {
        await db.collectionValues.where({ chatId: storageChat }).toArray()
        for (const table of [db.chats, db.chatKeys, db.readCursors, db.mediaPositions])
          await table.toArray()
      },
      // The preparation is awaited first and the returned function reports its own milliseconds,
      // so building the service is not part of the result.
      ours: async () => (await prepareStart())(),
    },
    {
      name: 'writes of that start, other than the records of the device and its pools',
      atMost: 0,
      unit: 'writes',
      async ours() {
        // Has to come before `since` and before the counting, or the writes of the preparation
        // would be taken for writes of the start.
        const start = await prepareStart()
        const since = nowMicroseconds()
        // `start` resolves after the database has fallen idle, so writes that it leaves to the
        // background are counted too.
        const opened = await transactionsDuring(start)
        const records = await db.collectionRecords
          .filter(({ ts, name }) => ts > since && !['devices', 'pools'].includes(name))
          .count()
        // Transactions that touch `collectionRecords` are left out here because their records were
        // counted one by one above. Two new `read` records and one separate write to `chats` would
        // give 3.
        const others = opened.filter(
          ({ mode, tables }) => mode === 'readwrite' && !tables.includes('collectionRecords'),
        )
        return records + others.length
      },
    },
  ],
})

/** Creates the storage chat, and the chats, read marks and positions with their records. */
async function createAccount(): Promise<string> {
  const { service } = anna
  const syncChatId = await createGroup(anna, 'Sync')
  // The slug is the part of the chat id before the first colon, so `dev:chat:7` would give `dev`.
  const [slug = ''] = syncChatId.split(':')
  const pool = { id: 'vault', slug, name: 'Vault', serverUrl: '', poolKey: '' }
  await db.pools.put({ ...pool, type: 'vault', createdAt: new Date() })
  const { id: userId } = await ensureLocalUser(db)
  await db.localUsers.update(userId, { syncChatId, caughtUpChatId: syncChatId })
  const records = new AccountRecords()
  const account = new AccountStorage(service, records, () => null, NEVER)
  // Added after construction because the two need each other: AccountStorage takes the service,
  // and the service reaches the account through its ports.
  Object.assign(service.ports, { account })
  const disconnect = records.connect(account.collections, account.watchAccount)

  const positions = new MediaPositionStore(db)
  // The row of the sync chat serves as the template for the 1,000 chats, which differ from it in
  // their id alone.
  const row = (await db.chats.get(syncChatId))!
  // The key repeats the two parts in the body: `chat` and `dev:chat:7` become `chat:dev:chat:7`.
  const write = (name: string, y: string, i: string, s: Record<string, number>) => {
    const body = { t: { y, i }, s }
    return service.collections.write(syncChatId, {
      owner: avatar.did,
      name,
      key: `${y}:${i}`,
      body,
    })
  }
  // Each round stores a value twice, once as a local row and once as a record: the same `readAt`,
  // and position 100 of 1,000. A start that compares the two finds them equal, which the limit of
  // zero writes depends on.
  for (let at = 0; at < CHATS; at++) {
    const [id, readAt] = [`dev:chat:${at}`, nowMicroseconds()]
    await db.chats.put({ ...row, id })
    await service.keys.chatKeys.generateDualKeys(id)
    await service.announceChatMembership(id)
    await write('read', 'chat', id, { t: readAt })
    await service.state.readCursors.advanceCursor(id, readAt, 'message', 'remote')
    await write('video', 'file', `file-${at}`, { s: 100, d: 1000 })
    await positions.save(`file-${at}`, 100, 1000)
  }
  // The setup's service is shut down before the wait, so that it does not go on working beside the
  // services being measured.
  disconnect()
  service.collections.dispose()
  await untilDatabaseIdle()
  return syncChatId
}

/**
 * Starts an engine without the account. The returned function starts the account as the app does,
 * and returns the milliseconds until its chats, read marks and positions were compared.
 */
async function prepareStart(): Promise<() => Promise<number>> {
  // A new service over the same database and key store, so that what the setup's service holds in
  // memory cannot shorten the start.
  const { service } = offlineService(db, avatar, anna.service.keys.keyStore)
  await service.keys.avatarKeys.loadFromDB(db, [avatar.id])
  await service.ensureReady(avatar.id)
  await untilDatabaseIdle()

  const records = new AccountRecords()
  // `personal` is declared further down. The arrow function may be called only after that line has
  // run, since an earlier call would throw a ReferenceError.
  const account: AccountStorage = new AccountStorage(service, records, () => personal, NEVER)
  Object.assign(service.ports, { account })
  const things = [
    ...engineThings(service, records, async () => {}),
    ...sharedPlayPositions({ db, records, positions: new MediaPositionStore(db) }),
    new SharedSettings({ db, records, applyRemoteSettings: async () => {} }),
  ]
  // Wraps `apply` before the things are handed over and bound. Wrapped later, the first call could
  // slip by and the start would wait forever.
  const isApplied = ['read', 'video'].map((name) => firstApplied(things, name))
  const personal = new PersonalState(records, () => describeThisDevice(db), things)
  return async () => {
    const start = performance.now()
    const stop = await account.start()
    const disconnect = records.connect(account.collections, account.watchAccount)
    personal.bind()
    // The clock runs until the memberships have been followed and both `read` and `video` have
    // been applied once. The shared settings are not waited for.
    await Promise.all([followChatMembershipPull(service, avatar.did), ...isApplied])
    const taken = performance.now() - start
    // Background work ends before anything is disconnected. The time was already taken above, so
    // neither this wait nor the teardown counts.
    await untilDatabaseIdle()
    stop()
    personal.unbind()
    disconnect()
    service.collections.dispose()
    return taken
  }
}

/** Waits out the work that a start leaves running in the background. */
async function untilDatabaseIdle(): Promise<void> {
  // Watches the database for one second at a time and stops after a second without transactions.
  // It therefore takes at least a second, and work that pauses for longer can escape it.
  while ((await transactionsDuring(() => sleep(1000))).length);
}

/** Resolves once the first state of a collection has been applied. */
function firstApplied(things: readonly SharedThing[], name: string): Promise<void> {
  const thing = things.find((each) => each.name === name)!
  const apply = thing.apply.bind(thing)
  return new Promise((resolve) => {
    // The replacement sits on the object itself and calls the original first. Later calls still
    // apply their state, while resolving again has no effect. If the first `apply` fails, the
    // promise waits for a later one to succeed.
    thing.apply = async (snapshot) => {
      await apply(snapshot)
      resolve()
    }
  })
}
