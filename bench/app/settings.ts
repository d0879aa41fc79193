/*
 * Measures the data that one changed setting costs, in kilobytes and not in time. Each run opens
 * an old account, waits until it has caught up, switches read receipts and waits for a fixed time.
 * The figure adds the bytes sent since the click to the growth of the stored files.
 */
import { sleep } from '@/base/sleep'
import { bench } from '../bench'
import { oldAccount } from '../support/old-account'
import { caughtUp, countWork } from '../support/page-work'

const CHATS = 300
/** Records leave every five seconds. */
const SENT_WITHIN_MS = 15_000

const { stage, open } = await oldAccount({ chats: CHATS, messages: CHATS })

export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: [
    {
      name: `sent for one changed setting in an account of ${CHATS} chats, with the files that each other device would fetch`,
      atMost: 8,
      unit: 'KB',
      async ours() {
        const page = await open()
        await page.addInitScript(countWork)
        await page.goto('/profile/look')
        // The page has already sent data while starting, so this total is subtracted later.
        const { bytes } = await caughtUp(page, 0)
        const fileBytes = await page.evaluate(storedFileBytes)
        await page.getByTestId('toggle-read-receipts').click()
        await sleep(SENT_WITHIN_MS)
        const sent = (await page.evaluate(() => work.bytes)) - bytes
        const fetched = (await page.evaluate(storedFileBytes)) - fileBytes
        await stage.close(page)
        // With 6,000 more bytes sent and files grown by 1,500, the figure is 7.5, just within the
        // limit of 8.
        return (sent + fetched) / 1000
      },
    },
  ],
})

/** Returns the size of all files that are stored on the device. The account's snapshots are among them. */
async function storedFileBytes(): Promise<number> {
  // The function runs inside the page, where the module's scope is out of reach, so its helper is
  // defined within it.
  const result = <Value>(request: IDBRequest<Value>) =>
    new Promise<Value>((resolve) => (request.onsuccess = () => resolve(request.result)))
  const db = await result(indexedDB.open('ChatDB'))
  const files = db.transaction('fileMetadata').objectStore('fileMetadata')
  const rows: { size: number }[] = await result(files.getAll())
  db.close()
  return rows.reduce((sum, { size }) => sum + size, 0)
}
