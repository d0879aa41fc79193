/*
 * Drives the full-screen viewer for pictures and videos in browser pages, mostly with two users
 * who share one chat. Files are sent through the engine inside the sender's page, and a person
 * then opens one from the chat and pages, zooms, plays or closes by key, touch or click. Tests
 * that open files on the receiving side first wait for the downloads they need, since a file that
 * arrives later would be missing from the viewer. Most tests end by checking that the page
 * collected no complaints.
 */
import { readFileSync } from 'node:fs'
import { expect } from 'vitest'
import type { FileMetadataRow } from '@/storage/schema'
import { mediaFixture } from '../support/files/media-fixtures'
import { until } from '../support/until'
import { accessibilityFaults } from './support/accessibility'
import { readTable } from './support/people'
import { DESKTOP, setUpTwoUserChat, test, type Visitor } from './support/screens'

/** The colours of the pictures, each of which is its name as well. */
const COLOURS = ['red', 'green', 'blue']

/** Sends a picture for each colour, in messages of their own. */
const sendPictures = (sender: Visitor) =>
  sender.withEngine(
    async ({ chat, colours }) => {
      // One picture is sent after another, so the chat holds red, green, blue in this order. The
      // paging steps rely on it: left of green is red, right of it is blue.
      for (const colour of colours) {
        const canvas = new OffscreenCanvas(800, 600)
        const context = canvas.getContext('2d')!
        context.fillStyle = colour
        context.fillRect(0, 0, 800, 600)
        const file = new File([await canvas.convertToBlob()], `${colour}.png`, {
          type: 'image/png',
        })
        // The file goes first, because the message refers to it by the id that comes back.
        const id = await engine.service.fileService!.sendFile(chat, file)
        await engine.service.sendMessageWithFiles(colour, [id], chat)
      }
    },
    { colours: COLOURS },
  )

/** The card of a film without a thumbnail parts the name from its extension. */
const fileOf = ({ page }: Visitor, name: string) =>
  page.getByRole('button', { name: new RegExp(name.replace('.', String.raw`\s*\.`)) })
const pictureOf = (person: Visitor, colour: string) => fileOf(person, `${colour}.png`)

const isShowing = (person: Visitor, colour: string) => isShowingFile(person, `${colour}.png`)
/**
 * Only the picture in front matches. Neighbours that wait beside it are found as .lightbox-peek,
 * so a preloaded picture does not end the wait too early.
 */
const isShowingFile = (person: Visitor, name: string) =>
  person.page.locator(`.lightbox-image[alt="${name}"]`).waitFor()

/** Waits for downloads: the viewer lists only what is on the device when it opens. */
const holdsFiles = ({ page }: Visitor, names: readonly string[]) =>
  until(async () => {
    const files = (await readTable(page, 'fileMetadata')) as FileMetadataRow[]
    const held = files.filter(({ downloadStatus }) => downloadStatus === 'complete')
    // Order and further files do not matter, only that each given name is among the completed
    // downloads.
    expect(held.map(({ name }) => name)).toEqual(expect.arrayContaining([...names]))
  })

test('pages, zooms and closes with the keyboard, and returns to the last picture', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const { page } = boris
  await sendPictures(anna)
  await holdsFiles(
    boris,
    COLOURS.map((colour) => `${colour}.png`),
  )
  await pictureOf(boris, 'green').press('Enter')
  await isShowing(boris, 'green')
  await boris.see('lightbox-zone-next').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])

  // The neighbour has been decoded, and must not load again when it comes to the front.
  const neighbour = await page.locator('.lightbox-peek[alt="red.png"]').elementHandle()
  // The handle stays bound to this one element. Had the viewer made a new image for red, the old
  // one would have left the document and isConnected would be false.
  await page.keyboard.press('ArrowLeft')
  await isShowing(boris, 'red')
  expect(await neighbour!.evaluate((image) => image.isConnected)).toBe(true)
  // Red is the first picture, so another step to the left must leave it in place.
  await page.keyboard.press('ArrowLeft')
  await isShowing(boris, 'red')
  await page.keyboard.type('++')
  await expect.poll(() => boris.see('lightbox-zoom-value').innerText()).toBe('150%')
  // Two steps lead from red past green to blue. The zoom of 150% belonged to red and must not
  // carry over, hence the 100% below.
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('ArrowRight')
  await isShowing(boris, 'blue')
  expect(await boris.see('lightbox-zoom-value').innerText()).toBe('100%')

  // The wait starts before the key press and is awaited afterwards, otherwise a quick download
  // could be missed.
  const saving = page.waitForEvent('download')
  await boris.see('lightbox-download').press('Enter')
  const saved = readFileSync(await (await saving).path())
  // A PNG file starts with one byte that is not text, followed by the letters PNG at positions 1
  // to 3.
  expect(saved.subarray(1, 4).toString()).toBe('PNG')

  // What arrives behind the viewer has not been read.
  await anna.say('Tea is ready')
  await until(async () => expect(await boris.texts()).toContain('Tea is ready'))
  await page.keyboard.press('Escape')
  await boris.see('image-lightbox').waitFor({ state: 'detached' })
  await pictureOf(boris, 'blue').waitFor()
  // The keys pressed in the viewer, such as the two plus signs, must not have ended up in the
  // message field.
  expect(await boris.see('message-input').inputValue()).toBe('')
  expect(boris.complaints).toEqual([])
})

