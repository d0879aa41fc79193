/*
 * Tests the audio player against a fake native shell, which records what it is asked to play and
 * sends events only when a test calls emit. Playback starts through an acquire function that lends
 * a URL and counts each loan, so tests can see when the bytes are borrowed again. The player, the
 * listeners and the fake are shared by the tests; the hooks empty the records and stop playback in
 * between. Times are milliseconds on the shell's side and seconds in the player.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { translate } from '@/locales'
import { useAudioPlayer } from '@/media/player/use-audio-player'
import { takeShellPlayer } from '@/media/shell/shell-player-owner'
import type { ShellEventKind, ShellPlayer, ShellPlayerEvents } from '@/media/shell/types'
import { db } from '@/storage/database'
import { chatStorePorts } from '@/stores/chat/ports'
import { fileStorePorts } from '@/stores/files/ports'
import { fakeContract } from '../support/fakes/contract'
import { until } from '../support/until'
import { watchToasts } from './support/toasts'

// The player of a phone's shell, which the test plays itself.

const starts: { url: string; startMs?: number }[] = []
/**
 * Not emptied between tests, because the single player may keep using listeners it registered
 * earlier.
 */
const listeners: { kind: ShellEventKind; listener: (event: never) => void }[] = []
const done = vi.fn(async () => {})
const pause = vi.fn(async () => {})
/**
 * playAudio waits for this promise. It is normally resolved; one test replaces it to hold a track
 * in the opening state.
 */
let opening = Promise.resolve()

const plugin = {
  async playAudio(start: { url: string; startMs?: number }) {
    starts.push(start)
    await opening
    return { shown: true }
  },
  stop: done,
  pause,
  resume: done,
  seek: done,
  rate: done,
  volume: done,
  session: done,
  sessionArtwork: done,
  sessionClear: done,
  async addListener(kind: ShellEventKind, listener: (event: never) => void) {
    listeners.push({ kind, listener })
    return { remove: () => {} }
  },
} satisfies Partial<ShellPlayer>

function emit<Kind extends ShellEventKind>(kind: Kind, event: ShellPlayerEvents[Kind]): void {
  for (const entry of listeners) if (entry.kind === kind) entry.listener(event as never)
}

// The shell and the store ports are set up before useAudioPlayer is called below.
Object.assign(globalThis, { kivShell: { platform: 'android', plugin: () => plugin } })
// This promise never settles, so anything that waits for the file service stays waiting.
fileStorePorts.fill({ whenFileService: () => new Promise(() => {}) })
const contract = fakeContract()
contract.leaveUnsupported('queue.start')
chatStorePorts.fill({ contract: contract.client })
const player = useAudioPlayer()
const toasts = watchToasts()

let leases = 0
/**
 * Returns once playback is reported, with the release spy of the first loan. A later loan of the
 * same file uses the same spy.
 */
const start = async (fileId: string) => {
  const release = vi.fn()
  const acquire = async () => {
    leases++
    return { url: `http://127.0.0.1/${fileId}`, mime: 'audio/mpeg', release }
  }
  await player.startFile({ fileId, chatId: 'tea', kind: 'file', acquire })
  await until(() => expect(player.isPlaying).toBe(true))
  return release
}

beforeEach(() => {
  // The arrays are emptied in place because the fake shell and the toast watcher keep writing to
  // these same objects.
  starts.length = 0
  leases = 0
  toasts.length = 0
})
afterEach(async () => {
  player.stop()
  // A place left by one test would otherwise become the starting point of the next, as several use
  // the same file id.
  await db.mediaPositions.clear()
})

it('starts at the remembered place, and shows it until the shell has moved there', async () => {
  await db.mediaPositions.put({ fileId: 'song', position: 60, duration: 90, updatedAt: new Date() })
  await start('song')
  expect(starts).toEqual([{ url: 'http://127.0.0.1/song', startMs: 60_000 }])
  // Both reports lie before the requested 60 seconds, so the shown time stays at 60, though the
  // duration of 90 is taken over. The report of 61 seconds is past the start and is followed.
  emit('position', { timeMs: 0, durationMs: 90_000 })
  emit('position', { timeMs: 1000 })
  expect([player.currentTime, player.duration]).toEqual([60, 90])
  emit('position', { timeMs: 61_000 })
  expect(player.currentTime).toBe(61)
})

