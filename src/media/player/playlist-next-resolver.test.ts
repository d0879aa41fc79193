/*
 * Checks how the next sound file of a chat is chosen, first with the pure functions on a fixed
 * list, then with the resolver on a fake chat. `chatOf` returns its rows and the pending arrivals,
 * so a test can change a download's state or complete it between calls. The `ensured` list shows
 * which files were asked for, and how often.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { nextPlaylistItem, type PlaylistItem, prefetchAhead } from './next-playlist-item'
import { ARRIVAL_WAIT_MS, type PlaylistDeps, playlistNextResolver } from './playlist-next-resolver'

const items: PlaylistItem[] = [
  { id: 'a', state: 'here' },
  { id: 'b', state: 'coming' },
  { id: 'c', state: 'unreachable' },
  { id: 'd', state: 'here' },
  { id: 'e', state: 'coming' },
]

// Offline, a file still coming is no candidate, so "a" skips "b" and "c" and lands on "d". That
// also leaves shuffle a single choice, which makes its result predictable.
test.each([
  ['a', 'down', false, { id: 'b', wait: true }],
  ['a', 'down', true, { id: 'd', wait: false }],
  ['d', 'up', false, { id: 'b', wait: true }],
  ['a', 'up', false, undefined],
  ['a', 'one', true, { id: 'a', wait: false }],
  ['a', 'shuffle', true, { id: 'd', wait: false }],
  ['a', 'stop', false, undefined],
  ['deleted', 'down', false, undefined],
] as const)('after "%s" in mode "%s" (offline: %s) comes %o', (current, mode, isOffline, pick) => {
  expect(nextPlaylistItem(items, current, mode, isOffline)).toEqual(pick)
})

// Files already here don't count towards the two: from "a" downwards "c" is unreachable and "d" is
// present, so "b" and "e" are picked and "f" is one too many.
test('fetches the two files ahead that are missing, in the direction of the mode', () => {
  const more = [...items, { id: 'f', state: 'coming' } as const]
  expect(prefetchAhead(more, 'a', 'down')).toEqual(['b', 'e'])
  expect(prefetchAhead(more, 'e', 'up')).toEqual(['b'])
  expect(prefetchAhead(more, 'a', 'shuffle')).toEqual([])
})

type File = Awaited<ReturnType<PlaylistDeps['describe']>>[number]

/** Files are listed in the order in which they reached this device, and named by their message. */
function chatOf(...files: (Partial<File> & { id: string })[]) {
  const rows: File[] = files.map((file, index) => ({
    mime: 'audio/mpeg',
    name: `${file.id}.mp3`,
    createdAt: new Date(index),
    downloadStatus: 'complete',
    downloadedChunks: 0,
    isDeleted: false,
    ...file,
  }))
  const ensured: string[] = []
  const arrivals = new Map<string, () => void>()
  const next = playlistNextResolver({
    describe: async () => rows,
    ensure(fileId) {
      ensured.push(fileId)
      // Stays pending until the test calls the stored function, so a fetch can outlast the waiting
      // time.
      return new Promise<void>((resolve) => arrivals.set(fileId, resolve))
    },
    offline: () => false,
    acquire: async (fileId) => ({ url: `blob:${fileId}`, release: () => {} }),
  })
  return { rows, ensured, arrivals, next: (from: string) => next('chat', from, 'down') }
}

test('follows the order of the messages, not that of their arrival', async () => {
  const chat = chatOf(
    { id: 'third', announcedAtMs: 3 },
    { id: 'first', announcedAtMs: 1 },
    { id: 'photo', announcedAtMs: 2, mime: 'image/png' },
    { id: 'second', announcedAtMs: 2 },
  )
  const next = await chat.next('first')
  expect(next?.fileId).toBe('second')
  expect(await next?.acquire()).toMatchObject({ url: 'blob:second', name: 'second.mp3' })
  expect((await chat.next('second'))?.fileId).toBe('third')
  expect(await chat.next('third')).toBeNull()
})

test('passes over a file that shows no progress, and waits for one that does', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const chat = chatOf(
    { id: 'a' },
    { id: 'lost', downloadStatus: 'none' },
    { id: 'slow', downloadStatus: 'none' },
    { id: 'last' },
  )
  // Not awaited yet, because it settles only after the fake clock has moved and "slow" has
  // arrived.
  const next = chat.next('a')
  await vi.advanceTimersByTimeAsync(ARRIVAL_WAIT_MS / 2)
  const askedAgain = chat.next('a')
  await vi.advanceTimersByTimeAsync(ARRIVAL_WAIT_MS / 2)
  // At 10 s "lost" has been given up and the wait for "slow" has begun. Partial progress keeps
  // that wait open when its own 10 s run out.
  Object.assign(chat.rows[2]!, { downloadStatus: 'partial' })
  await vi.advanceTimersByTimeAsync(3 * ARRIVAL_WAIT_MS)
  expect(chat.ensured).toEqual(['lost', 'slow'])
  chat.arrivals.get('slow')!()
  expect((await next)?.fileId).toBe('slow')
  expect((await askedAgain)?.fileId).toBe('slow')

  // "lost" is still remembered as unreachable and "slow" is now filtered out, so "last" comes
  // without another fetch.
  Object.assign(chat.rows[2]!, { isDeleted: true })
  expect((await chat.next('a'))?.fileId).toBe('last')
  expect(chat.ensured).toEqual(['lost', 'slow'])
})
