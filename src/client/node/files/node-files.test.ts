/*
 * Exercises the page's file helpers against a fake contract, whose pushes play the part of the
 * node's file view, and at the end against a LocalNode over HTTP. The rows and watches under test
 * are module state that outlives a test, so each test starts with a new contract and ends with a
 * reset.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { fakeContract } from '@test/support/fakes/contract'
import { until } from '@test/support/until'
import { LocalNode } from '@dev/node/node'
import { networkKind } from '@/platform/network-kind'
import { DEFAULT_AUTO_DOWNLOAD } from '@/storage/settings/registry'
import type { FileEntry, NodeClient } from '../../contract/types'
import { startNodeAutoDownload } from './auto-download'
import { httpRangeReader, nodeFileBytes, nodeFileUrl, nodeMediaDeps, pullBytes } from './file-bytes'
import { onNodeFilesChanged } from './file-changes'
import {
  nodeChatFiles,
  nodeFileChat,
  nodeFileRow,
  resetNodeFiles,
  seedNodeFileRows,
  watchChatFiles,
} from './file-rows'
import { findNodeFile } from './find-file'
import { nodeFileThumb, setNodeThumbReader } from './thumbnails'
import { uploadToNode } from './upload-to-node'
import { whenNodeFileComplete } from './wait-for-file'

/**
 * The defaults describe a file that was announced just now and has no chunks yet, so it is fresh
 * enough for an age limit and still worth a download.
 */
const fileEntry = (id: string, changes: Partial<FileEntry> = {}): FileEntry => ({
  id,
  chatId: 'tea',
  name: `${id}.jpg`,
  mime: 'image/jpeg',
  size: 120,
  state: 'announced',
  chunksHave: 0,
  chunksTotal: 4,
  deleted: false,
  createdAt: new Date(),
  ...changes,
})

let contract: ReturnType<typeof fakeContract>
/**
 * Each push carries the chat's whole list and replaces the earlier rows, so a file left out of the
 * next call is gone from the watched rows.
 */
const show = (...files: FileEntry[]) => contract.push('files', { chatId: 'tea', files })
const asked = () => contract.asked.map(({ params }) => 'file' in params && params.file)

beforeEach(() => {
  contract = fakeContract()
  // The text names the id that was asked for, which lets a test tell a thumbnail's id from that of
  // its file.
  setNodeThumbReader(async (_facade, _chat, id) => `bytes of ${id}`)
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  resetNodeFiles()
  vi.restoreAllMocks()
})

it('shares one watch between the readers of a chat, and forgets its rows with the last', async () => {
  const stops = [watchChatFiles(contract.client, 'tea'), watchChatFiles(contract.client, 'tea')]
  seedNodeFileRows('tea', [fileEntry('seeded')])
  show(fileEntry('photo', { thumbId: 'thumb' }))
  expect(contract.watched('files')).toEqual([{ chat: 'tea' }])
  // A seeded row can be found by its id, but does not appear in the list of the watched chat.
  expect(nodeChatFiles('tea').map(({ id }) => id)).toEqual(['photo'])
  expect(['photo', 'seeded', 'other'].map(nodeFileChat)).toEqual(['tea', 'tea', undefined])
  await until(() => expect(nodeFileThumb('photo')).toBe('bytes of thumb'))
  expect(await findNodeFile(contract.client, 'photo', 'tea')).toMatchObject({
    downloadStatus: 'none',
    chunks: ['', '', '', ''],
    thumb: 'bytes of thumb',
  })

  stops[0]!()
  // Calling the same stop function twice must count once. Otherwise the reader count would go from
  // 2 to 0 and take the rows from the second reader.
  stops[0]!()
  expect(nodeFileRow('photo')).toBeDefined()
  stops[1]!()
  expect(contract.watched('files')).toEqual([])
  expect(['photo', 'seeded'].map(nodeFileRow)).toEqual([undefined, undefined])
})

it('finds a file while the first rows of its chat are on their way', async () => {
  contract.hold('files')
  watchChatFiles(contract.client, 'cake')
  const found = findNodeFile(contract.client, 'song', 'cake')
  show(fileEntry('song'))
  expect(await found).toMatchObject({ id: 'song' })
})

it.each([-1, 0.5, 1e300])('describes a file with %d chunks', async (chunksTotal) => {
  show(fileEntry('odd', { chunksTotal }))
  expect(await findNodeFile(contract.client, 'odd', 'tea')).toMatchObject({ id: 'odd' })
})

