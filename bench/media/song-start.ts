/*
 * Measures how long a guest's page takes from the press on a song it already holds until the song
 * sounds, against a plain page script that does the same storage and crypto work. The setup is
 * order-bound: the guest joins, the sound probe is installed and the page reloaded, the host sends
 * the songs, the guest plays each one once, and a last reload empties the page's memory. After
 * that, each measured press takes a fresh song off `songs`, while the click and sound times travel
 * through two globals in the page.
 */
import { bench } from '../bench'
import { Stage } from '../support/stage'

interface Song {
  size: number
  header: number[]
}

const SONG: Song = { size: 5_000_000, header: wavHeader(5_000_000) }
const CHUNK_BYTES = 256 * 1024
/** One for each run and for each warm-up, because the page keeps the bytes of a song it has played. */
const SONGS = Number(process.env.RUNS ?? 5) + 2

declare global {
  /** When the page's latest sound began (ms). */
  var soundedAt: number
  var pressedAt: number
}

const PRESS_LIMIT_MS = 30_000

const stage = await Stage.start({ record: false })
const host = await stage.host(1)
const { page, join } = await stage.guest(host.link)
await join()
await page.getByTestId('msg-text').waitFor()
// An init script runs only in documents loaded after it is added, so the probe needs the reload
// that follows.
await page.addInitScript(watchSounds)
await page.reload()
await page.getByTestId('msg-text').waitFor()
const songs = await host.page.evaluate(sendSongs, {
  chatId: host.chatId,
  count: SONGS,
  ...SONG,
})
await page.getByRole('log').press('End')
// One at a time, because all presses share `soundedAt` and `pressedAt`.
for (const id of songs) await pressAndListen(id)
// The songs are held from now on, but not in memory.
await page.reload()
await pressAndListen(songs.pop()!)

export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: [
    {
      name: 'press on a held song of 5 MB until it plays',
      atMost: 1.5,
      bare: () => page.evaluate(playBareSong, { ...SONG, chunkSize: CHUNK_BYTES }),
      ours: () => pressAndListen(songs.pop()!),
    },
  ],
})

async function pressAndListen(fileId: string): Promise<number> {
  const button = page.locator(`[data-file-id="${fileId}"]`).getByTestId('audio-play')
  await button.scrollIntoViewIfNeeded()
  // Without this reset, the time of an earlier song, or of `playBareSong` in the same page, would
  // end the wait below at once.
  await page.evaluate(() => (soundedAt = 0))
  await button.click()
  await page.waitForFunction(() => soundedAt > 0, undefined, { timeout: PRESS_LIMIT_MS })
  // Both times come from the page's own clock, so the round trips between Node and the browser are
  // not counted.
  return page.evaluate(() => soundedAt - pressedAt)
}

/** Notes when the page's player sounds. Its element is not in the document. */
function watchSounds(): void {
  globalThis.Audio = class extends Audio {
    constructor() {
      super()
      this.addEventListener('playing', () => (globalThis.soundedAt = performance.now()))
    }
  }
  // Capturing on the window runs this before the button's own listeners, so their work falls
  // inside the measured time.
  addEventListener('click', () => (globalThis.pressedAt = performance.now()), { capture: true })
}

/** The header of a WAV file: mono, 16 bits, 44,100 Hz. */
function wavHeader(size: number): number[] {
  const header = Buffer.alloc(44)
  header.write('RIFF____WAVEfmt ____________________data')
  // Each value is a little-endian 32-bit word, and two of them pack a pair of 16-bit fields:
  // 0x100002 is written as 02 00 10 00, which is 2 bytes per sample frame and 16 bits per sample.
  const fields = { 4: size - 8, 16: 16, 20: 0x10001, 24: 44_100, 28: 88_200, 32: 0x100002 }
  for (const [at, value] of Object.entries({ ...fields, 40: size - 44 }))
    header.writeUInt32LE(value, Number(at))
  return [...header]
}

async function sendSongs(songs: Song & { chatId: string; count: number }): Promise<string[]> {
  const ids: string[] = []
  while (ids.length < songs.count) {
    // One call of getRandomValues may fill at most 65,536 bytes, so 50,000 are drawn and repeated
    // 100 times for 5,000,000. The size must be a multiple of 50,000, or the array length is a
    // fraction and throws.
    const noise = crypto.getRandomValues(new Uint8Array(50_000))
    const samples = new Blob(Array<BlobPart>(songs.size / noise.length).fill(noise))
    const parts = [new Uint8Array(songs.header), samples.slice(songs.header.length)]
    const file = new File(parts, `${ids.length}.wav`, { type: 'audio/wav' })
    const id = await engine.service.fileService!.sendFile(songs.chatId, file)
    await engine.service.sendMessageWithFiles('', [id], songs.chatId)
    ids.push(id)
  }
  return ids
}

/** Reads, decrypts and hashes the chunks of a song, and plays them from one blob. */
async function playBareSong(song: Song & { chunkSize: number }): Promise<number> {
  const { subtle } = crypto
  const key = await subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, [
    'encrypt',
    'decrypt',
  ])
  // Three 32-bit words make the 12-byte IV. The chunk's index keeps it unique under this key, and
  // decrypting must use the same index.
  const cipher = (index: number) => ({ name: 'AES-GCM', iv: Uint32Array.of(index, 0, 0) })
  const settled = <Value>(request: IDBRequest<Value>) =>
    new Promise<Value>((done, failed) => {
      request.onsuccess = () => done(request.result)
      request.onerror = () => failed(request.error)
    })
  const opening = indexedDB.open(`bare-${Math.random()}`)
  opening.onupgradeneeded = () => opening.result.createObjectStore('chunks')
  const db = await settled(opening)
  // Opens a transaction for each request, because one would close by itself while the crypto is
  // awaited.
  const chunks = (mode: IDBTransactionMode) => db.transaction('chunks', mode).objectStore('chunks')

  const plain = new Uint8Array(song.size)
  plain.set(song.header)
  // 5,000,000 / 262,144 rounds up to 20 chunks, the last of 19,264 bytes.
  const count = Math.ceil(song.size / song.chunkSize)
  for (let index = 0; index < count; index++) {
    const part = plain.subarray(index * song.chunkSize, (index + 1) * song.chunkSize)
    const data = new Blob([await subtle.encrypt(cipher(index), key, part)])
    await settled(chunks('readwrite').put(data, index))
  }

  const start = performance.now()
  const parts: ArrayBuffer[] = []
  for (let index = 0; index < count; index++) {
    const stored = (await settled(chunks('readonly').get(index))) as Blob
    const part = await subtle.decrypt(cipher(index), key, await stored.arrayBuffer())
    await subtle.digest('SHA-256', part)
    parts.push(part)
  }
  const element = new Audio()
  element.src = URL.createObjectURL(new Blob(parts, { type: 'audio/wav' }))
  // Listens before `play` is called, so that the event cannot be missed.
  const isPlaying = new Promise((done) => element.addEventListener('playing', done))
  await element.play()
  await isPlaying
  const taken = performance.now() - start
  element.pause()
  URL.revokeObjectURL(element.src)
  db.close()
  indexedDB.deleteDatabase(db.name)
  return taken
}
