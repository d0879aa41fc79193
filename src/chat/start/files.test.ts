/*
 * Runs file transfers between two members, Anna and Boris, over a test relay, and checks what
 * their databases hold afterwards. Relay rules or a paused client stop a transfer at a known
 * point; the test then deletes, cancels, reloads or opens a second tab, and lets the traffic go
 * on. Files are cut into chunks of 1,000 bytes, so stored chunks can be counted exactly. Most
 * waiting is done by polling the database, because the clients work in the background.
 */
import { describe, expect, test, vi } from 'vitest'
import type { Relay } from '@dev/relay/relay'
import type { ChatClient } from '@test/support/chat/chat-client'
import { filesOf, randomFile, sha256, twoMembers, untilRow } from '@test/support/files/file-members'
import { until } from '@test/support/until'
import { DownloadCancelledError } from '@/files/transfer/errors'

const CHUNK_SIZE = 1_000

/** Anna has sent files of 40 chunks each, which Boris knows and does not hold. */
async function chatWithFiles(count: number) {
  const scene = await twoMembers()
  const { anna, boris, chat } = scene
  const files = Array.from({ length: count }, () => randomFile(40 * CHUNK_SIZE))
  const ids: string[] = []
  // Sent one after another, so that `ids`, `rows` and `files` share the same order and an index
  // means the same file in each.
  for (const file of files)
    ids.push(await filesOf(anna).sendFile(chat, file, { chunkSize: CHUNK_SIZE }))
  const rows = await Promise.all(ids.map((id) => untilRow(boris, id)))
  return { ...scene, files, ids, rows, id: ids[0]!, file: files[0]! }
}

/** Lets `passing` chunks through and drops the rest, until the returned function is called. */
function holdChunks(relay: Relay, passing: number): () => void {
  // The first rule lets the given number of chunks through to Boris, and the second drops the
  // others. The returned function lifts only the drop.
  relay.rule({ client: 'boris', cl: 'b', times: passing }, { delay: 0 })
  return relay.rule({ cl: 'b' }, 'drop')
}

/**
 * Turns a rejection into a plain value, so a download can fail long before the test looks at it
 * without raising an unhandled rejection. A successful `ensureFile` gives undefined.
 */
const outcomeOf = (download: Promise<unknown>) => download.catch((error: unknown) => error)

const untilStored = (client: ChatClient, count: number) =>
  until(async () => expect(await client.db.fileChunks.hashes()).toHaveLength(count))

test('a deletion ends running and queued downloads, and keeps the chunks of other files', async () => {
  const { relay, anna, boris, chat, ids, rows, files } = await chatWithFiles(3)
  // The twin has the same bytes as the third file, so deleting that file must leave the chunks
  // which the twin still needs.
  const twin = await filesOf(anna).sendFile(chat, files[2]!, { chunkSize: CHUNK_SIZE })
  holdChunks(relay, 5)
  const outcomes = ids.map((id) => outcomeOf(filesOf(boris).ensureFile(id, chat)))
  await untilStored(boris, 5)
  // Three downloads were asked for and two may run at once, so one waits.
  expect(filesOf(boris).downloadLanesState()).toMatchObject({ active: 2, waiting: 1 })
  expect(filesOf(boris).isPinned(rows[0]!.chunks[0]!)).toBe(true)

  const invalidated = new Set<string>()
  filesOf(boris).onBlobsDeleted((id) => invalidated.add(id))
  // Goes backwards, so that the download asked for last, which is still queued, is ended before
  // the two running ones. Ending a running one first would free its lane and start the queued one.
  for (const index of [2, 1, 0]) {
    await filesOf(anna).sendFileDeleted(ids[index]!, chat)
    expect(await outcomes[index]).toBeInstanceOf(DownloadCancelledError)
  }
  await untilStored(boris, 0)
  await untilRow(boris, ids[0]!, { isDeleted: true, downloadStatus: 'none', downloadedChunks: 0 })
  expect(invalidated).toEqual(new Set(ids))
  const twinChunks = (await untilRow(anna, twin)).chunks.sort()
  // Of the chunks of Anna's four files, only the 40 of the twin may remain. Both lists are
  // compared in sorted order.
  await until(async () => expect(await anna.db.fileChunks.hashes()).toEqual(twinChunks))
})