it('tries each thumbnail once', async () => {
  const read = vi.fn().mockRejectedValue(new Error('gone'))
  setNodeThumbReader(read)
  watchChatFiles(contract.client, 'tea')
  for (let round = 0; round < 2; round++) {
    show(fileEntry('a', { thumbId: '1' }), fileEntry('b', { thumbId: '2' }))
    await until(() => expect(read).toHaveBeenCalledTimes(2))
  }
})

it('tells that a thumbnail is on its way, until it arrives or fails', async () => {
  // Replaced once the reader is called, so the test decides when the thumbnail fails.
  let fail = (_error: Error): void => {}
  setNodeThumbReader(() => new Promise((_, reject) => (fail = reject)))
  watchChatFiles(contract.client, 'tea')
  show(fileEntry('photo', { thumbId: '1' }))
  const isComing = async () => (await findNodeFile(contract.client, 'photo', 'tea'))?.isThumbComing
  expect(await isComing()).toBe(true)
  // Added after the push, so the change told by the push itself does not reach it.
  const onChanged = vi.fn()
  onTestFinished(onNodeFilesChanged(onChanged))
  fail(new Error('gone'))
  await until(() => expect(onChanged).toHaveBeenCalledWith('tea'))
  // The record leaves the field out instead of setting it to false.
  expect(await isComing()).toBeUndefined()
})

it('waits for a file although nobody else watches its chat', async () => {
  show(fileEntry('film'))
  const arrival = whenNodeFileComplete(contract.client, 'film', 'tea')
  show(fileEntry('film', { state: 'partial' }))
  expect(contract.watched('files')).toHaveLength(1)
  show(fileEntry('film', { state: 'complete' }))
  await arrival
  expect(contract.watched('files')).toEqual([])

  show(fileEntry('film', { stalled: 'waiting-holder' }))
  const tooLate = whenNodeFileComplete(contract.client, 'film', 'tea', 10)
  await expect(tooLate).rejects.toThrow('film не приехал: waiting-holder')
  const deleted = whenNodeFileComplete(contract.client, 'film', 'tea')
  // Deletion ends the wait as well, since such a file will not become complete.
  show(fileEntry('film', { deleted: true }))
  await expect(deleted).rejects.toThrow('film')
})

it('asks for a file once at a time, and never for a complete one', async () => {
  watchChatFiles(contract.client, 'tea')
  show(fileEntry('here', { state: 'complete' }), fileEntry('film'))
  // pullBytes logs a refusal and still resolves, so Promise.all does not reject, and the row stays
  // incomplete for the later pull.
  contract.refuse('file.download', 'timeout')
  const pull = (id: string) => pullBytes(contract.client, id, 'tea')
  // The complete file returns before any command, and the two calls for the film share one
  // request.
  await Promise.all([pull('here'), pull('film'), pull('film')])
  expect(asked()).toEqual(['film'])
  // Sharing lasts only while a request runs, so a later call asks again.
  await pull('film')
  expect(asked()).toEqual(['film', 'film'])
})

it('has two announced files downloaded at a time, each once, as far as the settings allow', async () => {
  // Holds the resolvers of the running downloads, so that each one lasts until the test ends it.
  const ends: (() => void)[] = []
  const ask = vi.fn((_chat: string, _file: string) => new Promise<void>((end) => ends.push(end)))
  const note = vi.fn()
  watchChatFiles(contract.client, 'tea')
  show(fileEntry('1'))
  const settings = { ...DEFAULT_AUTO_DOWNLOAD, maxAgeDays: 7 }
  const stop = startNodeAutoDownload({
    chats: ['tea'],
    filesOf: nodeChatFiles,
    onChanged: onNodeFilesChanged,
    context: () => ({ settings, connection: networkKind() }),
    ask,
    note,
  })
  const rows = [
    fileEntry('1'),
    fileEntry('2'),
    fileEntry('3'),
    fileEntry('old', { createdAt: new Date(1) }),
    fileEntry('part', { partOf: '1' }),
    fileEntry('here', { state: 'complete' }),
    fileEntry('4'),
  ]
  // The second push repeats known ids. They are neither queued nor noted again, because each id is
  // remembered when first considered.
  show(...rows)
  show(...rows)
  const order = () => ask.mock.calls.map(([, file]) => file)
  // File 1 was taken at the start and file 2 fills the second slot, so 3 and 4 wait in the queue.
  expect(order()).toEqual(['1', '2'])
  // The part is passed over before any decision, and a file that is already here gives no note.
  // That leaves only the one from 1970, far beyond the 7 days.
  expect(note.mock.calls).toEqual([['old', 'too-old']])
  ends[0]!()
  await until(() => expect(order()).toEqual(['1', '2', '3']))
  // Files 2 and 3 are running and 4 is queued. Stopping empties the queue and removes the
  // listener, so neither 4 nor the new 5 is asked for.
  stop()
  ends[1]!()
  show(...rows, fileEntry('5'))
  await Promise.resolve()
  expect(order()).toEqual(['1', '2', '3'])
})

