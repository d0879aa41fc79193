/*
 * Runs real chat clients against each other and checks what becomes of files: queueing, upload,
 * ordering of their messages, forwarding, download, deletion, and recovery after a closed page or
 * a full disk. Sending mostly goes through the client contract, while assertions read the other
 * side's database rows, so most steps wait by polling until a row or message has the expected
 * shape. Faults are injected by spying on the file service or the chunk store, or by throwing from
 * database hooks. Spies and hooks belong to one client and must be in place before the action they
 * disturb.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { contractDeps } from '@test/support/chat/contract'
import { invite, join } from '@test/support/chat/joining'
import {
  chatOf,
  filesOf,
  randomFile,
  sha256,
  twoMembers,
  untilRow,
} from '@test/support/files/file-members'
import { MemoryStorage } from '@test/support/memory-storage'
import { until } from '@test/support/until'
import { sleep } from '@/base/sleep'
import type { FilesToSend } from '@/client/contract/commands'
import { LocalClient } from '@/client/local/local-client'
import { downloadLockName } from '@/files/service/file-download'
import {
  FULL_INFO_MAX_BYTES,
  fullFileInfoRef,
  partLinksOf,
  withFullFileInfoRef,
} from '@/protocol/events/file-info'
import { localStorageKeys } from '@/platform/local-storage'
import { acquireTabLock } from '@/platform/tabs/tab-locks'
import { DiskFullError, isDiskFullMessage } from '@/storage/chunk-store'
import { UNFINISHED_BATCH_PREFIX } from './files'

/**
 * The avatar is passed as a getter, so the contract reads the client's current one at the time of
 * use and not the one at construction.
 */
const contractOf = (client: ChatClient) =>
  new LocalClient(contractDeps(client.service, () => client.avatar))

/**
 * Fields in more are spread last, so a test can add a part link to an attachment or override a
 * default.
 */
const attachment = (file: File, more = {}): FilesToSend['attachments'][number] => ({
  name: file.name,
  mime: file.type,
  size: file.size,
  bytes: { kind: 'blob', blob: file },
  ...more,
})

/**
 * Turns a refused command into a thrown error, so callers can rely on ids. The ids come in the
 * order of the attachments. The answer does not wait for the upload: it arrives even while files
 * are queued or are about to fail, so later outcomes have to be polled for.
 */
async function send(client: ChatClient, params: FilesToSend): Promise<string[]> {
  const answer = await contractOf(client).command('file.send', params)
  if (!answer.ok) throw new Error(answer.message)
  return answer.value.fileIds
}

/**
 * Polls until a message with file references is stored at this client, as the failing expectation
 * makes until try again. It returns the first such message, so a test that sends several batches
 * to one chat has to read the messages itself.
 */
const messageWithFiles = (client: ChatClient, chat: string) =>
  until(async () => {
    const message = (await client.db.getChatMessages(chat)).find(({ fileRefs }) => fileRefs)
    expect(message).toBeDefined()
    return message!
  })

test('files wait while the keys are locked, and leave once they are unlocked', async () => {
  const { anna, boris, chat } = await twoMembers()
  const unlock = await anna.lockKeys()
  const ids = await send(anna, { chat, attachments: [attachment(randomFile(10))] })
  // Nothing signals that a file is not leaving, so a second of real time gives a wrongly started
  // upload the chance to show. The row must still be queued afterwards.
  await sleep(1000)
  expect(anna.service.sendingRows.rows(chat)).toMatchObject([{ id: ids[0], phase: 'queued' }])
  await unlock()
  expect(await messageWithFiles(boris, chat)).toMatchObject({ fileRefs: ids })
})

