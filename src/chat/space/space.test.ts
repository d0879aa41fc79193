/*
 * Tests how stored chunks are ranked for eviction, and how `ChatSpace` counts, frees and makes
 * room for them. The ranking is checked on a fixed table of chunks. Most other tests build a space
 * with `spaceOf`, change file or chat rows in its database, and compare what the space reports
 * with what it then frees. Callbacks passed as options play the other members, the pins, and the
 * chats that are deserted or closed to the user.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { chatRow } from '@test/support/files/chat-row'
import { fileRow, heldElsewhere } from '@test/support/files/file-row'
import { ChatDatabase } from '@/storage/database'
import type { AvatarRow } from '@/storage/schema'
import type { ChunkFact, ChunkStore } from '@/storage/chunk-store'
import {
  CHAT_CLASS_DIRECT,
  CHAT_CLASS_GROUP,
  CHAT_CLASS_UNKNOWN,
  type ChatClass,
  type ChatPolicy,
  classOfMembership,
  pickEvictionCandidates,
  reportChatClass,
  reportChatRetention,
} from '@/files/space/eviction'
import { ChatSpace, type ChatSpaceDeps } from './space'

const DAY = 86_400_000
/**
 * A fixed present keeps the age of each chunk exact. Chunks with the default `storedAt` of 0 are
 * 100 days old, far beyond the week that one of the rules asks for.
 */
const NOW = 100 * DAY

afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const chunk = (hash: string, more: Partial<ChunkFact> = {}): ChunkFact => ({
  hash,
  size: 100,
  storedAt: 0,
  usedAt: 0,
  ...more,
})

const chats: Record<string, ChatPolicy> = {
  group: { class: CHAT_CLASS_GROUP },
  direct: { class: CHAT_CLASS_DIRECT },
  forever: { class: CHAT_CLASS_GROUP, retention: { forever: true } },
  week: { class: CHAT_CLASS_GROUP, retention: { days: 7 } },
}
/**
 * Each row is 100 bytes, so `freed` tells how many were picked. A chunk used by several chats
 * takes the class of the one hardest to fetch from: `both` ranks as direct, and `unknown` goes
 * near the end although its `usedAt` of 0 is the lowest. `pinned`, `kept` and `3 days` appear in
 * no result, while `8 days` has outlived its week.
 */
const rows = [
  { ...chunk('direct', { usedAt: 1 }), chats: ['direct'] },
  { ...chunk('both', { usedAt: 2 }), chats: ['group', 'direct'] },
  { ...chunk('unknown'), chats: ['nobody knows', 'group'] },
  { ...chunk('no chat', { usedAt: 3 }), chats: [] },
  { ...chunk('newer', { usedAt: 9 }), chats: ['group'] },
  { ...chunk('older', { usedAt: 8 }), chats: ['group'] },
  { ...chunk('pinned'), chats: ['group'] },
  { ...chunk('kept'), chats: ['group', 'forever'] },
  { ...chunk('3 days', { storedAt: NOW - 3 * DAY }), chats: ['week'] },
  { ...chunk('8 days', { storedAt: NOW - 8 * DAY, usedAt: 10 }), chats: ['week'] },
]

// Whole chunks are taken until the need is met: 150 takes two and frees 200, and 450 takes five
// and frees 500. At most seven of the ten rows can go, so a need of 1000 ends 300 short.
test.each<[string, number, ChatClass | undefined, string[], number, number]>([
  ['the least recently used group chunks first', 150, undefined, ['older', 'newer'], 200, 0],
  ['only group chunks by default', 1000, undefined, ['older', 'newer', '8 days'], 300, 700],
  [
    'direct chat chunks after group chunks',
    450,
    CHAT_CLASS_DIRECT,
    ['older', 'newer', '8 days', 'direct', 'both'],
    500,
    0,
  ],
  [
    'chunks of unknown chats last',
    1000,
    CHAT_CLASS_UNKNOWN,
    ['older', 'newer', '8 days', 'direct', 'both', 'unknown', 'no chat'],
    700,
    300,
  ],
  ['nothing when nothing is needed', 0, undefined, [], 0, 0],
])('eviction takes %s', (_, needBytes, upTo, hashes, freed, short) => {
  const pinned = (hash: string) => hash === 'pinned'
  const policy = (chat: string) => chats[chat]
  const eviction = pickEvictionCandidates({ needBytes, rows, policy, pinned, now: NOW, upTo })
  expect(eviction).toMatchObject({ freed, short })
  expect(eviction.picked.map(({ hash }) => hash)).toEqual(hashes)
})

