/*
 * Measures how much main-thread work two running downloads cause in the guest's page, with the
 * chat in front and, as the baseline, with the settings in front. The code runs in Node and drives
 * two pages: the host sends files, the guest downloads them. Setup sends 100 empty files to fill
 * the timeline, and slows the relay only after that. Each run sends two large files, starts both,
 * compares two readings of the counters and cancels the downloads.
 */
import { sleep } from '@/base/sleep'
import { bench } from '../bench'
import { Stage } from '../support/stage'

const ROWS = 100
const MEASURED_MS = 10_000
/** With the delay below, no download of this size ends while it is measured. */
const FILE_MIB = 128
const CHUNK_DELAY_MS = 1000

const stage = await Stage.start({ record: false })
const host = await stage.host(1)
const { page, join } = await stage.guest(host.link)
await join()
await page.getByTestId('msg-text').waitFor()
// A modal that appears would cover the elements to be clicked, so it is dismissed whenever it gets
// in the way of an action.
await page.addLocatorHandler(page.locator('ion-modal.show-modal'), () =>
  page.keyboard.press('Escape'),
)
const session = await page.context().newCDPSession(page)
// Thread ticks count the processor time of the thread, so time spent waiting is not part of the
// durations.
await session.send('Performance.enable', { timeDomain: 'threadTicks' })
await sendFiles(ROWS, 0)
await sleep(2000)
stage.relay.rule({ cl: 'b' }, { delay: CHUNK_DELAY_MS })

export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: [
    {
      name: `script, style and layout time in 10 s of two downloads, with ${ROWS} file rows`,
      atMost: 1.3,
      bare: () => workDuringDownloads({ isChatShown: false }),
      ours: () => workDuringDownloads({ isChatShown: true }),
    },
  ],
})

/** Sends files of random bytes, one in each message, and returns their ids. */
function sendFiles(count: number, mebibytes: number): Promise<string[]> {
  return host.page.evaluate(
    async ({ chatId, count, mebibytes }) => {
      const ids: string[] = []
      while (ids.length < count) {
        // `getRandomValues` accepts at most 65,536 bytes per call, so a file is put together from
        // 16 blocks for each MiB.
        const randomBlock = () => crypto.getRandomValues(new Uint8Array(2 ** 16))
        const file = new File(Array.from({ length: mebibytes * 16 }, randomBlock), 'data.bin')
        const id = await engine.service.fileService!.sendFile(chatId, file)
        await engine.service.sendMessageWithFiles('', [id], chatId)
        ids.push(id)
      }
      return ids
    },
    { chatId: host.chatId, count, mebibytes },
  )
}

async function workDuringDownloads({ isChatShown }: { isChatShown: boolean }): Promise<number> {
  const cards = (await sendFiles(2, FILE_MIB)).map((id) => page.locator(`[data-file-id="${id}"]`))
  // The timeline does not follow a burst of messages, and draws only the rows near its view.
  while (!(await cards[1]!.count())) await page.getByRole('log').press('End', { delay: 300 })
  for (const card of cards) await card.getByTestId('file-press').click()
  if (!isChatShown) await page.getByTestId('sidebar-tab-settings').click()
  await sleep(1000)
  const before = await workSoFar()
  await sleep(MEASURED_MS)
  const work = (await workSoFar()) - before
  // Checked after the readings, so that a run with the wrong screen in front gives an error and
  // not a figure.
  if (isChatShown !== (await page.getByRole('log').isVisible())) throw new Error('Wrong screen')
  // The file cards belong to the chat, which has to be in front again before the downloads can be
  // cancelled.
  if (!isChatShown) await page.goBack()
  for (const card of cards) await card.getByTestId('file-cancel').click({ timeout: 60_000 })
  return work
}

async function workSoFar(): Promise<number> {
  const { metrics } = await session.send('Performance.getMetrics')
  const counted = metrics.filter(({ name }) => /^(Script|RecalcStyle|Layout)Duration$/.test(name))
  // The counters are running totals in seconds, which is why the caller subtracts two readings.
  // Totals of 0.2, 0.05 and 0.05 give 300 ms.
  return 1000 * counted.reduce((seconds, { value }) => seconds + value, 0)
}
