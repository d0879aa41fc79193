/*
 * Writes rows with the schema of an old version, opens the same database through the current
 * tables, and compares what the upgrade made of them. Each case then deletes the database and
 * creates it from nothing, because both ways must end in the same schema. The last test makes one
 * step fail and expects the old version and rows to be there still. The tests share name and db,
 * which are renewed before each one, and writeStore has to run before db is opened.
 */
import { Dexie } from 'dexie'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DEFAULT_AUTO_DOWNLOAD, DEFAULT_STORAGE_LIMITS } from '@/storage/settings/registry'
import { ChatTables } from '@/storage/db/tables'
import { UPGRADE_STEPS } from '@/storage/upgrade/steps'
import versions from '@/storage/upgrade/versions.json'

type Rows = Record<string, Record<string, unknown>[]>

/**
 * A copy with a working get of its own. The last test replaces get on UPGRADE_STEPS itself, and
 * asking that map from within the mock would call the mock again without end.
 */
const STEPS = new Map(UPGRADE_STEPS)
let name: string
let db: ChatTables

beforeEach(() => {
  // A fresh name keeps a test from meeting the database of another one. Constructing the tables
  // opens nothing yet, which leaves time to write the old store under this name.
  name = `old-${Math.random()}`
  db = new ChatTables(name)
  for (const level of ['log', 'warn', 'trace'] as const) vi.spyOn(console, level).mockReturnValue()
})
afterEach(async () => {
  await db.delete()
  vi.restoreAllMocks()
})

/** Creates a database with the schema of an old version and the given rows. */
async function writeStore(version: number, rows: Rows = {}): Promise<void> {
  // Without a list of tables this is a plain Dexie database, so the current declarations have no
  // part in the old store.
  const old = new Dexie(name)
  // Declare one merged schema, because declaring every version is slow.
  const layout = versions.flatMap(([number, tables]) => (Number(number) <= version ? [tables] : []))
  // Later entries win, so a table gets its definition from the last version up to the given one
  // that mentions it. This relies on the versions being listed in ascending order.
  old.version(version).stores(Object.assign({}, ...layout) as Record<string, string>)
  await old.open()
  for (const [table, added] of Object.entries(rows)) await old.table(table).bulkAdd(added)
  // An upgrade needs the database to itself, so this connection must be gone before db opens.
  old.close()
}

/**
 * Reads the schema from IndexedDB itself, not from what Dexie was told to declare. Key paths and
 * index flags can be reached only through a transaction over the stores, so the database must be
 * open. IndexedDB returns store and index names sorted, so the order in which upgrade steps
 * created them does not affect the comparison.
 */
function layoutOf(db: Dexie) {
  const stores = db.backendDB().transaction(db.backendDB().objectStoreNames)
  return Object.fromEntries(
    [...db.backendDB().objectStoreNames].map((table) => {
      const store = stores.objectStore(table)
      const indexes = [...store.indexNames].map((index) => {
        const { keyPath, unique, multiEntry } = store.index(index)
        return { index, keyPath, unique, multiEntry }
      })
      return [table, { key: store.keyPath, auto: store.autoIncrement, indexes }]
    }),
  )
}

/**
 * Half an hour before midnight UTC. The expected chunk id contains 2024-03-01, while a date taken
 * in a time zone one hour ahead would give 2024-03-02.
 */
const day = new Date('2024-03-01T23:30:00Z')
/**
 * The same moment in microseconds. It is expected as the timestamp of the materialized raw event,
 * and as pos of the message whose own ts is NaN and whose createdAt is no date: that one falls
 * back to the time of its raw event. The message with ts 9 and clockOffset 2 gets pos 9 - 2 = 7.
 */
const micros = day.getTime() * 1000
/**
 * Stored as ordinary text, this has to come out as type buddy_grant with no search terms, and as a
 * readable sentence in the chat's preview.
 */
const grant = '{"kind":"buddy.grant","v":1}'