// The three cases cover each encryption mode used here, with the unencrypted one tried on a
// channel.
test.each([
  { encryptionMode: 'basic', inviteMode: 'open' },
  { encryptionMode: 'enhanced' },
  { encryptionMode: 'none', chatType: 'channel', inviteMode: 'open' },
] as const)('files sent through the contract arrive intact in %o', async (creation) => {
  const { anna, boris, chat } = await twoMembers(creation)
  // The sizes are an empty file, a single byte, and a file large enough to be split into several
  // chunks.
  const files = [0, 1, 600_000].map((size) => randomFile(size))
  const caption = { text: '**look**', format: 'md' } as const
  const ids = await send(anna, {
    chat,
    ...caption,
    attachments: files.map((file) => attachment(file)),
  })
  expect(await messageWithFiles(boris, chat)).toMatchObject({
    content: caption.text,
    format: caption.format,
    fileRefs: ids,
  })

  for (const [index, file] of ids.entries()) {
    // The message and the file rows reach Boris independently, so a download may be asked for only
    // after the row is there.
    await untilRow(boris, file)
    expect(await contractOf(boris).command('file.download', { chat, file })).toMatchObject({
      ok: true,
    })
    // An ok answer to the command is not proof of a finished download. The row has to become
    // complete with its active marker cleared before the chunks can be assembled.
    const row = await untilRow(boris, file, {
      downloadStatus: 'complete',
      downloadActive: undefined,
    })
    expect(await sha256(await filesOf(boris).assembleAndDecrypt(row))).toBe(
      await sha256(files[index]!),
    )
  }
})

test('a batch has ended once its message is stored, although it is not sent yet', async () => {
  const { anna, chat } = await twoMembers()
  const { sendingRows, state } = anna.service
  // The listener is attached before sending, so the event cannot be missed. The microtask lets the
  // synchronous work around the event finish and then reads the phases at once, which leaves no
  // time for a network round trip. A promise settles once, so later messages do not alter the
  // result.
  const phases = new Promise((resolve) =>
    state.eventStore.on('MESSAGE_CREATED', () =>
      queueMicrotask(() => resolve(sendingRows.rows(chat).map(({ phase }) => phase))),
    ),
  )
  await send(anna, { chat, attachments: [attachment(randomFile(10))] })
  expect(await phases).toEqual(['done'])
})

test('the messages of two batches keep their order, although the second is ready first', async () => {
  const { anna, boris, chat } = await twoMembers()
  const batch = (text: string, sizes: number[]) =>
    send(anna, { chat, text, attachments: sizes.map((size) => attachment(randomFile(size))) })
  // 1.8 MB in three files against 10 bytes: the second batch is ready long before the first, and
  // send returns without waiting, so both are under way together.
  await batch('first', [600_000, 600_000, 600_000])
  await batch('second', [10])
  await until(async () => {
    const texts = (await boris.db.getChatMessages(chat)).flatMap(({ fileRefs, content }) =>
      fileRefs ? content : [],
    )
    // Until both messages have arrived the lists differ and polling goes on. Arrival in the wrong
    // order would never match and ends in a timeout.
    expect(texts).toEqual(['first', 'second'])
  })
})

// With 0 ms of preparation the files' message keeps the place it had when sending began, above the
// text. With 120,000 ms it is placed below, so the limit between the two lies somewhere under two
// minutes.
test.each([
  ['above the text written meanwhile', 0, ['Photos', 'Look']],
  ['below it if they took long', 120_000, ['Look', 'Photos']],
])('the message of files stands %s', async (_, preparationMs, order) => {
  const { anna, boris, chat } = await twoMembers()
  onTestFinished(() => void vi.useRealTimers())
  // The real method is taken before the spy replaces it, so the wrapper can pass the call on.
  const sendFile = filesOf(anna).sendFile.bind(filesOf(anna))
  vi.spyOn(filesOf(anna), 'sendFile').mockImplementationOnce(async (...args) => {
    // The text is sent after the batch has begun but before its file is uploaded, which makes the
    // two messages compete for their place.
    await anna.service.sendMessage('Look', chat)
    // Just Date is replaced, so the timers behind polling and the network keep running while the
    // clock appears to have jumped ahead by the preparation time.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + preparationMs })
    return sendFile(...args)
  })
  await send(anna, { chat, text: 'Photos', attachments: [attachment(randomFile(10))] })
  await messageWithFiles(boris, chat)
  // Sender and recipient are both checked, because the order must not depend on whose database is
  // read.
  for (const { db } of [anna, boris]) {
    const rows = await db.getChatMessages(chat)
    const texts = rows.flatMap(({ type, content }) => (type === 'text' ? content : []))
    expect(texts).toEqual(order)
  }
})

