/*
 * Tests the choice of the next track in two layers: first the pure functions on a fixed list, then
 * `PlayQueue` on a chat held in memory. There, a missing file arrives only when a test resolves
 * its promise, so waiting, passing over and giving up can be played through step by step.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import { fileRow } from '@test/support/files/file-row'
import { useBlockedList } from '@/stores/blocked-list'
import type { FileRecord } from '@/stores/files/file-record'
import { nextPlaylistItem, type PlaylistItem, prefetchAhead } from './next-playlist-item'
import { ARRIVAL_WAIT_MS, PlayQueue } from './play-queue'
import { soundsOf } from './queues'
import type { TrackKind } from './types'

const items: PlaylistItem[] = [
  { id: 'a', state: 'here' },
  { id: 'b', state: 'coming' },
  { id: 'c', state: 'unreachable' },
  { id: 'd', state: 'here' },
  { id: 'e', state: 'coming' },
]

// Going up from "d" skips the unreachable "c" and reaches "b". The shuffle row is offline because
// only "d" can then be chosen, which makes the random pick predictable.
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

test('fetches the two files ahead that are missing, in the direction of the mode', () => {
  // From "a" downwards three files are now coming, "b", "e" and "f", so the limit of two cuts off
  // the last.
  const more = [...items, { id: 'f', state: 'coming' } as const]
  expect(prefetchAhead(more, 'a', 'down')).toEqual(['b', 'e'])
  expect(prefetchAhead(more, 'e', 'up')).toEqual(['b'])
  expect(prefetchAhead(more, 'a', 'shuffle')).toEqual([])
})

/** Files are listed in the order in which they reached this device, and named by their message. */
function chatOf(...files: (Partial<FileRecord> & { id: string })[]) {
  // The defaults stand before the spread, so a test can override each of them. `createdAt` grows
  // with the index and stands for the order of arrival.
  const rows = files.map((file, index) =>
    fileRow({
      chatId: 'tea',
      mime: 'audio/mpeg',
      name: `${file.id}.mp3`,
      createdAt: new Date(index),
      downloadStatus: 'complete',
      ...file,
    }),
  )
  const ensured: string[] = []
  // Holds the resolver of each requested file by its id. Until a test calls it, the fetch stays
  // pending.
  const arrivals = new Map<string, () => void>()
  const queueOf = (kind: TrackKind) =>
    new PlayQueue({
      // Filters the rows anew at every call, so a test can change a row while the queue is
      // waiting.
      list: async () => soundsOf(rows, kind),
      ensure({ id }) {
        ensured.push(id)
        return new Promise<void>((resolve) => arrivals.set(id, resolve))
      },
      isOffline: () => false,
      toTrack: ({ id, chatId }) => ({ fileId: id, chatId, kind, acquire: async () => undefined }),
    })
  const songs = queueOf('file')
  const next = (from: string) => songs.next(from, 'down')
  return { rows, ensured, arrivals, next, songs, voices: queueOf('voice') }
}

test('follows the order of the messages, not that of their arrival', async () => {
  // The photo shares its time with "second" and must drop out because it is no sound.
  const chat = chatOf(
    { id: 'third', announcedAtMs: 3 },
    { id: 'first', announcedAtMs: 1 },
    { id: 'photo', announcedAtMs: 2, mime: 'image/png' },
    { id: 'second', announcedAtMs: 2 },
  )
  expect((await chat.next('first'))?.fileId).toBe('second')
  expect((await chat.next('second'))?.fileId).toBe('third')
  expect(await chat.next('third')).toBeUndefined()
})

test('lets only voice messages follow a voice message', async () => {
  // All three files have the same MIME type; the waveform is what sets the voice messages apart
  // from the song.
  const waveform = [1, 2]
  const { rows, voices } = chatOf(
    { id: 'late', announcedAtMs: 3, waveform },
    { id: 'early', announcedAtMs: 1, waveform },
    { id: 'song', announcedAtMs: 2 },
  )
  const next = async (...step: Parameters<typeof voices.next>) =>
    (await voices.next(...step))?.fileId
  expect(await next('early', 'down')).toBe('late')
  expect(await next('late', 'up')).toBe('early')
  expect(await next('late', 'down')).toBeUndefined()
  expect(await next('late', 'one')).toBe('late')
  expect(await next('late', 'shuffle')).toBe('early')
  expect(await voices.hasOthers('late')).toBe(true)
  // Now "late" is alone: shuffle has nothing to choose, and a queue of one has no others.
  rows[1]!.isDeleted = true
  expect(await next('late', 'shuffle')).toBeUndefined()
  expect(await voices.hasOthers('late')).toBe(false)
})

test('does not go on to what a blocked person has sent', async () => {
  const { contract } = fakeStores()
  useBlockedList()
  contract.push('blocked', { blocked: [{ did: 'did:boris', ts: 1 }] })
  const { next } = chatOf({ id: 'a' }, { id: 'his', senderDid: 'did:boris' }, { id: 'b' })
  expect((await next('a'))?.fileId).toBe('b')
})

test('does not come back to a file that does not play', async () => {
  const { songs } = chatOf({ id: 'a' }, { id: 'junk' }, { id: 'b' })
  songs.passOver('junk')
  expect((await songs.next('a', 'down'))?.fileId).toBe('b')
  // Mode "one" would repeat the same file for ever, so an unplayable one ends playback instead.
  expect(await songs.next('junk', 'one')).toBeUndefined()
})

test('passes over a file that shows no progress, and waits for one that does', async () => {
  vi.useFakeTimers()
  // Registered at once, so that real timers come back even if an expectation fails.
  onTestFinished(() => void vi.useRealTimers())
  const chat = chatOf(
    { id: 'a' },
    { id: 'lost', downloadStatus: 'none' },
    { id: 'slow', downloadStatus: 'none' },
    { id: 'last' },
  )
  const next = chat.next('a')
  await vi.advanceTimersByTimeAsync(ARRIVAL_WAIT_MS / 2)
  // Asks halfway through the wait for "lost". Both calls share that wait, which still ends after
  // ten seconds and not after fifteen.
  const askedAgain = chat.next('a')
  await vi.advanceTimersByTimeAsync(ARRIVAL_WAIT_MS / 2)
  // "lost" has just been given up without progress, and the wait for "slow" has begun. Being
  // partial when its own ten seconds run out, "slow" is waited for to the end.
  Object.assign(chat.rows[2]!, { downloadStatus: 'partial' })
  await vi.advanceTimersByTimeAsync(3 * ARRIVAL_WAIT_MS)
  // Two callers, yet each file was requested once.
  expect(chat.ensured).toEqual(['lost', 'slow'])
  chat.arrivals.get('slow')!()
  expect((await next)?.fileId).toBe('slow')
  expect((await askedAgain)?.fileId).toBe('slow')

  Object.assign(chat.rows[2]!, { isDeleted: true })
  // "lost" is still not complete, so the queue remembers it as late and goes straight to "last"
  // without another request.
  expect((await chat.next('a'))?.fileId).toBe('last')
  expect(chat.ensured).toEqual(['lost', 'slow'])
})
