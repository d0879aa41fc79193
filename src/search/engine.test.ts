/*
 * Runs the search engine against a real `ChatDatabase` filled with small sets of messages. `fill`
 * stores the messages and then indexes them, and `found` reduces a search to the ids of its hits
 * in order, so an expectation such as 'd c b a' checks both matching and sorting. Rows that a test
 * needs besides messages, such as file metadata or the local user, are written before `fill`.
 */
import { beforeEach, expect, test } from 'vitest'
import { fileRow } from '@test/support/files/file-row'
import type { MessageView } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import type { FileMetadataRow } from '@/storage/schema'
import { createDefaultLocalUser } from '@/storage/user/local-user'
import { MessageSearchEngine, type SearchOptions } from './engine'
import { MessageSearchIndex } from './message-index'

const TEA = 'dev:tea:1'
const WORK = 'dev:work:1'
let db: ChatDatabase
let engine: MessageSearchEngine

beforeEach(() => {
  // A random name gives each test its own database, so messages from one test cannot turn up in
  // another.
  db = new ChatDatabase(`search-engine-${Math.random()}`)
  engine = new MessageSearchEngine(db)
})

/** Stores and indexes the given messages, one second apart. */
async function fill(texts: Record<string, string | Partial<MessageView>>): Promise<void> {
  // The position in the object sets the time: the first message gets second 0, the next second 1.
  // A partial message is spread last, so it can override any default, including `ts`.
  await db.messagesView.bulkPut(
    Object.entries(texts).map(([id, text], second) => ({
      id,
      chatId: TEA,
      senderAvatarId: 'anna',
      type: 'text',
      content: '',
      createdAt: new Date(second * 1000),
      ts: second * 1_000_000,
      status: 'sent' as const,
      ...(typeof text === 'string' ? { content: text } : text),
    })),
  )
  await new MessageSearchIndex(db).sweepAll()
}

async function found(query: string, options?: SearchOptions): Promise<string> {
  const { hits } = await engine.search(query, options)
  return hits.map(({ messageId }) => messageId).join(' ')
}

// Results come newest first, so `d` leads. The expected ids also show that words match whole
// unless marked as a prefix, that a query with only exclusions finds nothing, and that an empty
// `chatIds` does not restrict the search.
test.each<[query: string, found: string, options?: SearchOptions]>([
  ['tea', 'd c b a'],
  ['tea five', 'c a'],
  ['"tea at five"', 'a'],
  ['te*', 'd c b a'],
  ['te', ''],
  ['te', 'd c b a', { prefixLast: true }],
  ['tea -five', 'd b'],
  ['tea -fi*', 'd b'],
  ['tea -"at five"', 'd c b'],
  ['tea zebra', ''],
  ['-tea', ''],
  [' !', ''],
  ['tea', 'd b', { chatId: WORK }],
  ['tea', 'c a', { chatIds: [TEA, 'dev:other:1'] }],
  ['tea', 'd c b a', { chatIds: [] }],
])('the query %s finds the messages "%s"', async (query, ids, options) => {
  // `e` and `f` contain the word but must stay out of every result, one because it is deleted and
  // the other because of its type.
  await fill({
    a: 'Tea at five',
    b: { content: 'No tea', chatId: WORK },
    c: 'Five at tea?',
    d: { content: 'TEA!', chatId: WORK },
    e: { content: 'Tea, deleted', isDeleted: true },
    f: { content: 'Tea joined', type: 'join' },
  })
  expect(await found(query, options)).toBe(ids)
})

test("finds nothing in the account's storage chat, which cannot be opened", async () => {
  const user = await createDefaultLocalUser(db)
  await db.localUsers.update(user.id, { syncChatId: '__v1:sync:1' })
  await fill({ a: 'vault', b: { content: 'vault', chatId: '__v1:sync:1' } })
  expect(await found('vault')).toBe('a')
})