/** Creates a `ChatSpace` over a fake chunk store that reports its usage. */
async function spaceOf(options: Partial<ChatSpaceDeps> & { free?: number; usage?: number } = {}) {
  const { free, usage = 0, ...deps } = options
  const facts = [
    chunk('a', { usedAt: 1 }),
    chunk('b', { size: 50, usedAt: 2 }),
    chunk('c', { size: 70 }),
    chunk('d', { size: 20 }),
  ]
  // These fakes are laid over the store of the database. `delete` only records its calls, so an
  // evicted chunk is still in `facts` for the next reclaim. `space` exists only if `free` is
  // given; without it, the limits come from the browser's estimate.
  const fileChunks = {
    delete: vi.fn<ChunkStore['delete']>(async () => {}),
    facts: vi.fn(async () => facts),
    usage: async () => ({ bytes: usage, count: facts.length }),
    ...(free !== undefined && { space: async () => ({ free }) }),
  }
  const db = new ChatDatabase(`space-${Math.random()}`, {
    fileChunks: (store) => Object.assign(store, fileChunks),
  })
  await db.chats.bulkAdd([chatRow('group'), chatRow('direct'), chatRow('album', { forever: true })])
  // `b` is also in the album, whose rule keeps it forever; `c` is one chunk behind two files; `d`
  // belongs to no file and so has an unknown class. Unless a test changes these rows, `a` is the
  // one chunk that a plain reclaim may take.
  await db.fileMetadata.bulkAdd([
    fileRow({ id: 'f1', chatId: 'group', chunks: ['a', 'b'] }),
    fileRow({ id: 'f2', chatId: 'album', chunks: ['b'] }),
    fileRow({ id: 'f3', chatId: 'direct', chunks: ['c'] }),
    fileRow({ id: 'f4', chatId: 'direct', chunks: ['c'] }),
  ])
  const members: Record<string, number> = { group: 9, direct: 2, album: 3 }
  const space = new ChatSpace({
    db,
    membersOf: (chat) => members[chat] ?? 0,
    heldElsewhere,
    ...deps,
  })
  return { space, fileChunks, db }
}

test('reports used space by class and by chat', async () => {
  // The 240 bytes used and 900 free would make 1140, but the budget lowers the quota to 1000. By
  // class, `d` is the 20 bytes, `a` and `b` are the 150, and `c` is the 70.
  const { space } = await spaceOf({ free: 900, usage: 240, budget: () => 1000 })
  expect(await space.report()).toEqual({
    chunks: { bytes: 240, count: 4 },
    byClass: {
      [CHAT_CLASS_UNKNOWN]: { bytes: 20, count: 1 },
      [CHAT_CLASS_GROUP]: { bytes: 150, count: 2 },
      [CHAT_CLASS_DIRECT]: { bytes: 70, count: 1 },
    },
    quota: { usage: 240, quota: 1000 },
    persistent: false,
    budget: 1000,
  })
  expect(await space.heldForever()).toEqual([{ chat: 'album', bytes: 50, count: 1 }])
  // The count is of files: `f3` and `f4` share `c`, whose 70 bytes are counted once.
  expect(await space.onlyHereByChat()).toEqual([{ chat: 'direct', bytes: 70, count: 2 }])
})

test("counts the user's own files in groups as only here, and evicts them only when allowed", async () => {
  const { space, fileChunks, db } = await spaceOf()
  await db.avatars.add({ id: 'me', did: 'did:me' } as AvatarRow) // nothing reads the other fields
  await db.fileMetadata.update('f1', { senderDid: 'did:me' })
  expect(await space.onlyHereByChat()).toContainEqual({ chat: 'group', bytes: 150, count: 1 })
  expect(await space.reclaim(100)).toMatchObject({ chunks: [], short: 100 })
  expect(fileChunks.delete).not.toHaveBeenCalled()
  await space.reclaim(500, { upTo: CHAT_CLASS_UNKNOWN })
  // `a` now ranks with the direct chunks and follows `c` because of its later use; `d`, which has
  // no chat, comes last. `b` stays even when every class may go, because of the album's rule.
  expect(fileChunks.delete.mock.calls).toEqual([[['c', 'a', 'd']]])
})