test.each([
  ['the next page starts', false],
  ['the user comes to another tab', true],
])('deletes the files of a batch during which the page was closed once %s', async (_, isOpen) => {
  // The note about an unfinished batch lives in localStorage, so each case gets an empty storage
  // of its own that also survives the restart of the client.
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  const { anna, boris, chat } = await twoMembers()
  const sendFile = filesOf(anna).sendFile.bind(filesOf(anna))
  // The upload of the slow file never settles. The batch therefore stays unfinished with one file
  // already delivered, which is the state a closed page leaves behind.
  vi.spyOn(filesOf(anna), 'sendFile').mockImplementation((...args) =>
    args[1].name === 'slow' ? new Promise(() => {}) : sendFile(...args),
  )
  const files = ['quick', 'slow'].map((name) => attachment(randomFile(10, name)))
  const [quick = ''] = await send(anna, { chat, attachments: files })
  await untilRow(boris, quick)
  // The lock of the page that wrote the note is only released when a real page closes.
  const [key = ''] = localStorageKeys(UNFINISHED_BATCH_PREFIX)
  // Copying the note to another key with the same prefix stands for a note whose page is gone,
  // since the lock taken for the original key is still held in this process.
  const close = () => localStorage.setItem(`${key}-closed`, localStorage.getItem(key)!)
  // Stands in for the window. It has to be installed before the restart, so that listeners added
  // by the restarted client land on it and the focus event below reaches them.
  const other = new EventTarget()
  vi.stubGlobal('addEventListener', other.addEventListener.bind(other))
  // Closing before the restart lets the new page find the note as it starts. Closing after it
  // means that start-up has passed, and the return to the tab has to trigger the cleanup.
  if (!isOpen) close()
  await anna.restart()
  if (isOpen) close()
  other.dispatchEvent(new Event('focus'))
  await untilRow(boris, quick, { isDeleted: true })
})

test('deletes the files of a message if the page is closed as the message disappears', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  const { anna, boris, chat } = await twoMembers()
  const [photo = ''] = await send(anna, { chat, attachments: [attachment(randomFile(10))] })
  const { id } = await messageWithFiles(boris, chat)
  // The deletion of the file never completes in the first run, so the work can be finished by the
  // restarted client alone.
  vi.spyOn(filesOf(anna), 'sendFileDeleted').mockReturnValue(new Promise(() => {}))
  // The note is copied at the very moment the message disappears. It must therefore be written
  // before this event: a note stored later would not be copied, and the photo would stay at Boris.
  const closed = new Promise<void>((resolve) =>
    anna.service.state.eventStore.on('MESSAGE_DELETED', () => {
      // The lock of the page that wrote the note is only released when a real page closes.
      for (const key of localStorageKeys(UNFINISHED_BATCH_PREFIX))
        localStorage.setItem(`${key}-closed`, localStorage.getItem(key)!)
      resolve()
    }),
  )
  // Not awaited, because the call may hang on the file deletion that never settles.
  void anna.service.deleteMessage(id)
  await closed
  await anna.restart()
  await untilRow(boris, photo, { isDeleted: true })
})