test('returns one page of hits along with the total count', async () => {
  // `c` is given the same `ts` as `b`, so the order is `d`, `b`, `c`, `a`, with the tie resolved
  // by id. Skipping one hit and taking two leaves `b` and `c`, while `total` and `perChat` still
  // count all four.
  await fill({ a: 'one', b: 'one', c: { content: 'one', ts: 1_000_000 }, d: 'one' })
  const { hits, total, perChat, truncated } = await engine.search('one', { limit: 2, offset: 1 })
  expect(hits.map(({ messageId }) => messageId)).toEqual(['b', 'c'])
  expect({ total, truncated, perChat }).toEqual({
    total: 4,
    truncated: false,
    perChat: new Map([[TEA, 4]]),
  })
  // With a cap below the number of matches, `total` counts only the candidates kept, and
  // `truncated` tells the caller so.
  expect(await engine.search('one', { candidateCap: 3 })).toMatchObject({
    total: 3,
    truncated: true,
  })
})

test('weights a phrase three times as much as a word when sorting by relevance', async () => {
  await fill({
    phrases: 'green tea, green tea, cup',
    words: 'green tea cup cup cup',
    newest: 'green tea cup cup cup',
  })
  expect(await found('"green tea" cup', { sort: 'relevance' })).toBe('phrases newest words')
  const { hits } = await engine.search('"green tea" cup', { sort: 'relevance' })
  // `phrases` scores 2 × 3 for the phrase plus 1 for 'cup', which is 7. The other two score 3 + 3
  // = 6, and the newer one comes first.
  expect(hits.map(({ score }) => score)).toEqual([7, 6, 6])
})

test('finds a message by the names and tags of its attached files', async () => {
  const song: FileMetadataRow = fileRow({
    id: 'song',
    chatId: TEA,
    createdAt: new Date(0),
    name: 'track01.mp3',
    info: [{ t: 'id3', v: { TIT2: 'Evening Bells' } }],
  })
  // Stored before `fill`, because the index is built there and has to find the file's name and
  // tags.
  await db.fileMetadata.put(song)
  // A text of 600 different words checks that the file's tags are still found behind long content.
  const words = Array.from({ length: 600 }, (_, at) => `w${at}`).join(' ')
  await fill({
    a: { type: 'file', content: 'Listen', fileRefs: ['song'] },
    b: { type: 'file', content: words, fileRefs: ['song', 'unknown'] },
    c: 'Bells',
    d: { type: 'file', content: '', fileRefs: ['song'], senderAvatarId: 'did:key:stranger' },
  })
  // `d` refers to the same file under another sender id and is not found.
  expect(await found('bells')).toBe('c b a')
  // One query can be met partly by the message text and partly by the file's tags.
  expect(await found('listen "evening bells"')).toBe('a')
  expect(await found('bells -track01')).toBe('c')
  const { hits } = await engine.search('listen bells')
  expect(hits[0]).toMatchObject({ messageId: 'a', senderAvatarId: 'anna', type: 'file' })
  expect(hits[0]?.snippet.text).toContain('Evening Bells')
})

test('finds a rare word combined with a word that exceeds the posting cap', async () => {
  // 'the' occurs in four messages, above the cap of 2, and 'rare' in only two. The result is
  // marked as truncated even though the one match is found.
  await fill({ a: 'the', b: 'the', c: 'the', d: 'the rare', e: 'rare' })
  expect(await engine.search('the rare', { postingCap: 2 })).toMatchObject({
    hits: [{ messageId: 'd' }],
    total: 1,
    truncated: true,
  })
})

test('sorts thousands of hits by time regardless of their id order', async () => {
  // 7919 and 2500 share no factor, so the ids are all different but scattered: 0000, 0419, 0838
  // and so on. Sorting by id would therefore not give the order in time.
  const ids = Array.from({ length: 2500 }, (_, at) => `${(at * 7919) % 2500}`.padStart(4, '0'))
  // The prefix `m` keeps the keys in insertion order. JavaScript lists integer-like keys such as
  // '1000' first, which would change the times that `fill` assigns.
  await fill(Object.fromEntries(ids.map((id) => [`m${id}`, 'common'])))
  const { hits, total } = await engine.search('common', { limit: 3000, candidateCap: 3000 })
  expect(total).toBe(2500)
  expect(hits.map(({ messageId }) => messageId)).toEqual(ids.map((id) => `m${id}`).reverse())
  // Without options, the default cap keeps 2000 of the 2500 matches.
  expect(await engine.search('common')).toMatchObject({ total: 2000, truncated: true })
})
