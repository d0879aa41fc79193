/*
 * Runs the preloader against in-memory rows and downloads that end only when a test makes them
 * fail. The tests announce or resume files, let pending promises run, and then compare the queue,
 * the started downloads and the reported state. The clock is faked, so rates and ages come out
 * exact.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fileRow } from '@test/support/files/file-row'
import type { FileMetadataRow } from '@/storage/schema'
import { DEFAULT_AUTO_DOWNLOAD } from '@/storage/settings/registry'
import type { OnProgress } from '../service/file-download'
import { autoDownloadContextOf } from './auto-download-decision'
import { BandwidthTracker } from './bandwidth-tracker'
import { MAX_PRELOAD_REFUSALS, MediaPreloader } from './media-preloader'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())
/**
 * Advancing by 0 ms lets pending promises and due timers run without moving the clock, so the
 * samples of the bandwidth tracker do not age.
 */
const settle = () => vi.advanceTimersByTimeAsync(0)

/**
 * By default the storage limit is 0, which lets every size through.
 */
function setUp(usage = { usedBytes: 0, limitBytes: 0 }) {
  const rows = new Map<string, FileMetadataRow>()
  // A map keeps the order of insertion, so its keys tell in which order downloads began.
  const started = new Map<string, { report: OnProgress; fail(error: Error): void }>()
  const givenUp: string[] = []
  const settings: Record<string, unknown> = {}
  const tracker = new BandwidthTracker()
  const preloader = new MediaPreloader(
    {
      // The promise never resolves. A started download keeps its place until a test calls `fail`,
      // and `report` lets the test play its progress.
      ensureFile: (id, _chat, report) =>
        new Promise((_done, fail) => started.set(id, { report: report!, fail })),
      giveUpAutoDownload: async (id) => void givenUp.push(id),
      getFileMetadata: async (id) => rows.get(id),
      getContext: () => autoDownloadContextOf(settings),
      getActiveChatId: () => 'open',
      getStorageUsage: async () => usage,
    },
    tracker,
  )
  function announce(id: string, fields: Partial<FileMetadataRow> = {}): void {
    // The row is stored before it is evaluated, so that `getFileMetadata` can find it. The `ek`
    // makes the file count as having a body.
    rows.set(id, fileRow({ id, chatId: 'open', mime: 'image/png', ek: 'key', ...fields }))
    preloader.evaluateFile(rows.get(id)!)
  }
  const queued = () => preloader.getQueueItems().map(({ fileId }) => fileId)
  return { preloader, tracker, settings, rows, started, givenUp, announce, queued }
}

test('starts a third download only when the others progress and bandwidth is spare', async () => {
  const { tracker, started, announce, queued } = setUp()
  // Two of the five start at once, and the other three wait.
  for (const id of 'abcde') announce(id)
  await settle()
  const progress = (id: string, held: number) => started.get(id)!.report(held, 9)
  tracker.recordChunk(1000)
  for (const id of 'ab') progress(id, 3)
  // Now "a" has grown from 3 to 4, but "b" has reported only once. One sample is too few for
  // saturation, so the missing progress of "b" is what holds "c" back.
  progress('a', 4)
  expect(queued()).toEqual('cde'.split(''))

  // Three chunks of 1000 bytes in the window of 5 seconds make 600 bytes per second. That is the
  // peak itself, so the line counts as saturated and "c" waits although both downloads have
  // progressed.
  for (const bytes of [1000, 1000]) tracker.recordChunk(bytes)
  progress('b', 4)
  expect(tracker.getSnapshot()).toMatchObject({ bytesPerSecond: 600, saturated: true })
  expect(queued()).toEqual('cde'.split(''))

  // One millisecond more than the window drops the earlier chunks. The next 300 bytes make 60 per
  // second, far below 85% of the peak of 600, so "c" may start.
  vi.advanceTimersByTime(5001)
  for (const bytes of [100, 100, 100]) tracker.recordChunk(bytes)
  progress('b', 5)
  expect(queued()).toEqual('de'.split(''))

  // Both failures free their places. "d" joins "c", and "e" keeps waiting because neither of the
  // two has shown progress.
  for (const id of 'ab') started.get(id)!.fail(new Error('nobody answers'))
  await settle()
  expect(tracker.getActiveFileIds()).toEqual('cd'.split(''))
})

test('orders the queue by chat and age, and follows the open chat, the settings and the user', () => {
  const { preloader, settings, announce, queued } = setUp()
  const old = new Date(Date.now() - 2 * 3_600_000)
  // While paused, nothing starts, so the whole order of the queue can be seen.
  preloader.pause()
  announce('old elsewhere', { chatId: 'other', createdAt: old })
  announce('video', { chatId: 'other', mime: 'video/mp4' })
  announce('old', { createdAt: old })
  for (const id of ['first', 'second', 'first']) announce(id)
  for (const role of ['cover', 'part', 'avatar']) announce(role, { role })
  // The open chat comes first, and newer files come before older ones within a chat. The second
  // announcement of "first" adds no entry, and the roles "part" and "avatar" are not queued at
  // all.
  expect(queued()).toEqual(['first', 'second', 'cover', 'old', 'video', 'old elsewhere'])

  // Only the chats trade places; the order within each stays the same.
  preloader.onActiveChatChanged('other')
  expect(queued()).toEqual(['video', 'old elsewhere', 'first', 'second', 'cover', 'old'])

  settings.mediaAutoDownload = { videos: { ...DEFAULT_AUTO_DOWNLOAD.videos, enabled: false } }
  preloader.onSettingsChanged()
  // A manual start takes "second" out of the queue and counts it among the active files, which
  // list automatic downloads first.
  preloader.notifyManualDownloadStarted('second')
  preloader.resume()
  expect(preloader.getActiveFileIds()).toEqual(['old elsewhere', 'first', 'second'])
  // Only "first" counts as active here, since "second" was started by hand. "cover" and "old" are
  // still queued.
  expect(preloader.getActivityByChat().get('open')).toEqual({ active: 1, queued: 2 })
  expect(preloader.getState().refusals).toEqual([])
})

