/*
 * Checks chat erasure by filling two chats with the same kinds of rows, erasing one of them and
 * comparing the primary keys that remain. Each test starts from a fresh database, in which
 * `fillChat` writes both chats and the `erased` mock replaces the chunk store's `delete`. `left`
 * then reads the database back, so the expectations cover tables as well as single rows. The
 * second chat is the control: its rows must survive whatever happens to the first, and it shares
 * one file chunk with it. The later tests cover loading history chunks, reviving a chat and the
 * retention rules.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { measureClock } from '@test/support/measure-clock'
import { fileRow } from '@test/support/files/file-row'
import { computeChunkId } from '@/protocol/time'
import type { MessageView, StreamType } from '@/protocol/types'
import {
  getChunk,
  getChunksForChat,
  getLatestChunk,
  saveChunk,
  saveChunkConfirmation,
} from '../log/chunks'
import { clearChatData, eraseChatBefore, retireChatData, reviveChat } from './erasure'
import { saveRawEvent } from '../log/events'
import { fillDatabasePorts } from '../ports'
import { onChatsNeedRecount } from '../messages/read-cursors'
import { applyChatRetention, retentionCutoff, runRetentionErase } from './retention'
import { newChatRow } from '../new-chat-row'
import type { ChatRow, ChunkRow, TableName } from '../schema'
import { ChatTables } from '../db/tables'
import { persistMessages } from '../messages/timeline'

/**
 * Neither chat id may be a prefix of the other, because `left` assigns rows to a chat by the start
 * of their key.
 */
const CHAT = 'dev:tea:1'
const OTHER = 'dev:tea:2'
const DAY = 86_400_000
/**
 * Months count from zero, so this is noon UTC on 1 May 2026 and `day(2)` is 3 May. The expected
 * chunk ids spell out these dates.
 */
const START = Date.UTC(2026, 4, 1, 12)
const day = (number: number) => new Date(START + number * DAY)

let db: ChatTables
/**
 * Records which hashes would be deleted from the chunk store. It is shared by the tests, so its
 * calls are cleared before each one.
 */
const erased = vi.fn<(hashes: string[]) => Promise<void>>(async () => {})

beforeEach(async () => {
  erased.mockClear()
  db = new ChatTables(`erasure-${Math.random()}`)
  fillDatabasePorts(db, { fileChunks: (store) => Object.assign(store, { delete: erased }) })
  for (const chatId of [CHAT, OTHER]) await fillChat(chatId)
})
afterEach(async () => {
  vi.restoreAllMocks()
  await db.delete()
})

/**
 * Starts archived and with unread messages, so that the `reviveChat` test can see both fields
 * change.
 */
const chat = (id: string): ChatRow =>
  newChatRow(id, { createdAt: day(0), unreadCount: 3, isArchived: true })

const message = (chatId: string, number: number): MessageView => ({
  id: `${chatId}-${number}`,
  chatId,
  senderAvatarId: 'did:anna',
  type: 'text',
  content: `day ${number}`,
  createdAt: day(number),
  ts: day(number).getTime() * 1000,
  status: 'sent',
})

const chunk = (chatId: string, streamType: StreamType, number: number): ChunkRow => ({
  id: computeChunkId(chatId, streamType, day(number)),
  chatId,
  streamType,
  date: day(number).toISOString().slice(0, 10),
  seq: 0,
  eventIds: [],
  eventsCount: 0,
  merkleRoot: '',
  hash: `hash-${number}`,
  startTime: 0,
  endTime: 0,
  createdAt: day(number),
  status: 'sealed',
})

