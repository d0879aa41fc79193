import { ENGINE_PATH } from '@test/e2e/support/build'
import { bench } from '../bench'
import { watchPeakMemory } from '../support/peak-memory'
import { Stage } from '../support/stage'

const SMALL_BYTES = 128 * 2 ** 20
const LARGE_BYTES = 2 ** 30

const stage = await Stage.start({ record: false })
const [small, large] = [await passBothWays(SMALL_BYTES), await passBothWays(LARGE_BYTES)]

// A pass takes minutes, so each size goes each way only once.
export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: (['toChat', 'toFolder'] as const).map((direction) => ({
    name: `peak memory of the page while 1 GiB goes ${direction === 'toChat' ? 'into the chat' : 'into the folder'}, against 128 MiB`,
    atMost: 1.5,
    unit: 'MiB',
    bare: () => small[direction],
    ours: () => large[direction],
  })),
})

/** Sends a file from one folder into a chat, and writes it from there into another. */
async function passBothWays(size: number) {
  const { page: first, chatId } = await stage.host(0)
  const context = first.context()
  const peaks = { toChat: 0, toFolder: 0 }
  for (const direction of ['toChat', 'toFolder'] as const) {
    // The kernel remembers a process's peak, so each direction gets a process of its own.
    const page = await context.newPage()
    await page.goto(ENGINE_PATH)
    await page.waitForFunction(() => 'engine' in globalThis)
    await page.evaluate(() => engine.start('Anna'))
    for (const other of context.pages()) if (other !== page) await other.close()
    const peak = await watchPeakMemory(page)
    await page.evaluate(syncFilm, { chatId, size, direction })
    peaks[direction] = peak()
  }
  await context.close()
  return peaks
}

async function syncFilm(film: { chatId: string; size: number; direction: 'toChat' | 'toFolder' }) {
  const { chatId, size, direction } = film
  const name = 'film.bin'
  const isFull = direction === 'toChat'
  // The folder's bytes are made up when they are read, and dropped when they are written.
  const bridge = {
    list: async () => (isFull ? [{ name, size, mtime: 1 }] : []),
    async stat() {
      if (!isFull) throw new Error('There is no such file')
      return { size, path: name, mtime: 1 }
    },
    readChunk: async (_folder: string, _name: string, offset: number, length: number) => {
      const bytes = new Uint8Array(length)
      new DataView(bytes.buffer).setFloat64(0, offset)
      return bytes
    },
    writeChunk: async () => {},
    commit: async () => {},
    discard: async () => {},
  }
  const row = await engine.db.fileMetadata.where({ chatId }).first()
  // A file without a path waits a while for it.
  if (row) await engine.db.fileMetadata.update(row.id, { createdAt: new Date(0) })
  const { uploaded, downloaded } = await engine.syncFolder(chatId, bridge as never, direction)
  if (uploaded + downloaded !== 1) throw new Error('The film did not pass')
}