// With 990 of 1000 bytes used, 20 and 11 more would make 1010 and 1001, so both are given up. Ten
// more make exactly 1000, which is still allowed.
test('skips files that would exceed the storage limit, and goes on with the next', async () => {
  const { started, givenUp, announce } = setUp({ usedBytes: 990, limitBytes: 1000 })
  for (const size of [20, 11, 10]) announce(`${size} bytes`, { size })
  await settle()
  expect([...started.keys()]).toEqual(['10 bytes'])
  expect(givenUp).toEqual(['20 bytes', '11 bytes'])
})

test('resumes what the settings still allow, and nothing that the user cancels meanwhile', async () => {
  const { preloader, settings, rows, started } = setUp()
  // The limit of 10 bytes rules out the video of 20, and documents are off by default. Neither
  // leaves a refusal behind, unlike files that are announced.
  settings.mediaAutoDownload = { videos: { ...DEFAULT_AUTO_DOWNLOAD.videos, maxSize: 10 } }
  for (const [id, mime, size] of [
    ['photo', 'image/png', 20],
    ['cancelled', 'image/png', 20],
    ['large video', 'video/mp4', 20],
    ['document', 'application/pdf', 1],
  ] as const)
    rows.set(id, fileRow({ id, chatId: 'open', mime, size, ek: 'key' }))
  preloader.resumeFiles([...rows.values()])
  // The cancellation comes after the call but before any promise has run, so the preloader has to
  // notice it in the row before it starts the download.
  rows.get('cancelled')!.downloadCancelledAt = 1
  await settle()
  expect([...started.keys()]).toEqual(['photo'])
  expect(preloader.getState()).toMatchObject({ queueLength: 0, refusals: [] })
})

test('tells that a file was missed, until the next one is announced', async () => {
  const { preloader, started, announce } = setUp()
  announce('lost')
  await settle()
  started.get('lost')!.fail(new Error('nobody answers'))
  await settle()
  expect(preloader.getState()).toMatchObject({ activeAutoDownloads: 0, hasMissed: true })
  // The announcement itself clears the mark: no promise runs between it and the check.
  announce('next')
  expect(preloader.getState().hasMissed).toBe(false)
})

test('tells that files were missed if the settings no longer allow them', async () => {
  const { preloader, settings, started, announce } = setUp()
  for (const id of 'abc') announce(id)
  await settle()
  // "a" and "b" are running and "c" is queued. Switching everything off empties the queue, and the
  // dropped "c" counts as missed.
  settings.mediaAutoDownload = { enabled: false }
  preloader.onSettingsChanged()
  expect(preloader.getState()).toMatchObject({ queueLength: 0, hasMissed: true })
  expect([...started.keys()]).toEqual(['a', 'b'])
})

test('fetches nothing over mobile data that was queued on Wi-Fi and may only come there', async () => {
  // The stub hands out this same object, so changing its `type` later switches the network under
  // the running preloader.
  const connection = { type: 'wifi' }
  vi.stubGlobal('navigator', { connection })
  onTestFinished(() => void vi.unstubAllGlobals())
  const { preloader, started, announce } = setUp()
  for (const id of 'abc') announce(id, { mime: 'video/mp4' })
  await settle()
  connection.type = 'cellular'
  // The failure frees a place and makes "c" next in line. It was accepted on Wi-Fi, so only a new
  // decision at this moment can refuse it.
  started.get('a')!.fail(new Error('nobody answers'))
  await settle()
  expect([...started.keys()]).toEqual(['a', 'b'])
  expect(preloader.getState().refusals).toMatchObject([{ fileId: 'c', reason: 'cellular-denied' }])
})

test('keeps the latest refusals, except for files that are here already', () => {
  const { preloader, announce } = setUp()
  // The loop includes the maximum itself and so makes one refusal too many, which pushes out "0"
  // and leaves "1" as the oldest. Had "held" been recorded as well, "1" would be gone too.
  for (let n = 0; n <= MAX_PRELOAD_REFUSALS; n++) announce(`${n}`, { mime: 'application/pdf' })
  announce('held', { downloadStatus: 'complete' })
  const { refusals } = preloader.getState()
  expect(refusals).toHaveLength(MAX_PRELOAD_REFUSALS)
  expect(refusals[0]).toEqual({ fileId: '1', chatId: 'open', reason: 'kind-off', size: 0 })
})
