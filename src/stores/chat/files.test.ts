/*
 * Tests the file functions of the chat store against a fake contract, which records the commands
 * asked and the views watched, and feeds rows to those views. Two pure helpers, for the order of
 * attachments and for the sending summary, are tested from tables. The later tests keep one chat
 * open and act on a file of another, so a mix-up of the two shows in the recorded parameters.
 * `fileStorePorts` is shared by the tests, so what one fills in stays until it is replaced.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { fakeContract } from '@test/support/fakes/contract'
import { fileRow } from '@test/support/files/file-row'
import { until } from '@test/support/until'
import type { FilesToSend } from '@/client/contract/commands'
import { pickedFromFile } from '@/files/describe/picked-file'
import type { FileService } from '@/files/service/file-service'
import { fileStorePorts, type NodeFiles } from '../files/ports'
import { orderAttachments } from './attachment-order'
import { setUpFiles } from './files'
import { summarizeSendingState } from './sending-state'

// Expected names are written as `file>index:language`, where the index is the video's place in the
// new order. In the second row, film_PT-br.vtt matches Film.MKV despite the case and gets 2:pt-BR,
// while notes.fr.srt has no video and stays an ordinary file. In the third, a.en.srt goes to
// a.en.mp4, whose whole name it shares, so no language is left over.
it.each([
  ['movie.en.srt movie.mp4 movie.srt', 'movie.mp4 movie.en.srt>0:en movie.srt>0:'],
  [
    'notes.fr.srt a.jpg Film.MKV film_PT-br.vtt',
    'notes.fr.srt a.jpg Film.MKV film_PT-br.vtt>2:pt-BR',
  ],
  ['a.en.srt a.en.mp4 a.mp4', 'a.en.mp4 a.mp4 a.en.srt>0:'],
])('sends subtitles after the videos that they are named for: %s', (names, expected) => {
  // The MIME types are empty, so only the names can tell videos from subtitles.
  const ordered = orderAttachments(names.split(' ').map((name) => ({ name, mime: '' })))
  const described = ordered.map(({ file, part }) =>
    part && 'ofIndex' in part ? `${file.name}>${part.ofIndex}:${part.lang ?? ''}` : file.name,
  )
  expect(described.join(' ')).toBe(expected)
})

// A file under way is shown before finished or failed ones, and both queued and announcing appear
// as encrypting. A failed file is not counted in the batch: "failed announcing" leaves one file
// and so no totals. Once nothing is under way, a failure is shown even if a later file is done.
it.each([
  ['done queued', { fileName: '1', phase: 'encrypting', batchTotal: 2, batchCompleted: 1 }],
  ['failed announcing', { fileName: '1', phase: 'encrypting' }],
  ['done failed done', { fileName: '1', phase: 'failed' }],
  ['done done', { fileName: '1', phase: 'done', batchTotal: 2, batchCompleted: 2 }],
])('summarizes the sending rows "%s"', (phases, expected) => {
  // Each row is named by its index, so `fileName` tells which one was picked.
  const rows = phases.split(' ').map((phase, index) => ({ name: `${index}`, phase }))
  expect(summarizeSendingState(rows)).toEqual(expected)
})

it('names the format of a caption with markup, as for any other message', async () => {
  const contract = fakeContract()
  const store = setUpFiles({ contract: contract.client, openChatId: () => 'tea' })
  const photo = pickedFromFile(new File(['1'], 'a.jpg'))
  // Sent one after the other, so the recorded commands keep the order of the captions.
  for (const caption of ['**Our** tea', 'Our tea']) await store.sendFiles([photo], caption)
  const formats = contract.asked.map(({ params }) => (params as FilesToSend).format)
  expect(formats).toEqual(['md', undefined])
})

describe('with a file of another chat than the open one', () => {
  function setUp() {
    const contract = fakeContract()
    // The status "none" keeps `ensureFileHere` from returning early, as it would for a complete
    // file.
    const service: Pick<FileService, 'getFileMetadata' | 'ensureFile'> = {
      getFileMetadata: vi
        .fn()
        .mockResolvedValue(fileRow({ id: 'film', chatId: 'tea', downloadStatus: 'none' })),
      ensureFile: vi.fn(),
    }
    fileStorePorts.fill({ whenFileService: async () => service as FileService })
    const store = setUpFiles({ contract: contract.client, openChatId: () => 'work' })
    return { contract, service, store }
  }

  it("downloads, edits and deletes it in the file's own chat", async () => {
    const { contract, service, store } = setUp()
    const film = { id: 'film', chatId: 'tea' }
    // Without node files the download goes to the file service, so it adds nothing to the commands
    // checked below.
    await store.ensureFileHere('film', 'tea')
    // The title is trimmed to "Rain", and the artist is dropped because nothing but a space is in
    // it.
    await store.editFileInfo(film, { title: ' Rain ', artist: ' ' })
    await store.deleteFile(film)
    expect(service.ensureFile).toHaveBeenCalledWith('film', 'tea', undefined, undefined)
    expect(contract.asked.map(({ params }) => params)).toEqual([
      { chat: 'tea', file: 'film', info: [{ t: 'user', v: { title: 'Rain' } }] },
      { chat: 'tea', file: 'film' },
    ])
  })

  it.each([
    ['done', ['file.send', 'file.info']],
    ['failed', ['file.send']],
  ])('links subtitles to it only once they are sent: %s', async (phase, commands) => {
    const { contract, store } = setUp()
    const row = { id: 'part', chatId: 'tea', name: 'a.srt', size: 1, bytesSealed: 0 }
    contract.answer('file.send', () => ({ fileIds: ['part'] }))
    // The unfinished row has to be there before the call: a file without a row counts as sent, and
    // the link would follow at once.
    contract.push('sending', { chatId: 'tea', sending: [{ ...row, phase: 'encrypting' }] })
    const subtitles = pickedFromFile(new File(['1'], 'a.srt'))
    const answer = store.attachPartTo('tea', 'film', subtitles, { kind: 'subtitles' })
    // Once tea is watched, the part has been accepted and its outcome is awaited. Only file.send
    // may have been asked by then.
    await until(() => expect(contract.watched('sending')).toContainEqual({ chat: 'tea' }))
    expect(contract.asked).toHaveLength(1)

    contract.push('sending', { chatId: 'tea', sending: [{ ...row, phase }] })
    // The failed row carries no error text, which becomes an empty string. That still counts as a
    // failure, because only a missing error means success.
    expect((await answer).ok).toBe(phase === 'done')
    expect(contract.asked.map(({ name }) => name)).toEqual(commands)
    // The watch on tea ends with the outcome. The one left follows the open chat's progress.
    expect(contract.watched('sending')).toEqual([{ chat: 'work' }])
  })

  it('keeps the parts that it has when a local node holds it and its chat is not open', async () => {
    const { contract, store } = setUp()
    const english = { k: 'subtitles', id: 'english', lang: 'en' }
    const film = fileRow({ id: 'film', chatId: 'tea', info: [{ t: 'chat', v: {}, r: [english] }] })
    // A part for an earlier file is attached without `prepare`, so these two methods are enough.
    const node: Pick<NodeFiles, 'find' | 'attach'> = {
      // Answers only for the right pair, so a lookup in the open chat would find nothing.
      find: async (id, chatId) => (id === 'film' && chatId === 'tea' ? film : undefined),
      attach: async ({ name, mime, size }) => ({
        name,
        mime,
        size,
        bytes: { kind: 'staged', id: '1' },
      }),
    }
    fileStorePorts.fill({ nodeFiles: node as NodeFiles })
    // Later tests would otherwise go through this node.
    onTestFinished(() => fileStorePorts.fill({ nodeFiles: null }))
    contract.answer('file.send', () => ({ fileIds: ['spanish'] }))
    // No rows means that the part has been sent.
    contract.push('sending', { chatId: 'tea', sending: [] })
    const sound = pickedFromFile(new File(['1'], 'es.opus'))
    const part = { kind: 'audio', lang: 'es' }
    expect(await store.attachPartTo('tea', 'film', sound, part)).toMatchObject({ ok: true })
    const spanish = { k: 'audio', id: 'spanish', lang: 'es' }
    // The new list replaces the old one, so the English link must be repeated ahead of the Spanish
    // one.
    expect(contract.asked.at(-1)?.params).toMatchObject({ info: [{ r: [english, spanish] }] })

    // Nobody knows which parts such a file has.
    expect(await store.attachPartTo('tea', 'gone', sound, part)).toMatchObject({ ok: false })
    // Both commands come from the first call: the second is refused before anything is sent.
    expect(contract.asked).toHaveLength(2)
  })
})