test('a batch links its parts, and a later member gets them and the edited tags from a holder', async () => {
  const { relay, anna, boris, chat } = await twoMembers({
    encryptionMode: 'basic',
    inviteMode: 'open',
  })
  const [film, subtitles] = [randomFile(10), randomFile(10, 'a.srt', 'Text/Plain; charset=UTF-8')]
  const part = { ofIndex: 0, role: 'subtitles', lang: 'en' }
  const [file = '', partId = ''] = await send(anna, {
    chat,
    attachments: [attachment(film), attachment(subtitles, { part })],
  })
  // The message names the film alone. The subtitles are reached through the part link in the
  // film's info, not through the message.
  expect((await messageWithFiles(boris, chat)).fileRefs).toEqual([file])
  // The edit is normalized: ' Rivers ' is stored as 'Rivers', and the artist, which is blank after
  // trimming, is left out of the user block expected below.
  await filesOf(anna).editFileInfo(chat, file, { title: ' Rivers ', artist: ' ' })
  // The declared type 'Text/Plain; charset=UTF-8' is split: the bare lower-case type becomes mime,
  // and the charset moves to a declared info block.
  await untilRow(boris, partId, {
    mime: 'text/plain',
    role: 'part',
    partOf: file,
    info: [{ t: 'declared', v: { charset: 'utf-8' } }],
  })
  const info = [
    { t: 'chat', v: {}, r: [{ k: 'subtitles', id: partId, lang: 'en' }] },
    { t: 'user', v: { title: 'Rivers' } },
  ]
  await untilRow(boris, file, { info })
  // Boris must hold both files before Anna's fuse blows, as Clara is to get the bytes from a
  // holder other than the sender.
  await Promise.all([file, partId].map((id) => filesOf(boris).ensureFile(id, chat)))

  const clara = await ChatClient.named('clara', relay)
  const invitation = await invite(anna.service, anna.avatar, chat, clara.did)
  anna.fuse.blow()
  await join(clara.service, clara.avatar, invitation)
  const row = await untilRow(clara, file, { info })
  const bytes = await filesOf(clara).downloadFile(partLinksOf(row.info)[0]!.id, chat)
  expect(await sha256(bytes)).toBe(await sha256(subtitles))
})

test('a full disk fails a file and its part, leaves no chunks, and the rest of the batch goes', async () => {
  const { anna, boris, chat } = await twoMembers()
  // Finished rows are dropped after a moment, so keep the last state of each.
  const { sendingRows } = anna.service
  // A map keeps the position of a key's first insertion when its value is replaced, so the values
  // stay in the order in which rows appeared, each with its latest state. Spreading copies the
  // row, so later changes to it do not alter the record.
  const rows = new Map<string, object>()
  sendingRows.onChanged(() => {
    for (const row of sendingRows.rows(chat)) rows.set(row.id, { ...row })
  })
  const store = anna.db.fileChunks
  // The first chunk of the large file is stored and the second is refused. Later calls fall
  // through to the real method, so the last attachment has room.
  vi.spyOn(store, 'put')
    .mockImplementationOnce(store.put.bind(store))
    .mockRejectedValueOnce(new DiskFullError('h'))
  const ids = await send(anna, {
    chat,
    attachments: [
      attachment(randomFile(600_000)),
      attachment(randomFile(1), { part: { ofIndex: 0 } }),
      attachment(randomFile(1)),
    ],
  })
  // The part is only one byte and would fit, but it fails with the file it belongs to. The message
  // then goes out with the third attachment alone.
  expect((await messageWithFiles(boris, chat)).fileRefs).toEqual([ids[2]])
  expect([...rows.values()]).toMatchObject([
    { phase: 'failed', error: new DiskFullError('h').message },
    { phase: 'failed', error: 'Вложение, частью которого это является, не ушло' },
    { phase: 'done', bytesSealed: 1 },
  ])
  // The one chunk left belongs to the third file. The chunk stored for the large file before the
  // failure has been removed again.
  expect(await store.hashes()).toHaveLength(1)
})

test('a file fails if its sender is removed from the chat during the upload', async () => {
  const { anna, boris, chat } = await twoMembers()
  const files = filesOf(boris)
  const upload = files.sendFile
  // Holds the upload back until Boris's own client has seen the removal, so the membership changes
  // between accepting the file and sending it.
  vi.spyOn(files, 'sendFile').mockImplementationOnce(async (...file) => {
    await anna.service.removeParticipant(chat, boris.did)
    await until(async () => expect(await boris.members(chat)).toHaveLength(1))
    return upload(...file)
  })
  const [id] = await send(boris, { chat, attachments: [attachment(randomFile(1))] })
  await until(() =>
    expect(boris.service.sendingRows.rows(chat)).toMatchObject([{ id, phase: 'failed' }]),
  )
  expect(await boris.messages(chat)).toEqual([])
})