test('counts a file sent to a group again, or deleted elsewhere, like the copy that others have', async () => {
  const { space, db } = await spaceOf()
  await db.fileMetadata.bulkDelete(['f2', 'f3', 'f4'])
  await db.fileMetadata.update('f1', { senderDid: 'did:me', isHeldElsewhere: true })
  await db.fileMetadata.bulkAdd([
    fileRow({ id: 'again', chatId: 'group', chunks: ['a', 'b'], senderDid: 'did:me' }),
    // It may arrive while the others are asked what they hold.
    fileRow({
      id: 'gone',
      chatId: 'direct',
      chunks: ['a'],
      isDeleted: true,
      createdAt: new Date(Date.now() + 60_000),
    }),
  ])
  expect(await space.onlyHereByChat()).toEqual([])
  // Neither the second sending, which nobody has confirmed, nor the deleted row in the direct chat
  // holds the chunks back, since `f1` with the same chunks is known to be elsewhere.
  expect(await space.reclaim(150)).toMatchObject({ bytes: 150, short: 0 })
  // Another member had sent the same file before.
  const theirs = { senderDid: 'did:boris', eventId: 'e' }
  await db.fileMetadata.put(fileRow({ id: 'f1', chatId: 'group', chunks: ['a', 'b'], ...theirs }))
  expect(await space.onlyHereByChat()).toEqual([])
})

test('reports a file forwarded to a second group as held elsewhere, and keeps it for that group', async () => {
  const { space, db } = await spaceOf()
  await db.fileMetadata.bulkDelete(['f2', 'f3', 'f4'])
  await db.fileMetadata.update('f1', { senderDid: 'did:boris', eventId: 'e' })
  await db.fileMetadata.add(
    fileRow({ id: 'forward', chatId: 'album', chunks: ['a', 'b'], senderDid: 'did:me' }),
  )
  expect(await space.onlyHereByChat()).toEqual([])
  // The report counts by class alone, and so includes 150 bytes that the album's rule keeps from
  // the reclaim below.
  expect((await space.report()).byClass[CHAT_CLASS_GROUP].bytes).toBe(150)
  expect(await space.reclaim(150)).toMatchObject({ bytes: 0, short: 150 })
})

test('does not promise to free a file that was forwarded to a group without other members', async () => {
  const membersOf = (chat: string) => (chat === 'album' ? 1 : 9)
  const { space, db } = await spaceOf({ membersOf })
  await db.fileMetadata.bulkDelete(['f2', 'f3', 'f4'])
  await db.fileMetadata.update('f1', { senderDid: 'did:boris', eventId: 'e' })
  await db.fileMetadata.add(
    fileRow({ id: 'forward', chatId: 'album', chunks: ['a', 'b'], senderDid: 'did:me' }),
  )
  // The group's members could send the file again, but nobody could do so in the album, so the
  // album decides the class of both chunks.
  expect((await space.report()).byClass[CHAT_CLASS_GROUP].bytes).toBe(0)
  expect(await space.onlyHereByChat()).toMatchObject([{ chat: 'album', bytes: 150 }])
})

test('counts files as only here once everybody else has left their chat, whoever sent them', async () => {
  const deserted = new Set<string>()
  const { space, db } = await spaceOf({ isDeserted: (chat) => deserted.has(chat) })
  await db.fileMetadata.clear()
  await db.fileMetadata.bulkAdd([
    fileRow({ id: 'f1', chatId: 'direct', chunks: ['a'], senderDid: 'did:boris', eventId: 'e' }),
    fileRow({
      id: 'f2',
      chatId: 'direct',
      chunks: ['b'],
      senderDid: 'did:me',
      isHeldElsewhere: true,
    }),
    // Received there too, but nobody could send it to the deserted chat again.
    fileRow({ id: 'f3', chatId: 'group', chunks: ['a'], senderDid: 'did:boris', eventId: 'e' }),
  ])
  expect(await space.onlyHereByChat()).toEqual([])
  deserted.add('direct')
  // `a` is in the group as well, yet the deserted chat decides for it: both chunks, 100 and 50
  // bytes, are counted for the direct chat.
  expect((await space.report()).byClass[CHAT_CLASS_GROUP].bytes).toBe(0)
  expect(await space.onlyHereByChat()).toContainEqual({ chat: 'direct', bytes: 150, count: 2 })
})

