/*
 * Runs the chunk store that `chooseChunkStore` picks against a plain browser and against
 * development versions of the desktop and phone shells. Each test opens its own randomly named
 * database, so no rows carry over. Shells must be entered before the store is chosen, because the
 * choice depends on which bridge or plugin is present at that moment.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { startDesktopShell } from '@dev/shell/desktop'
import { startPhoneShell } from '@dev/shell/phone'
import type { Shell } from '@dev/shell/types'
import { ChatDatabase } from '@/storage/database'
import { DatabaseChunkStore } from '@/storage/file-chunks'
import { enterShell } from '@test/support/files/shells'
import { chooseChunkStore } from './choose-chunk-store'

const SHELLS: [string, () => Promise<Shell>][] = [
  ['desktop', startDesktopShell],
  ['phone', startPhoneShell],
]

const openDatabase = () =>
  new ChatDatabase(`chunks-${Math.random()}`, { fileChunks: chooseChunkStore })
const bytes = (...values: number[]) => new Uint8Array(values)
/**
 * Turns a chunk into a plain array for comparison by value, and lets undefined through for a chunk
 * that is not held.
 */
const listed = (chunk: Uint8Array | undefined) => chunk && [...chunk]

afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

it.each([['browser', undefined] as const, ...SHELLS])(
  'stores, replaces, lists and deletes chunks in the %s',
  async (_, start) => {
    const shell = start && (await enterShell(start))
    const db = openDatabase()
    const store = db.fileChunks
    await store.put('b', bytes(9))
    await store.put('b', bytes(1, 2))
    await store.put('a', bytes(3), 'tea')

    expect([await store.has('a'), await store.has('x')]).toEqual([true, false])
    expect(await store.filterAvailable(['b', 'x', 'a'])).toEqual(['b', 'a'])
    expect(await store.filterAvailable([])).toEqual([])
    expect((await store.getMany(['b', 'x'])).map(listed)).toEqual([[1, 2], undefined])
    // The second put of "b" replaced the first: 2 bytes for "b" and 1 for "a" make 3. Had it been
    // added instead, this would be 6 or so many bytes as both rows hold.
    expect(await store.usage()).toEqual({ bytes: 3, count: 2 })
    await store.delete(['b', 'x'])
    expect(await store.hashes()).toEqual(['a'])
    // In a shell the database must stay untouched; in the browser the row of "a" is what remains.
    expect(await db.fileBlobs.count()).toBe(shell ? 0 : 1)
    expect(db.fileChunks).toBe(store)
  },
)

it('does not take an element with the id "chunks" for the desktop shell', () => {
  // Browsers expose an element with an id as a global of that name, so a global called `chunks`
  // does not prove that there is a shell.
  vi.stubGlobal('chunks', { tagName: 'DIV' })
  expect(openDatabase().fileChunks).toBeInstanceOf(DatabaseChunkStore)
})

it('reads older rows, and marks a chunk as used at most once an hour', async () => {
  const db = openDatabase()
  // One minute ago is within the hour, so reading "view" must leave its time alone. "buffer" has
  // no `usedAt`, and its creation time, 5, is reported instead.
  const recently = new Date(Date.now() - 60_000)
  await db.fileBlobs.bulkPut([
    { hash: 'buffer', data: bytes(1).buffer, size: 1, createdAt: new Date(5) },
    { hash: 'view', data: bytes(2), size: 1, createdAt: new Date(5), usedAt: recently },
  ])
  const usedTimes = async () => (await db.fileChunks.facts!()).map(({ usedAt }) => usedAt)
  expect(await usedTimes()).toEqual([5, +recently])

  expect(listed(await db.fileChunks.get('view'))).toEqual([2])
  expect(listed(await db.fileChunks.get('buffer'))).toEqual([1])
  // The mark may be written after `get` has resolved, hence the polling. "view" was read first, so
  // a mark on it would probably have shown by now too.
  await expect.poll(async () => (await usedTimes())[0]).toBeGreaterThan(+recently)
  expect((await usedTimes())[1]).toBe(+recently)
})

describe.each(SHELLS)('in the %s shell', (_, start) => {
  it('moves a chunk from the database to the disk when it is read', async () => {
    const { disk } = await enterShell(start)
    const db = openDatabase()
    // Writes past the chosen store, straight into the database, to imitate a chunk that has not
    // moved to the disk yet.
    await new DatabaseChunkStore(db).put('old', bytes(7))
    await db.fileChunks.put('new', bytes(8))
    expect(await db.fileChunks.filterAvailable(['old', 'new'])).toEqual(['old', 'new'])

    expect(listed(await db.fileChunks.get('old'))).toEqual([7])
    // Only the read moved "old"; the availability check before it left the chunk in the database.
    expect([await disk.list('chunks'), await db.fileBlobs.count()]).toEqual([['new', 'old'], 0])
    expect(await db.fileChunks.usage()).toEqual({ bytes: 2, count: 2 })
  })

  it('reports a full disk, and keeps serving the chunks that cannot move', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    const { disk } = await enterShell(start)
    const db = openDatabase()
    await new DatabaseChunkStore(db).put('old', bytes(7))
    disk.isFull = true

    await expect(db.fileChunks.put('new', bytes(8))).rejects.toMatchObject({
      name: 'DiskFullError',
      message: 'Места на диске нет: кусок new не записан',
    })
    // The move fails on the full disk, but the read still succeeds, and the row stays because it
    // is deleted only after a successful disk write.
    expect(listed(await db.fileChunks.get('old'))).toEqual([7])
    expect(await db.fileBlobs.count()).toBe(1)
  })
})