it('remembers the place while the page sleeps and only the shell wakes it', async () => {
  await start('song')
  emit('position', { timeMs: 20_000, durationMs: 90_000 })
  // Only Date.now jumps ahead; timers do not run faster. The save therefore has to come from the
  // position event itself.
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 6000)
  onTestFinished(() => now.mockRestore())
  emit('position', { timeMs: 26_000 })
  expect(await db.mediaPositions.get('song')).toMatchObject({ position: 26 })
})

it('borrows lost bytes again once for each place, and then reports the failure', async () => {
  await start('song')
  emit('position', { timeMs: 20_000, durationMs: 90_000 })
  emit('error', {})
  await until(() => expect([starts.length, player.isPlaying]).toEqual([2, true]))
  expect(starts[1]).toMatchObject({ startMs: 20_000 })
  emit('position', { timeMs: 20_000 })
  // The place is still 20 seconds, where the bytes were already borrowed again. The failure is
  // shown once although two errors arrive, and the loans stay at 2.
  emit('error', {})
  emit('error', {})
  const failure = translate('audio.failed.bytes')
  await until(() => expect([toasts, leases]).toEqual([[failure], 2]))
  player.resume()
  await until(() => expect([starts.length, player.isPlaying]).toEqual([3, true]))
  // Resuming made the third loan. Moving on from 20 to 25 seconds makes this a new place, so the
  // next error leads to a fourth loan and no second message.
  for (const timeMs of [20_000, 25_000]) emit('position', { timeMs })
  emit('error', {})
  await until(() => expect(leases).toBe(4))
  expect(toasts).toEqual([failure])
})

it('follows the queue that the local node runs', async () => {
  const release = await start('song')
  emit('position', { timeMs: 1000, durationMs: 90_000 })
  // The shell has already changed tracks, and the player only follows. The finished song is stored
  // at its full 90 seconds although its last report said 1, and its loan is returned once.
  emit('advanced', { file: 'next', name: 'Next.mp3', url: 'http://127.0.0.1/next' })
  expect(player).toMatchObject({ currentFileId: 'next', title: 'Next.mp3', endedFileId: 'song' })
  expect(release).toHaveBeenCalledTimes(1)
  await until(async () =>
    expect(await db.mediaPositions.get('song')).toMatchObject({ position: 90 }),
  )
  emit('position', { timeMs: 5000 })
  emit('ended', { queue: 'over' })
  expect([player.currentFileId, player.isPlaying]).toEqual(['next', false])
})

it('keeps silent if it was paused while the shell opened the track', async () => {
  let open = (): void => {}
  opening = new Promise((resolve) => (open = resolve))
  const acquire = async () => ({ url: 'http://127.0.0.1/song', mime: 'audio/mpeg', release() {} })
  // The start helper is not used here, because it waits for playback to begin.
  await player.startFile({ fileId: 'song', chatId: 'tea', kind: 'file', acquire })
  await until(() => expect(starts).toHaveLength(1))
  player.pause()
  // Forgets the pause sent while the track was opening, so the count below covers just the one
  // sent after it opened.
  pause.mockClear()
  open()
  await until(() => expect(pause).toHaveBeenCalledTimes(1))
  expect(player.isPlaying).toBe(false)
})

it('pauses when a video takes the player, and gets it back', async () => {
  await start('song')
  emit('position', { timeMs: 30_000, durationMs: 90_000 })
  pause.mockClear()
  takeShellPlayer('video')
  expect(player.isPlaying).toBe(false)
  // The page may be the one that shows the video.
  expect(pause).toHaveBeenCalledTimes(1)
  // This report comes while the video owns the player, so the song's place must remain at 30
  // seconds.
  emit('position', { timeMs: 1000 })
  expect(player.currentTime).toBe(30)
  player.resume()
  // Resuming takes the shell back by starting the track anew at the kept place.
  await until(() => expect(starts.at(-1)).toMatchObject({ startMs: 30_000 }))
  expect(player.isPlaying).toBe(true)
})