test('neither promises to free what others have in a chat that the user has left, nor calls it only here', async () => {
  const { space, db } = await spaceOf()
  await db.fileMetadata.bulkDelete(['f2', 'f3', 'f4'])
  await db.fileMetadata.update('f1', { senderDid: 'did:boris', eventId: 'e' })
  await db.chats.update('group', { participation: { state: 'departed', since: 1 } })
  // The two results belong together: the others still have the file, so it is not only here, but
  // after leaving the group the user cannot count on getting it back.
  expect(await space.onlyHereByChat()).toEqual([])
  expect((await space.report()).byClass[CHAT_CLASS_GROUP].bytes).toBe(0)

  // The photo was also sent to a chat whose members can send it again.
  const inAlbum = { id: 'again', chatId: 'album', senderDid: 'did:boris', eventId: 'e' }
  await db.fileMetadata.add(fileRow({ ...inAlbum, chunks: ['a'] }))
  expect((await space.report()).byClass[CHAT_CLASS_GROUP].bytes).toBe(100)
  // The album's forever rule would keep `a`, whatever its class.
  await db.chats.update('album', { retention: undefined })
  expect(await space.freeUp(100)).toMatchObject({ chunks: ['a'], short: 0 })
})

test('counts the files of a chat whose members refuse the user as only here, whoever has them', async () => {
  const { space, db } = await spaceOf({ hasLostAccess: async ({ id }) => id === 'group' })
  await db.fileMetadata.bulkDelete(['f2', 'f3', 'f4'])
  await db.fileMetadata.update('f1', { senderDid: 'did:boris', eventId: 'e' })
  // The row says that the file was received from somebody else, but lost access outweighs that, so
  // its 150 bytes count as only here.
  expect(await space.onlyHereByChat()).toMatchObject([{ chat: 'group', bytes: 150 }])
  expect((await space.report()).byClass[CHAT_CLASS_GROUP].bytes).toBe(0)
  expect(await space.reclaim(100)).toMatchObject({ chunks: [], short: 100 })
})

test('keeps the files of a public channel that the user has left, since nobody is asked for them', async () => {
  const { space, db } = await spaceOf()
  await db.fileMetadata.clear()
  await db.fileMetadata.add(
    fileRow({ id: 'f1', chatId: 'group', chunks: ['a'], senderDid: 'did:boris', eventId: 'e' }),
  )
  const isPublic = { type: 'channel', encryptionMode: 'none' } as const
  await db.chats.update('group', { ...isPublic, participation: { state: 'leaving', since: 1 } })
  expect((await space.report()).byClass[CHAT_CLASS_GROUP].bytes).toBe(0)
  expect(await space.freeUp(100)).toMatchObject({ chunks: [], short: 100 })
})

test('counts a sent file as only here until another device says that it has it', async () => {
  const asked: string[][] = []
  const { space, db } = await spaceOf({
    async heldElsewhere(files) {
      asked.push([...files])
      return new Set(files.filter((id) => id === 'held'))
    },
  })
  await db.fileMetadata.clear()
  await db.fileMetadata.bulkAdd([
    fileRow({ id: 'held', chatId: 'direct', chunks: ['a'], senderDid: 'did:me' }),
    fileRow({ id: 'last', chatId: 'direct', chunks: ['c'], senderDid: 'did:me' }),
  ])
  const onFound = vi.fn()
  await space.findCopies(onFound)
  await space.findCopies(onFound)
  expect(onFound).toHaveBeenCalledOnce()
  // The second search leaves out `held`, because the answer of the first one is remembered, and so
  // it finds nothing new to tell `onFound`.
  expect(asked).toEqual([['held', 'last'], ['last']])
  expect(await space.onlyHereByChat()).toEqual([{ chat: 'direct', bytes: 70, count: 1 }])
})