test('the same content reuses its chunks, and in another chat only if the user allows it', async () => {
  // The settings are handed over through a function that returns this same object, so changing the
  // field later takes effect without a new client.
  const settings = { noCrossChatDedup: false }
  const anna = await ChatClient.named('anna', undefined, {
    identity: { settings: () => settings },
  })
  const [first, second, third] = [await anna.create(), await anna.create(), await anna.create()]
  const file = randomFile(300_000)
  const chunksAfterSending = async (chat: string) => {
    await filesOf(anna).sendFile(chat, file)
    return (await anna.db.fileChunks.hashes()).length
  }
  // 300,000 bytes make two chunks. The second chat shares them while that is allowed. With sharing
  // off, the first chat still reuses its own two, and the third has to store two more, which gives
  // 2 + 2 = 4.
  expect(await chunksAfterSending(first)).toBe(2)
  expect(await chunksAfterSending(second)).toBe(2)
  settings.noCrossChatDedup = true
  expect(await chunksAfterSending(first)).toBe(2)
  expect(await chunksAfterSending(third)).toBe(4)
})

test('a forward of a file not yet held reaches the other chat, with its cover and side file', async () => {
  const { relay, anna, boris, chat } = await twoMembers()
  const clara = await ChatClient.named('clara', relay)
  const other = await chatOf([boris, clara])
  // The song's id is chosen up front, because the cover and the side file are sent first and
  // already have to refer to it.
  const [song, cover, fileId] = [randomFile(300_000), randomFile(100), 'song']
  const lyrics = [{ t: 'id3', v: { USLT: 'la'.repeat(9_000) } }]
  const json = JSON.stringify(lyrics)
  const files = filesOf(anna)
  await files.sendFile(chat, cover, { cover: { of: fileId, w: 1, h: 1 } })
  const side = await files.sendFile(chat, new File([json], 'a.json'), { part: { of: fileId } })
  await files.sendFile(chat, song, { fileId })
  await files.publishInfoBlocks(chat, fileId, withFullFileInfoRef(lyrics, side, json)!)
  await anna.service.sendMessageWithFiles('', [fileId], chat)
  const message = await messageWithFiles(boris, chat)
  // The info is published separately from the file, so Boris has to receive it before forwarding,
  // or the copy could lack the link to the side file.
  await until(async () => expect((await untilRow(boris, fileId)).info).toBeDefined())

  // With Anna paused, nobody who can be reached holds the song, so Boris forwards a file he has
  // just the description of.
  relay.client('anna').pause()
  await boris.service.sendForwardedMessage(message, other)
  const [copyId = ''] = (await messageWithFiles(clara, other)).fileRefs!
  const copy = await untilRow(clara, copyId)
  // Lack of a holder is not an error: the command answers ok and reports the download as stalled.
  expect(await contractOf(clara).command('file.download', { chat: other, file: copyId })).toEqual({
    ok: true,
    value: { file: copyId, stalled: 'waiting-holder' },
  })

  relay.client('anna').resume()
  // Clara does not ask again. The stalled download has to go on by itself once Anna is back.
  await untilRow(clara, copyId, { downloadStatus: 'complete' })
  expect(await sha256(await filesOf(clara).assembleAndDecrypt(copy))).toBe(await sha256(song))
  // The cover and the side file get copies of their own in the other chat, linked to the copy of
  // the song and not to the original.
  for (const id of [copy.coverFileId!, fullFileInfoRef(copy.info)!.id])
    await untilRow(boris, id, { chatId: other, partOf: copyId, downloadStatus: 'complete' })
  const coverCopy = await filesOf(clara).downloadFile(copy.coverFileId!, other)
  expect(await sha256(coverCopy)).toBe(await sha256(cover))
  expect(await filesOf(clara).fullFileInfo(other, copyId)).toContainEqual(lyrics[0])
})

test('does not fetch a description of any size for a song', async () => {
  const { anna, boris, chat } = await twoMembers()
  const files = filesOf(boris)
  const fileId = await files.sendFile(chat, randomFile(100))
  const part = { part: { of: fileId } }
  // One byte above the limit, the smallest size that has to be refused.
  const side = await files.sendFile(chat, randomFile(FULL_INFO_MAX_BYTES + 1, 'a.json'), part)
  const info = [{ t: 'id3', v: { TIT2: 'Song' } }]
  await files.publishInfoBlocks(chat, fileId, withFullFileInfoRef(info, side, '[]')!)
  // Both the row of the side file and the info that links to it must have arrived, so the refusal
  // below comes from the size and not from missing data.
  await untilRow(anna, side)
  await until(async () => expect((await untilRow(anna, fileId)).info).toBeDefined())

  const reading = filesOf(anna).fullFileInfo(chat, fileId)
  await expect(reading).rejects.toMatchObject({ code: 'too-large' })
  // The status none shows that the size was checked before any download began.
  await untilRow(anna, side, { downloadStatus: 'none' })
})