/** Fills every per-chat table with rows dated from day 0 to day 2. */
async function fillChat(chatId: string): Promise<void> {
  await db.chats.put(chat(chatId))
  const days = [0, 1, 2]
  // The envelope makes each message leave a raw event under the same id, which is why the erasure
  // counts below include events as well as messages.
  await persistMessages(
    db,
    days.map((number) => ({ message: message(chatId, number), envelope: '{}' })),
  )
  for (const number of days)
    await saveRawEvent(db, {
      id: `${chatId}-join-${number}`,
      chatId,
      streamType: 'membership',
      envelopeType: 'J',
      timestamp: 0,
      wallClockTime: day(number),
      envelope: '{}',
      chunkId: computeChunkId(chatId, 'membership', day(number)),
      materialized: true,
    })
  for (const streamType of ['messages', 'membership'] as const) {
    // Only day 0 gets a sealed chunk in each stream, whereas the raw events give `chunkCache` an
    // entry for every day.
    const each = chunk(chatId, streamType, 0)
    await saveChunk(db, each)
    const confirmation = { participantDid: 'did:anna', hash: 'h', signature: 's', timestamp: 1 }
    await saveChunkConfirmation(db, each.id, confirmation)
  }
  // Both chats list the chunk `shared`, so erasing one chat must not delete it. The second file
  // dates from day 2, and so outlives a cutoff on day 1.
  await db.fileMetadata.bulkPut([
    fileRow({
      id: `${chatId}-file`,
      chatId,
      createdAt: day(0),
      chunks: ['shared', `only-${chatId}`],
    }),
    fileRow({ id: `${chatId}-new`, chatId, createdAt: day(2), chunks: [`new-${chatId}`] }),
  ])

  const seen = { chatId, messageId: `${chatId}-0`, senderDid: 'did:anna', senderName: 'Anna' }
  await db.reactionsView.put({ id: chatId, ...seen, emoji: '👍', createdAt: day(0) })
  await db.readReceiptsView.put({ id: chatId, ...seen, readAt: day(0) })
  const keys = { chatId, key: 'k', version: 1, validFrom: day(0), createdBy: '', createdAt: day(0) }
  // Retiring a chat deletes only its `content` key, so one key of each type is needed to tell the
  // two apart.
  await db.chatKeys.bulkPut([
    { ...keys, id: `${chatId}-meta`, keyType: 'meta' },
    { ...keys, id: `${chatId}-content`, keyType: 'content' },
  ])
  await db.vectorClocks.put({ id: chatId, clock: {}, updatedAt: day(0) })
  // One row shape serves all these tables. Since `id` and `linkId` are both the chat id, the
  // `folderSyncItems` row points at the `folderSyncLinks` row, the relation by which clearing
  // finds it.
  for (const table of PLAIN_TABLES)
    await db.table(table).put({ id: chatId, chatId, linkId: chatId })
}

/** What stays of a chat that the user has left. */
const KEPT_TABLES = [
  'chatIntroductions',
  'chatParticipants',
  'chatRoles',
  'collectionDeclarations',
  'folderSyncLinks',
  'folderSyncItems',
] as const
/**
 * Retiring a chat empties these tables too, so they must be absent from the result expected after
 * it.
 */
const CONTENT_TABLES = [
  'chatAvatarBindings',
  'suspiciousEvents',
  'collectionRecords',
  'collectionValues',
  'collectionPending',
] as const
const PLAIN_TABLES = [...KEPT_TABLES, ...CONTENT_TABLES]

/** Returns the ids of the chat's remaining rows by table, without the chat id prefix. */
async function left(chatId: string) {
  const found: Partial<Record<TableName, string[]>> = {}
  for (const table of db.tables) {
    const ids = (await table.toCollection().primaryKeys()).map(String)
    const here = ids.filter((id) => id.startsWith(chatId))
    // `dev:tea:1-join-0` becomes `-join-0`, and a row keyed by the chat id alone becomes an empty
    // string. Tables without rows are left out, so an empty object means that nothing with this
    // prefix remains.
    if (here.length) found[table.name as TableName] = here.map((id) => id.slice(chatId.length))
  }
  return found
}

test('retiring a chat keeps its membership, clearing keeps nothing, and other chats are untouched', async () => {
  const before = await left(OTHER)
  const heard = vi.fn()
  const stop = onChatsNeedRecount(heard)
  await retireChatData(db, CHAT)
  // The comparison is exact, so a leftover row in any table that is not listed here fails the
  // test.
  expect(await left(CHAT)).toEqual({
    chats: [''],
    ...Object.fromEntries(KEPT_TABLES.map((table) => [table, ['']])),
    chatKeys: ['-meta'],
    rawEvents: ['-join-0', '-join-1', '-join-2'],
    chunks: [':membership:2026-05-01:0'],
    chunkConfirmations: [':membership:2026-05-01:0:did:anna'],
    chunkCache: [1, 2, 3].map((date) => `:membership:2026-05-0${date}:0`),
  })
  expect((await db.chats.get(CHAT))?.lastMessage).toBeUndefined()
  expect(heard).toHaveBeenCalledWith([CHAT])
  // The "shared" chunk survives because a file in the other chat uses it.
  expect(erased.mock.calls).toEqual([[[`only-${CHAT}`, `new-${CHAT}`]]])

  // Without this mark, `clearChatData` leaves its main transaction early and the chat's row and
  // keys stay.
  await db.chats.update(CHAT, { isPurged: true })
  await clearChatData(db, CHAT, { keepMembership: false, keepChatRecord: false })
  expect(await left(CHAT)).toEqual({})
  expect(await left(OTHER)).toEqual(before)
  stop()
})