test.each<[string, number, (space: ChatSpace) => Promise<unknown>]>([
  ['a direct chat', 2, async () => {}],
  ['a group, after looking for copies', 9, (space) => space.findCopies(() => {})],
  ['a group, after trying to free it', 9, (space) => space.freeUp(100)],
])(
  'does not promise to free a file that others have, but nobody in %s',
  async (_, members, ask) => {
    // Only `first` is confirmed to begin with. Both files consist of the chunk `a`, so it must
    // stay as long as `second`, the sending to the other chat, is unconfirmed.
    const holders = new Set(['first'])
    const { space, db } = await spaceOf({
      membersOf: (chat) => (chat === 'group' ? 9 : members),
      heldElsewhere: async (files) => new Set(files.filter((id) => holders.has(id))),
    })
    await db.fileMetadata.clear()
    const sent = { senderDid: 'did:me', chunks: ['a'] }
    await db.fileMetadata.bulkAdd([
      fileRow({ ...sent, id: 'first', chatId: 'group', isHeldElsewhere: true }),
      fileRow({ ...sent, id: 'second', chatId: 'direct' }),
    ])
    const promised = async () => (await space.report()).byClass[CHAT_CLASS_GROUP].bytes
    await ask(space)
    expect(await promised()).toBe(0)
    expect(await space.onlyHereByChat()).toMatchObject([{ chat: 'direct', isShared: true }])

    // Once `second` is confirmed as well, one search is enough for the 100 bytes to be both
    // promised and freed.
    holders.add('second')
    const onFound = vi.fn()
    await space.findCopies(onFound)
    expect(onFound).toHaveBeenCalledOnce()
    expect(await promised()).toBe(100)
    expect(await space.freeUp(100)).toMatchObject({ chunks: ['a'], short: 0 })
  },
)

test("frees a direct chat's file that another device has only when the user asks", async () => {
  const { space, db } = await spaceOf()
  await db.fileMetadata.bulkDelete(['f1', 'f2'])
  await db.fileMetadata.update('f3', { senderDid: 'did:boris', eventId: 'e' })
  expect(await space.onlyHereByChat()).toEqual([])
  // The 70 bytes of the direct chat show as recoverable, although a plain `reclaim` does not take
  // them; `freeUp` does.
  expect((await space.report()).byClass[CHAT_CLASS_GROUP].bytes).toBe(70)
  expect(await space.reclaim(70)).toMatchObject({ bytes: 0 })
  expect(await space.freeUp(70)).toMatchObject({ chunks: ['c'], short: 0 })
})

test("does not offer to free the account's snapshots, which the device that sent them may have deleted", async () => {
  const { space, db } = await spaceOf()
  const name = 'kiv-vault-v1.enc'
  await db.fileMetadata.bulkDelete(['f1', 'f2', 'f4'])
  const received = { name, senderDid: 'did:me', eventId: 'e' }
  await db.fileMetadata.update('f3', { ...received, announcedAtMs: 1 })
  const newer = { ...received, announcedAtMs: 2, id: 'newer', chatId: 'direct', chunks: [] }
  await db.fileMetadata.add(fileRow(newer))
  // `f3` is older than `newer`, and `newer` has no chunks here yet, so `c` is treated as the only
  // copy and not offered.
  expect((await space.report()).byClass[CHAT_CLASS_GROUP].bytes).toBe(0)
  expect(await space.onlyHereByChat()).toMatchObject([{ chat: 'direct', bytes: 70 }])

  // The device that has sent the latest one still has it, and the others keep what they received.
  await db.fileMetadata.update('newer', { chunks: ['a'] })
  const sent = { name, senderDid: 'did:me', isHeldElsewhere: true as const }
  await db.fileMetadata.add(fileRow({ ...sent, id: 'sent', chatId: 'direct', chunks: ['b'] }))
  // `a` of the latest received row and `b` of the sent one make 150, while `c` of the older row
  // stays only here.
  expect((await space.report()).byClass[CHAT_CLASS_GROUP].bytes).toBe(150)
  expect(await space.onlyHereByChat()).toMatchObject([{ chat: 'direct', bytes: 70 }])
})

test('tells which chats have nothing to remove, because other chats use their files too', async () => {
  const { space, db } = await spaceOf()
  await db.fileMetadata.add(fileRow({ id: 'forward', chatId: 'album', chunks: ['c'] }))
  // The bytes are listed in full, but the flag warns that dropping this chat's copies frees
  // nothing, since the album still uses `c`.
  expect(await space.onlyHereByChat()).toEqual([
    { chat: 'direct', bytes: 70, count: 2, isShared: true },
  ])
  expect(await space.dropOnlyHere('direct')).toBe(0)
})