/** Test cases: a schema version, the rows stored in it, and the rows expected after the upgrade. */
const LEFT: [version: number, left: Rows, now: Rows][] = [
  [
    1,
    {
      chats: [{ id: 'c', lastActivity: day, isMuted: false }],
      messages: [{ id: 'm', chatId: 'c', userId: 'u', createdAt: day }],
    },
    { chats: [{ id: 'c', lastActivity: day, createdBy: null, participantAvatarId: null }] },
  ],
  [6, { messages: [{ id: 'm', chatId: 'c', createdAt: day, status: 'sent' }] }, { chats: [] }],
  [
    15,
    {
      rawEvents: [
        { id: 'a', chatId: 'x:c', streamType: 'messages', wallClockTime: day, materialized: true },
        { id: 'b', chatId: 'x:c', streamType: 'messages', wallClockTime: new Date(NaN) },
      ],
    },
    {
      rawEvents: [
        {
          id: 'a',
          chatId: 'x:c',
          streamType: 'messages',
          wallClockTime: day,
          materialized: true,
          chunkId: 'x:c:messages:2024-03-01:0',
          timestamp: micros,
        },
        {
          id: 'b',
          chatId: 'x:c',
          streamType: 'messages',
          wallClockTime: new Date(NaN),
          pending: 1,
        },
      ],
    },
  ],
  [
    17,
    {
      chatKeys: [
        { id: 'c-content-1', key: 'k1' },
        { id: 'c-key-1', key: 'k2', keyType: 'full' },
        { id: 'c-key-2', key: 'k3', keyType: 'meta' },
      ],
    },
    {
      chatKeys: [
        { id: 'c-content-1', key: 'k1', keyType: 'meta' },
        { id: 'c-content-1-dup', key: 'k1', keyType: 'content' },
        { id: 'c-content-1-dup-dup', key: 'k2', keyType: 'content' },
        { id: 'c-key-1', key: 'k2', keyType: 'meta' },
        { id: 'c-key-2', key: 'k3', keyType: 'meta' },
      ],
    },
  ],
  [
    20,
    { localUsers: [{ id: 'u', settings: { autoDownloadMedia: false } }, { id: 'v' }] },
    {
      localUsers: [
        {
          id: 'u',
          settings: {
            autoDownloadMedia: false,
            mediaAutoDownload: { ...DEFAULT_AUTO_DOWNLOAD, enabled: false },
            storageLimits: DEFAULT_STORAGE_LIMITS,
          },
        },
        { id: 'v' },
      ],
    },
  ],
  [
    27,
    { chunkCache: [{ id: 'd', count: 2 }] },
    { chunkCache: [{ id: 'd', count: 2, hours: {}, dirty: true }] },
  ],
  [
    33,
    { themes: [{ hash: 'h', id: 'dark', installedAt: day }] },
    {
      themes: [
        { key: 'file:h', hash: 'h', id: 'dark', installedAt: day, origin: 'file', updatedAt: day },
      ],
    },
  ],
  [
    37,
    {
      chats: [
        { id: 'a', participantAvatarId: 'me', isMuted: true },
        { id: 'b', participantAvatarId: null, isMuted: true },
      ],
      chatIntroductions: [
        { id: 's', chatId: 'a', avatarId: 'me' },
        { id: 't', chatId: 'a', avatarId: 'boris' },
      ],
    },
    {
      chats: [
        { id: 'a', participantAvatarId: 'me' },
        { id: 'b', participantAvatarId: null },
      ],
      chatIntroductions: [
        { id: 's', chatId: 'a', avatarId: 'me', mutedUntil: 8.64e15 },
        { id: 't', chatId: 'a', avatarId: 'boris' },
      ],
    },
  ],
  [
    48,
    { fileMetadata: [{ id: 'f', coverOf: 'song' }], chats: [{ id: 'c', leftAt: day }] },
    {
      fileMetadata: [{ id: 'f', partOf: 'song' }],
      chats: [{ id: 'c', participation: { state: 'departed', since: day.getTime() } }],
    },
  ],
  [
    53,
    {
      messagesView: [
        {
          id: 'm',
          chatId: 'c',
          type: 'text',
          content: grant,
          terms: ['kind'],
          ts: NaN,
          createdAt: 'x',
        },
        {
          id: 'n',
          chatId: 'c',
          type: 'text',
          content: 'hi',
          ts: 9,
          clockOffset: 2,
          status: 'pending',
        },
      ],
      rawEvents: [{ id: 'm', chatId: 'c', wallClockTime: day, materialized: true, timestamp: 5 }],
      chats: [{ id: 'c', lastMessagePreview: grant }],
    },
    {
      messagesView: [
        {
          id: 'm',
          chatId: 'c',
          type: 'buddy_grant',
          content: grant,
          terms: [],
          ts: NaN,
          createdAt: 'x',
          pos: micros,
        },
        {
          id: 'n',
          chatId: 'c',
          type: 'text',
          content: 'hi',
          ts: 9,
          clockOffset: 2,
          status: 'pending',
          pos: 7,
          sending: 1,
        },
      ],
      chats: [{ id: 'c', lastMessagePreview: 'Access given to the keeper' }],
    },
  ],
  [
    57,
    { chats: [{ id: 'c', keyRotationDebt: { reason: 'исключение участника did:kiv:b', at: 1 } }] },
    { chats: [{ id: 'c', keyRotationDebt: { code: 'removal', target: 'did:kiv:b', at: 1 } }] },
  ],
  [
    63,
    { messagesView: [{ id: 'm', chatId: 'c', pos: 7 }] },
    { messagesView: [{ id: 'm', chatId: 'c', pos: 7 }] },
  ],
  [
    65,
    {
      fileMetadata: [
        { id: 'f', chatId: 'c', chunks: ['1', '2'], downloadedChunks: 2 },
        { id: 'forwarded', chatId: 'd', chunks: ['1'], downloadedChunks: 1 },
        { id: 'never fetched', chatId: 'e', chunks: ['1'], downloadedChunks: 0 },
      ],
    },
    {
      chunkChats: [
        { hash: '1', chats: ['c', 'd'] },
        { hash: '2', chats: ['c'] },
      ],
    },
  ],
  [
    66,
    {
      fileMetadata: [
        { id: 'f', chatId: 'c', chunks: ['1'] },
        { id: 'unsent:g', chatId: '', chunks: ['2'], isDeleted: true },
      ],
    },
    {
      fileMetadata: [{ id: 'f', chatId: 'c', chunks: ['1'] }],
      looseChunks: [{ id: 'unsent:g', chunks: ['2'] }],
    },
  ],
]