test('clearing keeps the keys and members of a chat that the user has joined again in another tab', async () => {
  // The chat is not marked with `isPurged` here. Messages and raw events are deleted before that
  // check, so only the chat's row and its keys are expected to remain.
  await clearChatData(db, CHAT, { keepMembership: false, keepChatRecord: false })
  expect(Object.keys(await left(CHAT))).toEqual(expect.arrayContaining(['chats', 'chatKeys']))
})

test('eraseChatBefore deletes content older than the cutoff and keeps the membership', async () => {
  const before = await left(OTHER)
  const heard = vi.fn()
  const stop = onChatsNeedRecount(heard)
  // The upper bound is exclusive, so the extra millisecond takes in the message of day 1. Days 0
  // and 1 give two messages and two events, but only day 0 has a chunk and an old file.
  const counts = await eraseChatBefore(db, CHAT, day(1).getTime() + 1)
  expect(counts).toEqual({ messages: 2, events: 2, chunks: 1, files: 1, blobs: 1 })
  expect(erased.mock.calls).toEqual([[[`only-${CHAT}`]]])
  // Day-based tables lose only the days before the cutoff's own day. The cutoff falls on 2 May, so
  // the `messages` entry of 1 May goes and that of 2 May stays.
  expect(await left(CHAT)).toMatchObject({
    messagesView: ['-2'],
    rawEvents: ['-2', '-join-0', '-join-1', '-join-2'],
    fileMetadata: ['-new'],
    chunkConfirmations: [':membership:2026-05-01:0:did:anna'],
    chunks: [':membership:2026-05-01:0'],
    chunkCache: [
      ...[1, 2, 3].map((date) => `:membership:2026-05-0${date}:0`),
      ':messages:2026-05-02:0',
      ':messages:2026-05-03:0',
    ],
  })
  expect(heard).toHaveBeenCalledWith([CHAT])
  expect((await db.chats.get(CHAT))?.lastMessage?.text).toBe('day 2')

  await eraseChatBefore(db, CHAT, day(3).getTime())
  expect((await db.chats.get(CHAT))?.lastMessage).toBeUndefined()
  expect(await left(OTHER)).toEqual(before)
  // Such cutoffs must be turned away before any date is built from them, since `toISOString`
  // throws for `NaN` and `Infinity`.
  for (const cutoff of [0, -1, Number.NaN, Infinity])
    expect((await eraseChatBefore(db, OTHER, cutoff)).messages).toBe(0)
  stop()
})

test("eraseChatBefore keeps the members' pictures", async () => {
  const [picture] = await db.fileMetadata.where({ chatId: CHAT }).toArray()
  // A copy of an ordinary file that differs in its id and role, so only the role can explain why
  // it survives a cutoff later than every row.
  await db.fileMetadata.put({ ...picture!, id: `${CHAT}-picture`, role: 'avatar' })
  await eraseChatBefore(db, CHAT, day(9).getTime())
  expect((await left(CHAT)).fileMetadata).toEqual(['-picture'])
})

test('clearing a large chat does not block writes to other chats', async () => {
  // With the three messages from `fillChat` this makes 903, which take five batches of at most
  // 200. Their ids lack the chat's prefix, so the last check counts by `chatId` instead of using
  // `left`.
  const many = Array.from({ length: 900 }, (_, at) => ({
    message: { ...message(CHAT, 0), id: `many-${at}` },
  }))
  await persistMessages(db, many)
  const clearing = retireChatData(db, CHAT)
  // Both operations start before either is awaited. Write transactions on the same table take
  // turns, so this one can finish first only if clearing releases the table between batches.
  const writing = persistMessages(db, [{ message: message(OTHER, 5) }])
  const first = await Promise.race([clearing.then(() => 'cleared'), writing.then(() => 'written')])
  expect(first).toBe('written')
  await clearing
  expect(await db.messagesView.where({ chatId: CHAT }).count()).toBe(0)
})