test('refuses to forward a file that a message names but somebody else has sent', async () => {
  const { anna, boris, chat } = await twoMembers()
  const fileId = await filesOf(boris).sendFile(chat, randomFile(100))
  await anna.service.sendMessageWithFiles('Pass this on', [fileId], chat)
  const message = await messageWithFiles(boris, chat)
  // Anna's message names a file that Boris sent. The forward is refused although Boris, who
  // forwards it, is himself the sender, because the author of the message is not. The count below
  // shows that no copy was created.
  await expect(boris.service.sendForwardedMessage(message, chat)).rejects.toThrow('unknown file')
  expect(await boris.db.fileMetadata.count()).toBe(1)
})

test('forwards what is left of a message after one of its files was deleted', async () => {
  const { anna, chat } = await twoMembers()
  const other = await anna.create()
  const files = filesOf(anna)
  const [gone = ''] = await send(anna, {
    chat,
    text: 'Photos',
    attachments: ['gone.txt', 'kept.txt'].map((name) => attachment(randomFile(10, name))),
  })
  const message = await messageWithFiles(anna, chat)
  // The message object was read before this deletion and still names both files, so the forward
  // has to look at the current state of each file.
  await files.sendFileDeleted(gone, chat)
  await anna.service.sendForwardedMessage(message, other)
  const forward = await messageWithFiles(anna, other)
  expect(forward).toMatchObject({ content: 'Photos', fileRefs: [expect.any(String)] })
  expect(await files.getFileMetadata(forward.fileRefs![0]!)).toMatchObject({ name: 'kept.txt' })
})

test('a message is not unread any more once all its files were deleted', async () => {
  const { anna, boris, chat } = await twoMembers()
  const unread = (count: number) =>
    until(async () => expect((await anna.db.chats.get(chat))?.unreadCount).toBe(count))
  const [first = '', second = ''] = await send(boris, {
    chat,
    text: '',
    attachments: ['first.txt', 'second.txt'].map((name) => attachment(randomFile(10, name))),
  })
  await unread(1)
  await filesOf(boris).sendFileDeleted(first, chat)
  await untilRow(anna, first, { isDeleted: true })
  // Recounting from the stored messages must give the same result as the running count: one
  // remaining file keeps the message unread.
  expect(await anna.service.state.readCursors.recountChat(chat)).toBe(1)
  await filesOf(boris).sendFileDeleted(second, chat)
  await unread(0)
})

test('a download that waited for another tab does not show the complete file as arriving again', async () => {
  const { anna, boris, chat } = await twoMembers()
  const file = randomFile(600_000)
  const fileId = await filesOf(anna).sendFile(chat, file)
  await untilRow(boris, fileId)
  await filesOf(boris).ensureFile(fileId, chat)

  // The test holds the download lock in the role of another tab. The file is already complete, so
  // both calls below have nothing to fetch once they get the lock.
  const release = await acquireTabLock(downloadLockName(boris.db.name, fileId))
  const changes = vi.fn<(changes: object) => void>()
  // Records each update of a file row from here on. A single change, even a brief return to an
  // active state, would make the complete file look as if it were arriving again.
  boris.db.fileMetadata.hook('updating', (each) => changes(each))
  const waiting = [
    filesOf(boris).ensureFile(fileId, chat),
    filesOf(boris).downloadFile(fileId, chat),
  ] as const
  // Neither call may settle within half a second while the lock is held.
  expect(await Promise.race([...waiting, sleep(500).then(() => 'waiting')])).toBe('waiting')
  release()
  expect(await sha256((await Promise.all(waiting))[1])).toBe(await sha256(file))
  expect(changes).not.toHaveBeenCalled()
})