it('uploads to the node and reads from it in ranges, only while the tickets are good', async () => {
  const node = new LocalNode()
  await node.start()
  onTestFinished(() => node.stop())
  const facadeUrl = async () => node.endpoint().url
  // Only what the node answers matters here, not how it travels.
  const client = {
    command: async (name: string, params: object) => {
      try {
        return { ok: true, value: await node.content.command(name, { ...params }) }
      } catch (error) {
        // The helpers expect a refusal as an answer, not as a rejection, so an error from the node
        // is turned into one.
        return { ok: false, code: 'not-found', message: String(error) }
      }
    },
  } as unknown as NodeClient
  const context = { facade: () => client, facadeUrl }
  node.content.setAnswer('file.download', () => ({}))
  node.content.setAnswer('file.open', (params) => node.bytes.open(params))

  const bytes = Uint8Array.from({ length: 120 }, (_, index) => index)
  const file = new File([bytes], 'voice.webm', { type: 'audio/webm' })
  const upload = () => uploadToNode(client, async () => ({ url: (await facadeUrl())! }), file)
  // No answer is set for upload.begin yet, so the upload fails for want of a ticket. The order of
  // these lines matters.
  await expect(upload()).rejects.toThrow('не выдал билет')
  node.content.setAnswer('upload.begin', (params) => node.bytes.begin(params))
  const attachment = await upload()
  expect(attachment).toMatchObject({ name: 'voice.webm', mime: 'audio/webm', size: 120 })
  const staged = 'id' in attachment.bytes ? attachment.bytes.id : ''
  const uploaded = await fetch(node.bytes.attachmentUrl({ staged }))
  expect(new Uint8Array(await uploaded.arrayBuffer())).toEqual(bytes)

  node.content.setFile('voice', 'audio/webm', Buffer.from(bytes))
  // The refusal to open the file is caught and logged, and the caller gets undefined.
  expect(await nodeFileUrl(context, 'unknown', 'tea')).toBeUndefined()
  // The declared type must not become the last one of such a list.
  const mime = 'application/pdf;,text/html'
  node.content.setFile('page', mime, Buffer.from('<script>'))
  // The blob takes its type from this row, not from the response. A complete row also spares the
  // download request.
  seedNodeFileRows('tea', [fileEntry('page', { mime, state: 'complete' })])
  expect((await nodeFileBytes(context, 'tea', 'page'))?.type).toBe(mime)

  const address = await nodeFileUrl(context, 'voice', 'tea')
  const reader = httpRangeReader(address!, 120)
  // The range is cut at the file's size: 100 + 50 becomes 120, so bytes 100 to 119 are requested
  // and 20 come back.
  expect(await reader.read(100, 50)).toEqual(bytes.slice(100))
  expect(await reader.read(3, 2)).toEqual(bytes.slice(3, 5))
  // An offset at the end gives an empty array without a request.
  expect(await reader.read(120, 1)).toHaveLength(0)

  node.content.setAnswer('upload.begin', (params) => {
    const ticket = node.bytes.begin(params)
    node.bytes.expireTickets()
    return ticket
  })
  // The new answer has not run yet, so the reader's ticket still works. The upload below sets it
  // off, and after that both the upload and the reader are refused.
  await expect(reader.read(0, 1)).resolves.toHaveLength(1)
  await expect(upload()).rejects.toThrow('HTTP 403')
  await expect(reader.read(0, 1)).rejects.toThrow('HTTP 403')

  const isLost = () => nodeMediaDeps(context).isStreamLost!(address!)
  // Only the origin of the address is compared, so an expired ticket does not count as a lost
  // stream.
  expect(await isLost()).toBe(false)
  await node.stop()
  expect(await isLost()).toBe(false)
  await node.start()
  // The restarted node has another origin, which the old address no longer starts with.
  expect(await isLost()).toBe(true)
})
