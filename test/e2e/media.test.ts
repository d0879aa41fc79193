/*
 * Sends a photo and a video between two engines and checks files, database rows and caches
 * directly, without clicking through the interface. Boris's page is joined to a desktop shell,
 * whose disk the test can reach into. Functions given to `do` use the page's global `engine` and
 * get their values as one argument. The photo is deleted last, since the earlier steps load it
 * again and again.
 */
import { expect, onTestFinished } from 'vitest'
import { startDesktopShell } from '@dev/shell/desktop'
import { installShell } from '@dev/shell/install'
import { mediaFixture } from '../support/files/media-fixtures'
import { type EngineClient, test, until } from './support/engines'

const rowOf = (person: EngineClient, id: string) =>
  person.do((fileId) => engine.db.fileMetadata.get(fileId), id)

/**
 * Polls, because files arrive in the background. While the row does not exist yet, the comparison
 * fails and is simply tried again.
 */
const reaches = (person: EngineClient, file: string, fields: object) =>
  until(async () => expect(await rowOf(person, file)).toMatchObject(fields))

const sendFixture = (sender: EngineClient, chatId: string, fileName: string, mime: string) =>
  sender.do(
    ([chat, name, type, data]) =>
      engine.service.fileService!.sendFile(chat, new File([data], name, { type })),
    [chatId, fileName, mime, mediaFixture(fileName)] as const,
  )

test('a photo arrives unasked and stripped, and a large video streams on demand', async ({
  client,
}) => {
  const [anna, boris] = await Promise.all([client('Anna'), client('Boris')])
  const desktop = await startDesktopShell()
  onTestFinished(async () => {
    await desktop.close()
  })
  await installShell(boris.page.context(), desktop)
  await boris.open()
  const chat = await anna.create({ chatName: 'Tea', chatType: 'group', encryptionMode: 'enhanced' })
  await anna.admit(boris, chat)
  await until(async () => expect(await anna.members(chat)).toHaveLength(2))
  await boris.do(() => {
    // Videos are switched on but the limit lies below the size of the clip, so it is the size that
    // holds it back.
    engine.settings.mediaAutoDownload = { videos: { enabled: true, maxSize: 100 } }
  })

  // The photo is stored on its side, as 24 x 16.
  const photo = await sendFixture(anna, chat, 'photo.jpg', 'image/jpeg')
  // Stored as 24 x 16 and turned upright, the photo must be recorded as 16 wide and 24 high.
  await reaches(boris, photo, { downloadStatus: 'complete', width: 16, height: 24 })
  const showPhoto = () =>
    boris.do(async (id) => {
      const { url, blob, release } = (await engine.mediaCache().acquire(id))!
      const image = Object.assign(new Image(), { src: url })
      await image.decode()
      // Released only after decoding, as the image needs the address until its data is loaded.
      release()
      return { width: image.naturalWidth, hasSecrets: (await blob.text()).includes('Secret') }
    }, photo)
  expect(await showPhoto()).toEqual({ width: 16, hasSecrets: false })
  // With the chunks gone from the disk and the cache emptied, the second look at the photo can use
  // neither and has to fetch it anew.
  await desktop.disk.removeChunks((await rowOf(boris, photo))!.chunks)
  await boris.do(() => engine.mediaCache().clear())
  expect(await showPhoto()).toEqual({ width: 16, hasSecrets: false })

  const video = await sendFixture(anna, chat, 'clip.webm', 'video/webm')
  // No chunk of the video is loaded, yet its thumbnail and duration are already known.
  await reaches(boris, video, { thumb: expect.any(String), duration: 3, downloadedChunks: 0 })
  await reaches(boris, (await rowOf(boris, video))!.coverFileId!, { downloadStatus: 'complete' })
  const skipped = await boris.do(
    (chatId) =>
      new Promise((resolve) =>
        engine.client.watch('files', { chat: chatId }, ({ files }) =>
          resolve(files.map(({ autoSkip }) => autoSkip)),
        ),
      ),
    chat,
  )
  expect(skipped).toEqual(['size', undefined])
  const streamed = await boris.do(async (id) => {
    const { url } = (await engine.mediaCache().acquireForPlayback(id))!
    // Muted, because browsers may refuse to play sound without a user's gesture.
    const player = Object.assign(document.createElement('video'), { src: url, muted: true })
    await player.play()
    return { url, width: player.videoWidth }
  }, video)
  expect(streamed).toEqual({ url: expect.stringContaining('/shell/'), width: 1920 })

  await boris.do(async (fileId) => {
    // A position is stored for the photo just so that its deletion has something to clear away on
    // Boris's side.
    await engine.db.mediaPositions.put({ fileId, position: 9, duration: 0, updatedAt: new Date() })
  }, photo)
  await anna.do((params) => engine.client.command('file.delete', params), { chat, file: photo })
  await until(async () => {
    expect(await boris.do((id) => engine.mediaCache().peekUrl(id), photo)).toBeUndefined()
    expect(await boris.do(() => engine.db.mediaPositions.count())).toBe(0)
  })
})