test("counts a public channel's files as only here for its author, not for its readers", async () => {
  const { space, db } = await spaceOf()
  await db.chats.update('direct', { encryptionMode: 'none' })
  expect(await space.onlyHereByChat()).toEqual([])
  await db.fileMetadata.update('f3', { senderDid: 'did:me', isHeldElsewhere: true })
  expect(await space.onlyHereByChat()).toEqual([{ chat: 'direct', bytes: 70, count: 2 }])
})

test('reclaim deletes evictable chunks in one call and reports the shortfall', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const { space, fileChunks } = await spaceOf()
  // `a` is all that goes: the album's rule keeps `b`, and `c` and `d` are of classes that a plain
  // reclaim leaves alone. Of the 500 bytes, 400 stay short.
  expect(await space.reclaim(500)).toEqual({ bytes: 100, chunks: ['a'], short: 400 })
  expect(warn.mock.calls).toEqual([
    ['[ChatSpace] Не освободили 400 байт: остальное дороже, чем вытеснять молча'],
  ])
  await space.reclaim(500, { upTo: CHAT_CLASS_UNKNOWN })
  // `a` is in both lists because the fake store does not remove it. Each reclaim hands its chunks
  // to a single `delete`, in the order of their classes.
  expect(fileChunks.delete.mock.calls).toEqual([[['a']], [['a', 'c', 'd']]])
})

test('counts what no other device confirms to have now, though some had told of it before', async () => {
  const { space, db } = await spaceOf({ heldElsewhere: async () => new Set(['held']) })
  await db.fileMetadata.clear()
  const received = { chatId: 'group', senderDid: 'did:boris', eventId: 'e' }
  await db.fileMetadata.bulkAdd([
    fileRow({ ...received, id: 'held', chunks: ['a'] }),
    fileRow({ ...received, id: 'freed there', chunks: ['b'] }),
  ])
  expect(await space.onlyHereByChat()).toEqual([])
  const facts = (await space.facts()).rows
  const size = facts.find(({ hash }) => hash === 'b')!.size
  // Only `held` is confirmed now, so the 50 bytes of `b` are unconfirmed, although its row alone
  // does not make it count as only here.
  expect(await space.unconfirmedBytes('group')).toBe(size)
})

test('asks others about as many files as are needed, and about more if some are not held', async () => {
  const asked: string[][] = []
  const { space, db } = await spaceOf({
    async heldElsewhere(files) {
      asked.push([...files])
      return new Set(files.filter((id) => id !== 'a'))
    },
  })
  await db.fileMetadata.clear()
  const ids = ['a', 'b', 'c', 'd']
  await db.fileMetadata.bulkAdd(ids.map((id) => fileRow({ id, chatId: 'group', chunks: [id] })))
  // By last use the order is `c`, `d`, `a`, `b`, with 70, 20, 100 and 50 bytes. The first two give
  // 90, enough for 80, so nobody is asked about the rest.
  expect(await space.reclaim(80)).toEqual({ bytes: 90, chunks: ['c', 'd'], short: 0 })
  expect(asked.splice(0)).toEqual([['c', 'd']])
  // `c`, `d` and `a` would do for 100, but `a` is not held. The remaining 90 are too few, so `b`
  // is asked about in a second round, which makes 140.
  expect(await space.reclaim(100)).toEqual({ bytes: 140, chunks: ['c', 'd', 'b'], short: 0 })
  expect(asked).toEqual([['c', 'd', 'a'], ['b']])
})

test('keeps a file that is forwarded while the others are asked about it', async () => {
  const { space, db } = await spaceOf({
    async heldElsewhere(files) {
      await db.fileMetadata.add(fileRow({ id: 'new', chatId: 'direct', chunks: ['a'] }))
      return new Set(files)
    },
  })
  // The direct chat begins to use `a` only during the question, so file rows read before it are
  // not enough to decide.
  expect(await space.reclaim(100)).toMatchObject({ chunks: [], short: 100 })
})

test('keeps the chunks of a download that begins while the others are asked about them', async () => {
  const pins = new Set<string>()
  const { space } = await spaceOf({
    pinned: (hash) => pins.has(hash),
    async heldElsewhere(files) {
      pins.add('a')
      return new Set(files)
    },
  })
  // The pin is set only after `a` was chosen, so pins must be checked again once the answer is
  // there.
  expect(await space.reclaim(100)).toMatchObject({ chunks: [], short: 100 })
})

