/*
 * Checks how files are drawn inside messages, and that a late file does not move what the reader
 * is looking at. One group of files covers the choice between a picture and a card. The other
 * tests announce a photo in a message first and send its bytes later, at a moment they choose, and
 * then compare the reader's view before and after. Their pauses matter: a photo that comes soon
 * after its message is treated differently from a late one.
 */
import { readFileSync } from 'node:fs'
import { expect } from 'vitest'
import { sleep } from '@/base/sleep'
import { until } from '../support/until'
import { rowsInView, setUpTwoUserChat, test, type Visitor } from './support/screens'

/**
 * The path is relative to the working directory, so the tests have to run from the project's root.
 */
const fixture = (name: string) => readFileSync(`test/fixtures/media/${name}`)

/** A valid GIF of 43 bytes that declares 16,000 pixels a side. */
const HUGE_GIF =
  '474946383961803e803e800000000000ffffff21f90401000000002c00000000010001000002024401003b'

/** For longer than this, a photo may follow its message without being held back as a card. */
const JUST_ARRIVED_MS = 600

/**
 * The order matters, because the list of expected bodies below follows it. U+202E turns the
 * direction of the text after it, so the last name would be displayed as "notestxt.png" if the
 * character were kept.
 */
const FILES = [
  ['clear.png', 'image/png', fixture('transparent.png')],
  ['huge.gif', 'image/gif', Buffer.from(HUGE_GIF, 'hex')],
  ['drawing.svg', 'image/svg+xml', Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"/>')],
  ['broken.jpg', 'image/jpeg', Buffer.from('no picture')],
  ['notes\u202Egnp.txt', 'text/plain', Buffer.from('Tea at five')],
] as const

/** Sends a message whose photo follows once the returned function is called. */
async function announcePhoto(sender: Visitor, reader: Visitor, text: string) {
  // The id is chosen before the file exists. The message refers to it first, and `sendFile` later
  // uses the same id, which joins the two.
  const id = crypto.randomUUID()
  await sender.withEngine(
    ({ chat, id, text }) => engine.service.sendMessageWithFiles(text, [id], chat),
    { id, text },
  )
  const photo = reader.message(text).getByTestId('file-message')
  // The reader must have drawn the message without its photo before the caller gets `send`, or the
  // photo would not count as following it.
  await photo.getByText('Loading...').waitFor()
  const send = () =>
    sender.withEngine(
      ({ chat, id, bytes }) => {
        const file = new File([new Uint8Array(bytes)], 'photo.jpg', { type: 'image/jpeg' })
        return engine.service.fileService!.sendFile(chat, file, { fileId: id })
      },
      { id, bytes: [...fixture('photo.jpg')] },
    )
  return { photo, send }
}

test('draws safe pictures, gives other files a card, and lists them in the drawer', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  // The buffers become plain arrays of numbers, which can be passed to the page.
  const files = FILES.map(([name, mime, bytes]) => ({ name, mime, bytes: [...bytes] }))
  await anna.withEngine(
    async ({ chat, files }) => {
      const { fileService } = engine.service
      const ids: string[] = []
      for (const { name, mime, bytes } of files) {
        // The name and type are set afterwards, so that the sender makes no thumbnail.
        const id = await fileService!.sendFile(chat, new File([new Uint8Array(bytes)], 'plain.bin'))
        await engine.db.fileMetadata.update(id, { name, mime })
        // The message has to use the id returned here, since this announcement is made after the
        // name and type were changed.
        ids.push(await fileService!.reannounceFile(id, chat, chat))
      }
      await engine.service.sendMessageWithFiles('Look', ids, chat)
    },
    { files },
  )

  const cards = boris.message('Look').getByTestId('file-message')
  const notes = cards.filter({ hasText: 'notesgnp.txt' })
  const reason = notes.getByText('This kind of file is not downloaded automatically')
  await reason.waitFor()
  // The reason must also be shown after a reload, so it cannot depend on what the page held in
  // memory.
  await boris.page.reload()
  await reason.waitFor()
  await boris.see('download-all').click()
  await boris.see('file-checkerboard').waitFor()
  await until(async () => expect(await cards.getByTestId('file-share').count()).toBe(4))

  await notes.click({ button: 'right' })
  // The wait starts before the click, because a download that begins at once would otherwise be
  // missed.
  const saving = boris.page.waitForEvent('download')
  await boris.see('context-menu-file-save').click()
  expect(readFileSync(await (await saving).path(), 'utf8')).toBe('Tea at five')
  // Only the first file is drawn as a picture. Three others also declare an image type but still
  // end up as cards, so the type alone does not decide.
  const bodies = await cards.evaluateAll((all) => all.map(({ dataset }) => dataset.body))
  expect(bodies).toEqual(['picture', 'card', 'card', 'card', 'card'])

  // The viewer opens over the chat, so the search has to make way for it.
  await boris.see('message-input').press('Control+f')
  await boris.see('chat-menu').click()
  await boris.see('chat-menu-view-media').click()
  await until(async () => expect(await boris.see('media-tile').count()).toBe(4))
  await boris.see('media-tile').first().click()
  await boris.see('image-lightbox').waitFor()
  expect(boris.complaints).toEqual([])
})