test('pages by swipes and zooms by a pinch on a phone', async ({ visitor }) => {
  const { anna } = await setUpTwoUserChat(visitor)
  await sendPictures(anna)
  await pictureOf(anna, 'green').tap()
  await isShowing(anna, 'green')
  await anna.see('lightbox-zone-next').waitFor()

  // Playwright's own touchscreen only taps, so swipes and pinches are sent as raw touch events
  // over the DevTools protocol.
  const session = await anna.context.newCDPSession(anna.page)
  /** Moves fingers from their first to their second x, at the middle of the screen. */
  const move = async (...fingers: readonly (readonly [from: number, to: number])[]) => {
    // The share is the part of the way that each finger has covered. Without it the list of
    // touches is empty, as a touchEnd needs once all fingers are lifted.
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', share?: number) =>
      session.send('Input.dispatchTouchEvent', {
        type,
        touchPoints:
          share === undefined
            ? []
            : fingers.map(([from, to], id) => ({ id, x: from + (to - from) * share, y: 400 })),
      })
    await touch('touchStart', 0)
    // A finger going from 300 to 100 passes 260, 220, 180 and 140 before it reaches 100, so the
    // page sees a movement and not a jump.
    for (let step = 1; step <= 5; step++) await touch('touchMove', step / 5)
    await touch('touchEnd')
  }

  await move([300, 100])
  await isShowing(anna, 'blue')
  // Beyond the last picture there is nothing.
  await move([300, 100])
  await isShowing(anna, 'blue')
  // The fingers start 30 pixels apart and end 190 apart, more than six times as far, yet the zoom
  // is expected to stop at 500%.
  await move([180, 100], [210, 290])
  await expect.poll(() => anna.see('lightbox-zoom-value').innerText()).toBe('500%')
  // A zoomed picture follows the finger instead.
  await move([100, 300])
  await isShowing(anna, 'blue')
  // The pinch must enlarge the picture alone and leave the page at its own scale.
  expect(await anna.page.evaluate(() => visualViewport!.scale)).toBe(1)
  await anna.page.evaluate(() => document.dispatchEvent(new Event('backbutton')))
  await anna.see('image-lightbox').waitFor({ state: 'detached' })

  // A user who goes back while a picture is being prepared wants to see the list.
  await pictureOf(anna, 'red').evaluate((picture: HTMLElement) => {
    HTMLImageElement.prototype.decode = () => {
      // Only the first call goes back. Later ones get a stub that resolves at once, so the history
      // is not left a second time.
      HTMLImageElement.prototype.decode = async () => {}
      history.back()
      // The picture is ready just before the list begins to open.
      return new Promise((resolve) => {
        addEventListener('popstate', () => resolve(), { capture: true, once: true })
      })
    }
    picture.click()
  })
  // Nothing can be awaited when the viewer should stay away, so it gets two seconds in which it
  // could wrongly appear.
  await anna.page.waitForTimeout(2000)
  expect(await anna.see('image-lightbox').count()).toBe(0)
  expect(anna.complaints).toEqual([])
})

