/*
 * Measures starting an old account, and catching up after a lost connection, in time, bytes sent
 * and rows read. Two accounts are grown at load, one half the size of the other, to show how the
 * time rises with size. The first measure makes the runs and keeps what they saw of the whole
 * account. The others only report from that and so must come later.
 */
import { sleep } from '@/base/sleep'
import { bench } from '../bench'
import { caughtUp, countWork } from '../support/page-work'
import { type OldAccount, oldAccount, OWNER } from '../support/old-account'

/** SCALE=0.1 measures a tenth of the account, which is soon grown. The limits are for the whole. */
const SCALE = Number(process.env.SCALE ?? 1)
/**
 * A scale of 0.1 gives 30 chats and 20,000 messages here, and 15 and 10,000 in the half account.
 */
const CHATS = 300 * SCALE
const MESSAGES = 200_000 * SCALE
const BREAK_MS = 10_000

const whole = await oldAccount({ chats: CHATS, messages: MESSAGES })
const half = await oldAccount({ chats: CHATS / 2, messages: MESSAGES / 2 })

/** What each run of the first measure has seen. The others report it. */
const seen: Awaited<ReturnType<typeof startAndBreak>>[] = []
const seenBy = (figure: (run: (typeof seen)[number]) => number) => {
  // Each reporting measure has its own position, so all of them can read the same runs from the
  // first one on. Asking for more runs than were made throws.
  let turn = 0
  return () => figure(seen[turn++]!)
}

export default bench({
  in: 'node',
  close: async () => {
    await Promise.all([whole.stage.stop(), half.stage.stop()])
  },
  measures: [
    {
      name: 'a start until caught up with nobody, against that of an account half as large',
      atMost: 2.1,
      bare: async () => (await startAndBreak(half)).start.ms,
      async ours() {
        const run = await startAndBreak(whole)
        seen.push(run)
        return run.start.ms
      },
    },
    {
      name: `that start with ${CHATS} chats and ${MESSAGES} messages`,
      atMost: 5000,
      ours: seenBy(({ start }) => start.ms),
    },
    {
      name: 'sent meanwhile',
      atMost: 500,
      unit: 'KB',
      ours: seenBy(({ start }) => start.bytes / 1000),
    },
    {
      name: 'read from the database meanwhile',
      atMost: 50_000,
      unit: 'rows',
      ours: seenBy(({ start }) => start.rows),
    },
    {
      name: 'after a break of ten seconds, from the return of the line until caught up',
      atMost: 2000,
      ours: seenBy(({ afterBreak }) => afterBreak.ms),
    },
    {
      name: 'sent meanwhile',
      atMost: 500,
      unit: 'KB',
      ours: seenBy(({ afterBreak }) => afterBreak.bytes / 1000),
    },
    {
      name: 'read from the database meanwhile',
      atMost: 50_000,
      unit: 'rows',
      ours: seenBy(({ afterBreak }) => afterBreak.rows),
    },
  ],
})

async function startAndBreak({ stage, open }: OldAccount) {
  const page = await open()
  await page.addInitScript(countWork)
  await page.goto('/')
  const start = await caughtUp(page, 0)
  // The page is offline for the same ten seconds for which the relay cuts the connection.
  await page.context().setOffline(true)
  stage.relay.client(OWNER).cut({ abrupt: true, outMs: BREAK_MS })
  await sleep(BREAK_MS)
  await page.context().setOffline(false)
  // The counters run on from the start of the page, so their state is copied here and subtracted
  // below. The clock is read inside the page as well, since after.ms is compared with it.
  const before = await page.evaluate(() => ({ ...work, at: performance.now() }))
  const after = await caughtUp(page, before.bytes)
  await stage.close(page)
  const afterBreak = {
    ms: after.ms - before.at,
    bytes: after.bytes - before.bytes,
    rows: after.rows - before.rows,
  }
  return { start, afterBreak }
}
