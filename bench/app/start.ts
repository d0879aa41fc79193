import type { Page } from 'playwright'
import { sleep } from '@/base/sleep'
import { bench } from '../bench'
import { type OldAccount, oldAccount, OWNER } from '../support/old-account'

/** SCALE=0.1 measures a tenth of the account, which is soon grown. The limits are for the whole. */
const SCALE = Number(process.env.SCALE ?? 1)
const CHATS = 300 * SCALE
const MESSAGES = 200_000 * SCALE
const BREAK_MS = 10_000
/** The account has caught up once it has neither sent nor read anything for this long. */
const QUIET_MS = 5000

declare global {
  /** What the page has sent and read since it was opened. `at` is the time of the last of it. */
  var work: { bytes: number; rows: number; at: number }
}

const whole = await oldAccount({ chats: CHATS, messages: MESSAGES })
const half = await oldAccount({ chats: CHATS / 2, messages: MESSAGES / 2 })

/** What each run of the first measure has seen. The others report it. */
const seen: Awaited<ReturnType<typeof startAndBreak>>[] = []
const seenBy = (figure: (run: (typeof seen)[number]) => number) => {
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
  const start = await caughtUp(page)
  stage.relay.client(OWNER).cut({ abrupt: true, outMs: BREAK_MS })
  await sleep(BREAK_MS)
  const before = await page.evaluate(() => ({ ...work, at: performance.now() }))
  await page.waitForFunction((bytes) => work.bytes > bytes, before.bytes)
  const after = await caughtUp(page)
  await stage.close(page)
  const afterBreak = {
    ms: after.ms - before.at,
    bytes: after.bytes - before.bytes,
    rows: after.rows - before.rows,
  }
  return { start, afterBreak }
}

/** Waits until the page rests, and returns what it has done since it was opened. */
async function caughtUp(page: Page): Promise<{ ms: number; bytes: number; rows: number }> {
  const isQuiet = (quietMs: number) => performance.now() - work.at > quietMs
  await page.waitForFunction(isQuiet, QUIET_MS, { polling: 500 })
  const { at: ms, bytes, rows } = await page.evaluate(() => work)
  return { ms, bytes, rows }
}

/** Counts what the page sends to relays, and the rows that it reads from IndexedDB. */
function countWork(): void {
  globalThis.work = { bytes: 0, rows: 0, at: performance.now() }
  globalThis.WebSocket = class extends WebSocket {
    override send(frame: string) {
      work.bytes += frame.length
      work.at = performance.now()
      super.send(frame)
    }
  }
  const reads = ['get', 'getKey', 'getAll', 'getAllKeys', 'openCursor', 'openKeyCursor'] as const
  for (const source of [IDBObjectStore.prototype, IDBIndex.prototype])
    for (const name of reads) {
      const read = source[name] as (...args: unknown[]) => IDBRequest<unknown>
      Object.assign(source, {
        [name](...args: unknown[]) {
          const request = read.apply(this, args)
          request.addEventListener('success', () => {
            const { result } = request
            work.rows += Array.isArray(result) ? result.length : Number(Boolean(result))
            work.at = performance.now()
          })
          return request
        },
      })
    }
}