test('plays a video where it was left, and says when it cannot', async ({ visitor }) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const { page } = boris
  // The order counts: after.jpg follows the film, so the right arrow leads to it. The bytes are
  // plain arrays of numbers for the way into the page, where they become a Uint8Array again.
  const files = [
    { name: 'broken.mp4', type: 'video/mp4', bytes: [...Buffer.from('no film')] },
    { name: 'film.mp4', type: 'video/mp4', bytes: [...mediaFixture('film.mp4')] },
    { name: 'after.jpg', type: 'image/jpeg', bytes: [...mediaFixture('cover.jpg')] },
    { name: 'tune.opus', type: 'audio/ogg', bytes: [...mediaFixture('tune.opus')] },
  ]
  await anna.withEngine(
    async ({ chat, sent }) => {
      for (const { name, type, bytes } of sent) {
        const file = new File([new Uint8Array(bytes)], name, { type })
        const id = await engine.service.fileService!.sendFile(chat, file)
        await engine.service.sendMessageWithFiles(name, [id], chat)
      }
    },
    { sent: files },
  )
  const film = boris.see('lightbox-video')
  // The time is rounded down to tens, because the film runs on while it is being checked: 13.7
  // seconds count as 10, and 9.9 as 0.
  const isPlayingFrom = (seconds: number) =>
    until(async () => {
      const state = await film.evaluate((video: HTMLVideoElement) => [
        video.paused,
        Math.floor(video.currentTime / 10) * 10,
      ])
      expect(state).toEqual([false, seconds])
    })

  await holdsFiles(boris, ['after.jpg'])
  await fileOf(boris, 'film.mp4').press('Enter')
  await isPlayingFrom(0)
  // Moving to 10 seconds lets the later checks tell a resumed film from one that starts over at 0.
  await film.evaluate((video: HTMLVideoElement) => (video.currentTime = 10))
  // The arrow keys lead on once the chat's other media are listed.
  await page.locator('.lightbox-peek[alt="after.jpg"]').waitFor({ state: 'attached' })
  await page.keyboard.press('ArrowRight')
  await isShowingFile(boris, 'after.jpg')
  await page.keyboard.press('ArrowLeft')
  // Paging back shows the film paused, so it has to be started by hand before its position is
  // checked.
  await boris.see('lightbox-play').waitFor()
  await boris.see('lightbox-play').press('Enter')
  await isPlayingFrom(10)
  // This is what makes the browser show the video's controls.
  const hover = film.evaluate(
    (video) => new Promise((resolve) => video.addEventListener('pointermove', resolve)),
  )
  await boris.see('lightbox-video-gestures').hover()
  // This resolves only when the video itself has noticed the pointer, so the click that pauses it
  // comes after that.
  await hover
  await boris.see('lightbox-video-gestures').click()
  await boris.see('lightbox-play').waitFor()
  await page.keyboard.press('Escape')

  // Each start of a video pauses the song, also the second one.
  await page.reload()
  await boris.see('audio-play').click()
  const song = boris.see('mini-player-toggle')
  for (let round = 0; round < 2; round++) {
    await expect.poll(() => song.getAttribute('aria-label')).toBe('Pause')
    await fileOf(boris, 'film.mp4').press('Enter')
    // The film still starts at 10, although the viewer was closed and the page reloaded in
    // between.
    await isPlayingFrom(10)
    // The label names what a press would do, so "Play" means that the song is paused.
    expect(await song.getAttribute('aria-label')).toBe('Play')
    await page.keyboard.press('Escape')
    await boris.see('image-lightbox').waitFor({ state: 'detached' })
    // Starts the song again, so that the next round finds it playing.
    await song.click()
  }

  await fileOf(boris, 'broken.mp4').press('Enter')
  await page.getByText('This video format cannot be shown here.').waitFor()
  await boris.see('lightbox-play').waitFor()
  // The play button stays, but no video element may remain for a film that cannot be decoded.
  expect(await film.count()).toBe(0)
  expect(boris.complaints).toEqual([])
})

test('closes when the film that it shows is deleted', async ({ visitor }) => {
  const anna = await visitor('Anna', DESKTOP)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  // The id is handed out of the page, because the deletion below needs it in a separate call.
  const film = await anna.withEngine(
    async ({ chat, bytes }) => {
      const file = new File([new Uint8Array(bytes)], 'film.mp4', { type: 'video/mp4' })
      const id = await engine.service.fileService!.sendFile(chat, file)
      await engine.service.sendMessageWithFiles('film', [id], chat)
      return id
    },
    { bytes: [...mediaFixture('two-sounds.mp4')] },
  )
  await fileOf(anna, 'film.mp4').press('Enter')
  await anna.see('lightbox-video').waitFor()
  await anna.withEngine(
    ({ chat, file }) => engine.service.fileService!.sendFileDeleted(file, chat),
    { file: film },
  )
  await anna.page.getByText('File deleted').first().waitFor()
  await anna.see('image-lightbox').waitFor({ state: 'detached' })
  expect(anna.complaints).toEqual([])
})

test('says that a picture is unavailable which was deleted before the user paged to it', async ({
  visitor,
}) => {
  const anna = await visitor('Anna', DESKTOP)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  await sendPictures(anna)
  await pictureOf(anna, 'red').press('Enter')
  // The viewer must have listed the neighbours before blue is deleted, so that blue is still among
  // them when the user gets there.
  await anna.see('lightbox-zone-next').waitFor()
  await anna.withEngine(async ({ chat }) => {
    // The row is looked up by name, as sendPictures does not return the ids.
    const blue = await engine.db.fileMetadata.filter(({ name }) => name === 'blue.png').first()
    await engine.service.fileService!.sendFileDeleted(blue!.id, chat)
  }, {})
  await anna.page.keyboard.press('ArrowRight')
  await isShowing(anna, 'green')
  await anna.page.keyboard.press('ArrowRight')
  await anna.see('lightbox-current').getByText('File unavailable').waitFor()
})

test('does not say that a picture is still coming whose file is cleaned up while it is shown', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  await sendPictures(anna)
  await holdsFiles(boris, ['red.png'])
  await pictureOf(boris, 'red').press('Enter')
  await isShowing(boris, 'red')
  await boris.withEngine(() => engine.client.command('space.clear', { all: true }), {})
  // The button to fetch the file again shows that the cleanup has reached the page. Without this
  // wait, the count below could be zero merely because nothing had happened yet.
  await boris.see('file-fetch').first().waitFor({ state: 'attached' })
  expect(await boris.see('lightbox-media-progress').count()).toBe(0)
})
