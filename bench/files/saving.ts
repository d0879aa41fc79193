import { createHash } from 'node:crypto'
import type { Download } from 'playwright'
import { bench } from '../bench'
import { watchPeakMemory } from '../support/peak-memory'
import { Stage } from '../support/stage'

const BLOCK_BYTES = 2 ** 21
const TRANSFER_LIMIT_MS = 1_800_000

const stage = await Stage.start({ record: false })
const [small, large] = [await fetchAndSave(128 * 2 ** 20), await fetchAndSave(2 ** 30)]

// A transfer takes minutes, so each size is transferred only once.
export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: [
    {
      name: 'peak memory of the page while 1 GiB is fetched by a press and saved, against 128 MiB',
      atMost: 1.5,
      unit: 'MiB',
      bare: () => small,
      ours: () => large,
    },
  ],
})

/** Returns the peak memory of a guest who fetches and saves a file through the screens. */
async function fetchAndSave(size: number): Promise<number> {
  const host = await stage.host(0)
  const { page, join } = await stage.guest(host.link)
  await join()
  await page.getByTestId('message-input').waitFor()
  await host.page.evaluate(sendFile, { chatId: host.chatId, size, blockBytes: BLOCK_BYTES })
  // The download can make the app ask for a storage budget.
  await page.addLocatorHandler(page.locator('ion-modal.show-modal'), () =>
    page.keyboard.press('Escape'),
  )

  const card = page.getByTestId('file-press')
  await card.waitFor()
  const stopWatching = await watchPeakMemory(page)
  await card.click()
  page.setDefaultTimeout(TRANSFER_LIMIT_MS)
  await card.getByText('Downloaded', { exact: true }).waitFor()
  const saving = page.waitForEvent('download')
  // The viewer opens once the file is here.
  await page.getByTestId('lightbox-doc-download').click()
  await checkSaved(await saving, size)
  const peak = stopWatching()
  await Promise.all([host.page, page].map((each) => each.context().close()))
  return peak
}

/** Sends a file that repeats three blocks, so that creating it takes no memory. */
async function sendFile(file: { chatId: string; size: number; blockBytes: number }): Promise<void> {
  const { chatId, size, blockBytes } = file
  const kinds = [0, 1, 2].map((kind) => new Blob([new Uint8Array(blockBytes).fill(kind)]))
  const blocks = Array.from({ length: size / blockBytes }, (_, at) => kinds[at % 3]!)
  await engine.service.sendFile(new File(blocks, 'data.bin'), { chatId })
}

async function checkSaved(download: Download, size: number): Promise<void> {
  const [sent, saved] = [createHash('sha256'), createHash('sha256')]
  for (let at = 0; at < size / BLOCK_BYTES; at++) sent.update(Buffer.alloc(BLOCK_BYTES, at % 3))
  for await (const piece of await download.createReadStream()) saved.update(piece)
  if (sent.digest('hex') !== saved.digest('hex')) throw new Error('The saved file differs')
}