// Only tables named in the expected rows are compared, so a case can store rows that it says
// nothing about later. A property expected to vanish may also remain as undefined, since toEqual
// treats the two alike.
test.for(LEFT)(
  'upgrades a database of version %i and migrates its rows',
  async ([version, left, now]) => {
    // In the chatKeys case, a key without a type and a key of type full both become a meta key
    // plus a content copy. The copy of c-key-1 finds c-content-1-dup taken and ends up as
    // c-content-1-dup-dup.
    await writeStore(version, left)
    await db.open()
    // toArray returns rows in the order of their primary key, so the expected rows must be listed
    // in that order too.
    for (const [table, rows] of Object.entries(now))
      expect(await db.table(table).toArray(), table).toEqual(rows)

    const upgraded = layoutOf(db)
    // The same instance can be opened again after a deletion. It finds no database then and
    // creates the current schema without running through old data.
    await db.delete()
    await db.open()
    expect(layoutOf(db)).toEqual(upgraded)
    // The comparison above would not notice a store that both layouts lack. Adding or dropping a
    // store means changing this number.
    expect(Object.keys(upgraded)).toHaveLength(50)
    expect(await db.chatFolders.count()).toBe(0)
  },
)

test('rolls back a failed upgrade and rejects pending calls with its error', async () => {
  // At version 49 a chat still has leftAt, so finding participation at the end proves that the
  // upgrade ran in full.
  await writeStore(49, { chats: [{ id: 'c', leftAt: day }] })
  const failing = vi.spyOn(UPGRADE_STEPS, 'get').mockImplementation((version) => {
    if (version !== 57) return STEPS.get(version)
    return () => Promise.reject(new Error('no room left'))
  })
  // The read is requested while opening is still under way, so it has to wait for the upgrade. It
  // must then fail with the cause of the failure instead of hanging or naming a closed database.
  const asked = [db.open(), db.chats.get('c')]
  for (const each of asked) await expect(each).rejects.toThrow('no room left')

  // Opened without a declared version, Dexie takes the database as it finds it, so verno shows
  // what is really stored. The failed step aborts the whole upgrade transaction, which brings back
  // both the number and the rows.
  const old = await new Dexie(name).open()
  expect([old.verno, await old.table('chats').toArray()]).toEqual([49, [{ id: 'c', leftAt: day }]])
  old.close()

  failing.mockRestore()
  // The instance whose opening failed is used again, so a failed upgrade must not spoil it for a
  // second attempt.
  await db.open()
  expect(await db.chats.get('c')).toMatchObject({ participation: { state: 'departed' } })
})