test.each([
  [850, 10, undefined],
  [895, 10, 185],
  [895, 300, 475],
])(
  'makeRoom reclaims only near the quota: %i of 1000 bytes used, %i more needed',
  async (usage, bytes, reclaimed) => {
    // Both reclaims aim at 720 bytes in use after the write: 895 + 10 - 720 = 185, and 895 + 300 -
    // 720 = 475. The first case comes to 860, which is above that aim but not yet near enough to
    // the quota to start.
    const { space, fileChunks } = await spaceOf({ usage, free: 1000 - usage })
    const reclaim = vi.spyOn(space, 'reclaim').mockResolvedValue({ bytes: 0, chunks: [], short: 0 })
    await space.makeRoom(bytes)
    expect(reclaim.mock.calls).toEqual(reclaimed === undefined ? [] : [[reclaimed]])
    // The chunks are listed only when space must be freed.
    expect(fileChunks.facts).not.toHaveBeenCalled()
  },
)

test("evicts once for one shortage, although the browser's estimate stays high", async () => {
  const db = new ChatDatabase(`space-${Math.random()}`)
  const hashes = 'abcdefgh'.split('')
  for (const hash of hashes) await db.fileChunks.put(hash, new Uint8Array(100))
  await db.chats.add(chatRow('group'))
  const file = fileRow({ id: 'f', chatId: 'group', chunks: hashes, downloadStatus: 'complete' })
  await db.fileMetadata.add(file)
  vi.stubGlobal('navigator', { storage: { estimate: async () => ({ usage: 895, quota: 1000 }) } })
  const space = new ChatSpace({ db, membersOf: () => 3, heldElsewhere })

  // With the estimate stuck at 895, each call alone would want 185 bytes, which is two chunks of
  // 100. What has been freed must be taken into account, or the three calls would take six chunks
  // instead of two.
  await Promise.all([space.makeRoom(10), space.makeRoom(10)])
  await space.makeRoom(10)
  expect(await db.fileMetadata.get('f')).toMatchObject({
    downloadStatus: 'none',
    downloadedChunks: 6,
  })

  // A need of 210 is a new shortage, and takes three more of the six chunks.
  await space.makeRoom(210)
  expect(await db.fileChunks.hashes()).toHaveLength(3)
})

test("falls back to the browser's storage estimate, and evicts nothing without one", async () => {
  const { space, fileChunks } = await spaceOf({ budget: () => 300 })
  vi.stubGlobal('navigator', { storage: { estimate: async () => ({ usage: 5, quota: 400 }) } })
  // The budget of 300 is smaller than the browser's quota of 400, and so becomes the limit.
  expect(await space.limits()).toEqual({ usage: 5, quota: 300 })
  expect(await space.askToPersist()).toBe(false)
  vi.stubGlobal('navigator', {})
  expect(await space.limits()).toBeUndefined()
  await space.makeRoom(1e9)
  expect(fileChunks.delete).not.toHaveBeenCalled()
})

test('reports chat classes and retention to the shell, and ignores its errors', async () => {
  // No bridge is stubbed yet, so this call must pass without an error.
  reportChatClass('tea', 3)
  const storage = {
    chatClass: vi.fn(() => {
      // This error comes from the call itself, while that of `retention` comes as a rejected
      // promise; neither may reach the caller.
      throw new Error('no such chat')
    }),
    retention: vi.fn(() => Promise.reject(new Error('no such chat'))),
  }
  vi.stubGlobal('storage', storage)
  for (const count of [0, 1, 2, 3]) reportChatClass('tea', count)
  // 0 members give the unknown class, 1 and 2 the direct one, and 3 the group one.
  expect(storage.chatClass.mock.calls).toEqual([0, 2, 2, 1].map((told) => ['tea', told]))
  expect(classOfMembership(-1)).toBe(CHAT_CLASS_UNKNOWN)
  for (const rule of [undefined, { forever: true }, { days: 7, horizonDays: 30 }])
    reportChatRetention('tea', rule)
  // A missing rule is told as an empty object, and `horizonDays` is left out.
  expect(storage.retention.mock.calls).toEqual([
    ['tea', {}],
    ['tea', { forever: true }],
    ['tea', { days: 7 }],
  ])
})