test('loads history chunks together with their confirmations', async () => {
  // The unknown field checks that loading returns only a chunk's own fields. This chunk has no
  // confirmation, unlike the two of day 0.
  await saveChunk(db, { ...chunk(CHAT, 'messages', 3), extra: 'x' } as ChunkRow)
  const chunks = await getChunksForChat(db, CHAT)
  expect(chunks.map(({ date, confirmations }) => `${date} ${confirmations.length}`)).toEqual([
    '2026-05-01 1',
    '2026-05-01 1',
    '2026-05-04 0',
  ])
  expect(chunks[2]).not.toHaveProperty('extra')
  expect((await getLatestChunk(db, CHAT))?.id).toBe(`${CHAT}:messages:2026-05-04:0`)
  expect((await getChunk(db, chunks[0]!.id))?.confirmations[0]).toEqual({
    participantDid: 'did:anna',
    hash: 'h',
    signature: 's',
    timestamp: 1,
  })
  expect([await getChunk(db, 'none'), await getLatestChunk(db, 'none')]).toEqual([null, null])
})

test('reviveChat unarchives a left chat and removes it from the trash folder', async () => {
  // The other chat is in the trash folder as well, to show that only the revived one is taken out.
  const includedChatIds = [OTHER, CHAT]
  const trash = { id: 'system-trash', name: 'Trash', order: 1, isSystem: true, includedChatIds }
  await db.chatFolders.put(trash)
  await reviveChat(db, CHAT, { participantAvatarId: 'me' })
  const revived = { participantAvatarId: 'me', isArchived: false, unreadCount: 0 }
  expect(await db.chats.get(CHAT)).toMatchObject(revived)
  expect((await db.chatFolders.get('system-trash'))?.includedChatIds).toEqual([OTHER])
})

test('retention erases history past the horizon and records the cutoff', async () => {
  const someDay = 1000 * DAY
  // A cutoff of 0 means that nothing is erased, as with `days` alone, `forever` or no rule. With
  // both numbers given, the 365 days count here: 1000 - 365 = 635.
  expect(retentionCutoff({ days: 30 }, someDay)).toBe(0)
  expect(retentionCutoff({ horizonDays: 30, days: 365 }, someDay)).toBe(635 * DAY)
  expect(retentionCutoff({ forever: true, horizonDays: 30 }, someDay)).toBe(0)
  expect(retentionCutoff(null, someDay)).toBe(0)

  const run = { db, ruleOf: () => ({ horizonDays: 1 }) }
  const mark = async () => (await db.chats.get(CHAT))?.retentionErasedUntilMs
  // A horizon of one day puts this cutoff a day before the oldest row, so no mark is recorded.
  // From day 3 the cutoff is day 2, whose own message stays because the bound is exclusive.
  await runRetentionErase({ ...run, nowMs: day(0).getTime() }, CHAT)
  expect(await mark()).toBeUndefined()
  await runRetentionErase({ ...run, nowMs: day(3).getTime() }, CHAT)
  expect(await mark()).toBe(day(2).getTime())

  // This device's own date may be wrong.
  expect((await runRetentionErase(run, CHAT)).messages).toBe(0)
  // Without `nowMs`, the run erases nothing until the clock has been measured. After that, the one
  // message left from day 2 goes.
  measureClock(0)
  expect((await runRetentionErase(run, CHAT)).messages).toBe(1)

  // `applyChatRetention` is not awaited, so the warning itself signals that the run has failed.
  // The spy must be in place before the call.
  const warned = new Promise((resolve) => {
    vi.spyOn(console, 'warn').mockImplementation((...line) => resolve(line))
  })
  // Chunks are deleted after the database transaction, so this failure comes when the chat's old
  // rows are already gone.
  erased.mockRejectedValueOnce(new Error('disk'))
  applyChatRetention(db, OTHER, { horizonDays: 1 })
  expect(await warned).toEqual([`[Срок хранения] чат ${OTHER} не убран:`, new Error('disk')])
})