test('a download that fills the disk gives up chunks until its failure can be recorded', async () => {
  const { anna, boris, chat } = await twoMembers()
  const fileId = await filesOf(anna).sendFile(chat, randomFile(600_000))
  await untilRow(boris, fileId)
  const { fileChunks, fileMetadata } = boris.db
  const put = fileChunks.put.bind(fileChunks)
  // Two chunks are stored and every later write fails, so repeated attempts cannot rescue the
  // download.
  vi.spyOn(fileChunks, 'put')
    .mockImplementationOnce(put)
    .mockImplementationOnce(put)
    .mockRejectedValue(new DiskFullError('h'))
  const erase = vi.spyOn(fileChunks, 'delete')
  // Refuses to store the error until two chunks have been deleted. Throwing in the hook makes the
  // update fail as on a full disk, so the download must free space step by step and retry its
  // record.
  fileMetadata.hook('updating', (changes) => {
    if (Reflect.get(changes, 'downloadError') && erase.mock.calls.length < 2)
      throw new DOMException('No room', 'QuotaExceededError')
  })

  await expect(filesOf(boris).ensureFile(fileId, chat)).rejects.toThrow(DiskFullError)
  // The deleted chunks must not be counted as held, hence 0 and not 2.
  expect(await fileMetadata.get(fileId)).toMatchObject({
    downloadStatus: 'none',
    downloadedChunks: 0,
    downloadError: new DiskFullError('h').message,
  })
})

test('a download fails for lack of space if only the record of its end does not fit', async () => {
  const { anna, boris, chat } = await twoMembers()
  const fileId = await filesOf(anna).sendFile(chat, randomFile(100))
  await untilRow(boris, fileId)
  const erase = vi.spyOn(boris.db.fileChunks, 'delete')
  // The bytes fit, but marking the row complete is refused until a chunk has been deleted. Giving
  // up that chunk makes room for a record, which then has to say none, as the content is no longer
  // whole.
  boris.db.fileMetadata.hook('updating', (changes) => {
    const isEnd = ['complete', 'none'].includes(Reflect.get(changes, 'downloadStatus') as string)
    if (isEnd && !erase.mock.calls.length) throw new DOMException('No room', 'QuotaExceededError')
  })

  await expect(filesOf(boris).ensureFile(fileId, chat)).rejects.toThrow(DiskFullError)
  const failed = await untilRow(boris, fileId, {
    downloadStatus: 'none',
    downloadActive: undefined,
  })
  expect(isDiskFullMessage(failed.downloadError!)).toBe(true)
  // The hook lets updates pass now that a deletion has taken place, so a second attempt succeeds
  // and clears the stored error.
  await filesOf(boris).ensureFile(fileId, chat)
  await untilRow(boris, fileId, { downloadStatus: 'complete', downloadError: undefined })
})

test('a download still reports its failure if the disk is too full to record it', async () => {
  const { anna, boris, chat } = await twoMembers()
  const fileId = await filesOf(anna).sendFile(chat, randomFile(100))
  await untilRow(boris, fileId)
  vi.spyOn(boris.db.fileChunks, 'put').mockRejectedValueOnce(new DiskFullError('h'))
  // Every update that sets an error is refused, however much space is freed. Updates without one,
  // or that clear it, still pass, which lets the later retry finish.
  const refuse = (changes: object) => {
    if (Reflect.get(changes, 'downloadError'))
      throw new DOMException('No room', 'QuotaExceededError')
  }
  boris.db.fileMetadata.hook('updating', refuse)

  await expect(filesOf(boris).ensureFile(fileId, chat)).rejects.toThrow(DiskFullError)
  // The row cannot be brought up to date and stays partial. The true end is kept by the file
  // service instead, so a reader has to consult it besides the row.
  await untilRow(boris, fileId, { downloadStatus: 'partial' })
  expect(filesOf(boris).unrecordedEndOf(fileId)).toMatchObject({
    downloadStatus: 'none',
    downloadError: new DiskFullError('h').message,
  })
  await filesOf(boris).ensureFile(fileId, chat)
  // A later success must drop the kept failure, or it would go on contradicting the row.
  expect(filesOf(boris).unrecordedEndOf(fileId)).toBeUndefined()
})