test('keeps the rows in place when a photo or the code that draws it arrives after its message, except at the newest', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  await anna.sendNumbers(1, 20)
  await boris.see('back-to-latest').click()
  await boris.message('20').waitFor()

  // First the exception: Boris is at the newest message, so even a late photo is drawn at once.
  const first = await announcePhoto(anna, boris, 'Here')
  await sleep(JUST_ARRIVED_MS)
  await first.send()
  await first.photo.getByTestId('file-thumbnail').waitFor()

  const { photo, send } = await announcePhoto(anna, boris, 'Look')
  // These messages put the photo above the newest row. Boris then goes to the bottom and 100
  // pixels up, so he is no longer at the newest.
  await anna.sendNumbers(21, 24)
  await boris.message('24').waitFor()
  await boris.scroll(5000)
  await boris.scroll(-100)
  // Only the top of each row in view is compared, so a change in height shows up as a shift of the
  // rows around it.
  const places = async () => (await rowsInView(boris)).map(([, , top]) => top)
  const before = await places()
  await sleep(JUST_ARRIVED_MS)
  await send()
  // The name shows that the photo has arrived, and the equal places show that it was held back as
  // a card.
  await photo.getByText('photo.jpg').waitFor()
  expect(await places()).toEqual(before)

  // Scrolling far away and back takes the row out of view, after which the thumbnail may take the
  // card's place.
  await boris.scroll(-5000)
  await boris.scroll(5000)
  await photo.getByTestId('file-thumbnail').waitFor()

  // The thumbnail may have changed the layout, so the reload is measured against new positions.
  const drawn = await places()
  let sendCode = () => {}
  // The request for the drawing code hangs until `sendCode` is called. The route has to be set
  // before the reload, which makes that request.
  const codeArrives = new Promise<void>((resolve) => (sendCode = resolve))
  await boris.page.route(/FileSlots/, (route) => codeArrives.then(() => route.continue()))
  await boris.page.reload()
  await boris.message('Look').getByTestId('awaited-files').waitFor()
  // The placeholder must take up the same space as the drawn photo, both before and after the code
  // arrives.
  await until(async () => expect(await places()).toEqual(drawn))
  sendCode()
  await photo.getByTestId('file-thumbnail').waitFor()
  expect(await places()).toEqual(drawn)
})

test('shows a photo that arrived late once the user comes back from the chat list of a phone', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  await boris.sendNumbers(1, 12)
  await anna.message('12').waitFor()
  const { photo, send } = await announcePhoto(boris, anna, 'Look')
  await boris.sendNumbers(13, 16)
  await anna.message('16').waitFor()
  // Anna ends up 150 pixels above the newest message, so the late photo must not be drawn while
  // she is reading there.
  await anna.scroll(5000)
  await anna.scroll(-150)
  await sleep(JUST_ARRIVED_MS)
  await send()
  await photo.getByText('photo.jpg').waitFor()

  // This opens the chat list first.
  await anna.choose('Tea')
  await photo.getByTestId('file-thumbnail').waitFor()
})