test('a file that the user asks for overtakes the queue, and a range read skips it', async () => {
  const { relay, boris, chat, ids, files } = await chatWithFiles(5)
  // Takes the first, second, fourth and fifth files. The third has no name because its only part
  // is to stay in the queue.
  const [first = '', second = '', , asked = '', streamed = ''] = ids
  const service = filesOf(boris)
  // With Anna paused no chunk arrives, so downloads stay active and the order in which lanes are
  // taken can be observed.
  relay.client('anna').pause()
  for (const id of ids)
    void outcomeOf(service.ensureFile(id, chat, undefined, { background: true }))
  const bytes = service.downloadFile(asked, chat)
  // Frees one of the two lanes. The file asked for must take it, although the third file was
  // queued earlier.
  await service.cancelDownload(first)
  await untilRow(boris, asked, { downloadActive: true })

  // Bytes 30,500 to 30,599 lie inside the chunk at index 30, which covers 30,000 to 30,999.
  const range = (await service.openRangeReader(streamed))!.read(30_500, 100)
  await untilRow(boris, streamed, { downloadActive: true })
  await untilRow(boris, second, { downloadActive: true })
  // The second file and the one asked for hold the two lanes, and the third waits. The streamed
  // file is active as well, but counts neither as running in a lane nor as waiting.
  expect(service.downloadLanesState()).toMatchObject({ active: 2, waiting: 1 })
  relay.client('anna').resume()
  expect(await range).toEqual(new Uint8Array(await files[4]!.slice(30_500, 30_600).arrayBuffer()))
  expect(await sha256(await bytes)).toBe(await sha256(files[3]!))
})

test('a download goes on after a reload, without storing any chunk twice', async () => {
  const { relay, boris, chat, id } = await chatWithFiles(1)
  const deliver = holdChunks(relay, 5)
  void outcomeOf(filesOf(boris).ensureFile(id, chat))
  await untilStored(boris, 5)
  const reloaded = await boris.restart()
  // The spy is set before the drop is lifted, so it sees each chunk that arrives after the reload:
  // 40 less the 5 already stored makes 35.
  const put = vi.spyOn(reloaded.db.fileChunks, 'put')
  deliver()
  await untilRow(reloaded, id, { downloadStatus: 'complete', downloadedChunks: 40 })
  expect(put).toHaveBeenCalledTimes(35)
})

test('photos that waited for their automatic download come after a reload, except a cancelled one', async () => {
  const { anna, boris, chat } = await twoMembers()
  boris.service.mediaPreloader!.pause()
  const sendPhoto = () => filesOf(anna).sendFile(chat, randomFile(100, 'photo.png', 'image/png'))
  const cancelled = await sendPhoto()
  const photos = [await sendPhoto(), await sendPhoto(), await sendPhoto()]
  // The queue holds the photo about to be cancelled and the three others. Waiting for all four
  // ensures that the cancellation hits a photo that is already queued.
  await until(() => expect(boris.service.mediaPreloader!.queueLength).toBe(4))
  await filesOf(boris).cancelDownload(cancelled)

  const reloaded = await boris.restart()
  for (const id of photos) await untilRow(reloaded, id, { downloadStatus: 'complete' })
  const preloader = reloaded.service.mediaPreloader!
  // Checked only once automatic downloads are idle. Before that, 'none' could just mean that the
  // photo's turn had not come yet.
  await until(() => expect(preloader.getState()).toMatchObject({ activeAutoDownloads: 0 }))
  await untilRow(reloaded, cancelled, { downloadStatus: 'none' })
})

