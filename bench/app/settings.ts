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
      name: `sent for one changed setting in an account of ${CHATS} chats`,
      atMost: 8,
      unit: 'KB',
      async ours() {
        const page = await open()
        await page.addInitScript(countWork)
        await page.goto('/profile/look')
        const { bytes } = await caughtUp(page, 0)
        await page.getByTestId('toggle-read-receipts').click()
        await sleep(SENT_WITHIN_MS)
        const sent = (await page.evaluate(() => work.bytes)) - bytes
        await stage.close(page)
        return sent / 1000
      },
    },
  ],
})