describe('with two tabs', () => {
  // Leaves the first tab in the middle of a download, with 5 of 40 chunks stored, and a second tab
  // open on the same chat. `deliver` lets the remaining 35 through.
  async function downloadInFirstTab() {
    const scene = await chatWithFiles(1)
    const { relay, boris, chat, id } = scene
    const tab = await boris.tab('tab', relay)
    tab.service.subscribeAndSyncChats([chat])
    const deliver = holdChunks(relay, 5)
    const outcome = outcomeOf(filesOf(boris).ensureFile(id, chat))
    await untilStored(boris, 5)
    return { ...scene, tab, deliver, outcome }
  }

  test('both get the file from one download', async () => {
    const { tab, chat, id, file, deliver, outcome } = await downloadInFirstTab()
    const put = vi.spyOn(tab.db.fileChunks, 'put')
    const bytes = filesOf(tab).downloadFile(id, chat)
    // Byte 39,000 is the first byte of the last chunk, index 39, which has not been stored at this
    // point.
    const range = (await filesOf(tab).openRangeReader(id))!.read(39_000, 1)
    deliver()
    expect(await outcome).toBeUndefined()
    expect(await sha256(await bytes)).toBe(await sha256(file))
    expect(await range).toHaveLength(1)
    // The second tab stored nothing itself, so its bytes came from the chunks that the first tab
    // wrote.
    expect(put).not.toHaveBeenCalled()
  })

  test('what one of them waits for is downloaded first by the other', async () => {
    const { boris, tab, id, rows, deliver, outcome } = await downloadInFirstTab()
    const put = vi.spyOn(boris.db.fileChunks, 'put')
    // The counter is global and may already have been raised, so only its growth from here on is
    // meaningful.
    const priorityBeacons = () => globalThis.__kivWork?.['file.beacon.priority'] ?? 0
    const beacons = priorityBeacons()
    const range = (await filesOf(tab).openRangeReader(id))!.read(39_000, 1)
    // Chunks are let through only after the request for priority has been counted. Otherwise the
    // working tab could fetch them in plain order before it heard of the request.
    await until(() => expect(priorityBeacons()).toBeGreaterThan(beacons))
    deliver()
    expect(await range).toHaveLength(1)
    await outcome
    const stored = put.mock.calls.map(([hash]) => hash)
    // In plain order the last chunk would be stored at the end, at index 34 of the 35 remaining.
    // It has to come in the first half instead.
    expect(stored.indexOf(rows[0]!.chunks[39]!)).toBeLessThan(stored.length / 2)
  })

  test('cancelling a download in one tab stops it in both, whatever their clock does', async () => {
    const { boris, tab, chat, id, deliver, outcome } = await downloadInFirstTab()
    // Keeps the real clock, because both mocks below subtract from it; calling `Date.now` inside
    // them would recurse.
    const now = Date.now
    vi.spyOn(Date, 'now').mockImplementation(() => now() - 60_000)
    await filesOf(tab).cancelDownload(id)
    expect(await outcome).toBeInstanceOf(DownloadCancelledError)
    await untilRow(tab, id, { downloadStatus: 'none', downloadActive: undefined })

    // The clock now reads a minute earlier than at the cancellation. A new request must still go
    // through, so it cannot be judged older than the cancellation by its time.
    vi.spyOn(Date, 'now').mockImplementation(() => now() - 120_000)
    const again = filesOf(boris).ensureFile(id, chat)
    deliver()
    await again
    await untilRow(boris, id, { downloadStatus: 'complete' })
  })

  test('the other takes over when the working one closes', async () => {
    const { boris, tab, id, deliver } = await downloadInFirstTab()
    boris.fuse.blow()
    deliver()
    await untilRow(tab, id, { downloadStatus: 'complete' })
  })
})

test('a file that changes while it is sent fails, and leaves no chunks', async () => {
  const { anna, chat } = await twoMembers()
  const file = randomFile(3 * CHUNK_SIZE)
  // Each read returns fresh random bytes, so two reads of the same range differ, as they would for
  // a file edited during the send.
  file.slice = (start = 0, end = 0) => randomFile(end - start)
  const sent = filesOf(anna).sendFile(chat, file, { chunkSize: CHUNK_SIZE })
  await expect(sent).rejects.toThrow('changed while it was sent')
  expect(await anna.db.fileChunks.hashes()).toEqual([])
})

test('deletes the chunks of an unfinished send only after its tab has closed', async () => {
  const { relay, anna, chat, rows } = await chatWithFiles(1)
  const { fileChunks } = anna.db
  const put = fileChunks.put.bind(fileChunks)
  let stored = 0
  // The first 16 chunks are stored and later writes never settle, so the send hangs halfway
  // without failing and without cleaning up after itself.
  vi.spyOn(fileChunks, 'put').mockImplementation((...chunk) =>
    ++stored > 16 ? new Promise(() => {}) : put(...chunk),
  )
  void filesOf(anna).sendFile(chat, randomFile(40 * CHUNK_SIZE), { chunkSize: CHUNK_SIZE })
  await untilStored(anna, 40 + 16)
  // The sweep runs in another tab while the sending one is still open. The 40 chunks of the
  // finished file and the 16 of the unfinished one must all survive it.
  await filesOf(await anna.tab('tab', relay)).sweepUnsentChunks()
  await untilStored(anna, 40 + 16)

  const reloaded = await anna.restart()
  await until(async () => expect(await reloaded.db.looseChunks.count()).toBe(0))
  // After the restart the 16 loose chunks are gone, and just those of the finished file are left.
  expect(await reloaded.db.fileChunks.hashes()).toEqual(rows[0]!.chunks.toSorted())
})
