/*
 * Measures a guest's page in a real chat, under two loads: playing a voice message among 100 voice
 * rows, and opening a playlist of 500 tracks. The host sends the voices and writes the playlist
 * through the chat, while the file rows of the tracks are put straight into the guest's database.
 * After a reload the page is left to settle, and the measurements then share it, so each one must
 * leave it as it was. The bare sides run in the same page and draw over the app.
 */
import { sleep } from '@/base/sleep'
import { bench } from '../bench'
import { Stage } from '../support/stage'
import { taskTimeOf } from '../support/task-time'

const MEASURED_MS = 10_000
const VOICES = 100
const TRACKS = 500

const stage = await Stage.start({ record: false })
const host = await stage.host(1)
const { page, join } = await stage.guest(host.link)
await join()
await page.getByTestId('msg-text').waitFor()

await host.page.evaluate(sendVoices, { chatId: host.chatId, count: VOICES })
// nth counts from zero, so this waits until six voice rows are there, not all 100.
await page.getByTestId('voice-toggle').nth(5).waitFor()
await host.page.evaluate(writePlaylist, { chatId: host.chatId, count: TRACKS })
// The rows bypass the app, and the reload below makes it start with them in its database.
await page.evaluate(storeTracks, { chatId: host.chatId, count: TRACKS })
await page.reload()
await page.getByTestId('filter-playlists').waitFor()
await sleep(3000)
const taskTime = await taskTimeOf(page)

export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: [
    {
      name: 'task time in 10 s of voice, with 100 voice rows and the mini player',
      atMost: 2,
      bare: workOfBareVoice,
      ours: workOfVoice,
    },
    {
      name: 'opening a playlist of 500 tracks until its titles show',
      atMost: 3,
      bare: () => page.evaluate(drawBareList, { chatId: host.chatId, count: TRACKS }),
      ours: openPlaylist,
    },
  ],
})

// ── Voice ──

async function workOfVoice(): Promise<number> {
  await page.getByTestId('filter-all').click()
  await page.getByRole('log').press('End')
  const button = page.getByTestId('voice-toggle').last()
  await button.click()
  await page.getByTestId('mini-player').waitFor()
  await sleep(1000)
  const work = await taskTime(MEASURED_MS)
  // The second press stops the voice, so the next run starts from silence.
  await button.click()
  await sleep(500)
  return work
}

async function workOfBareVoice(): Promise<number> {
  // The function that startBareVoice returns lives in the page, so a handle to it is kept here and
  // called through evaluate when the time is up.
  const stop = await page.evaluateHandle(startBareVoice)
  await sleep(1000)
  const work = await taskTime(MEASURED_MS)
  await stop.evaluate((end) => end())
  return work
}

/** Plays an element. Each frame draws 66 bars, and moves one bar. */
async function startBareVoice() {
  // 30 s of sound at 8,000 one-byte samples a second, longer than the 11 s for which it is needed.
  const length = 8000 * 30
  const wav = new DataView(new ArrayBuffer(44 + length))
  const text = 'RIFF____WAVEfmt ____________________data'
  for (let at = 0; at < text.length; at++) wav.setUint8(at, text.charCodeAt(at))
  // The numbers of the WAV header by byte offset, written as little-endian 32-bit values over the
  // underscores. Two entries pack a pair of 16-bit fields: 0x10001 is PCM with one channel, and
  // 0x80001 is one byte per sample frame with 8 bits per sample.
  const fields = {
    4: 36 + length,
    16: 16,
    20: 0x10001,
    24: 8000,
    28: 8000,
    32: 0x80001,
    40: length,
  }
  for (const [at, value] of Object.entries(fields)) wav.setUint32(Number(at), value, true)
  const element = new Audio(URL.createObjectURL(new Blob([wav], { type: 'audio/wav' })))
  await element.play()

  const canvas = Object.assign(document.createElement('canvas'), { width: 200, height: 32 })
  const bar = document.createElement('div')
  canvas.style.cssText = 'position: fixed; z-index: 9999; top: 0; left: 0'
  bar.style.cssText = `${canvas.style.cssText}; width: 480px; height: 3px; background: red`
  document.body.append(canvas, bar)
  const drawing = canvas.getContext('2d')!
  let isOver = false
  const draw = (): void => {
    if (isOver) return
    requestAnimationFrame(draw)
    drawing.clearRect(0, 0, 200, 32)
    // Bars are 3 px apart, so the last begins at 195 and fits the 200 px canvas. Each is centred
    // on y = 16: bar 5 starts at 11 and is 10 high.
    for (let at = 0; at < 66; at++) drawing.fillRect(at * 3, 16 - (at % 16), 2, 2 * (at % 16))
    // The bar follows the playback position at 10 px per second.
    bar.style.transform = `translateX(${element.currentTime * 10}px)`
  }
  draw()
  return () => {
    isOver = true
    element.pause()
    canvas.remove()
    bar.remove()
  }
}

/**
 * Records a generated tone for 15 s in real time, and then sends that one recording again and
 * again, each time as a new file with its own message.
 */
async function sendVoices({ chatId, count }: { chatId: string; count: number }): Promise<void> {
  const { fileService } = engine.service
  const context = new AudioContext()
  const tone = new OscillatorNode(context)
  const target = context.createMediaStreamDestination()
  tone.connect(target)
  tone.start()
  const recorder = new MediaRecorder(target.stream)
  const pieces: Blob[] = []
  recorder.addEventListener('dataavailable', ({ data }) => pieces.push(data))
  recorder.start()
  await new Promise((later) => setTimeout(later, 15_000))
  // The recorder hands over its last data before its stop event, so pieces is complete once this
  // promise resolves. The listener must be added before stop is called.
  const isOver = new Promise((done) => recorder.addEventListener('stop', done))
  recorder.stop()
  await isOver
  // 37 and 256 have no common factor, so the 100 heights all differ: 0, 37, 74, and at index 7 the
  // sum wraps to 3.
  const wf = Array.from({ length: 100 }, (_, at) => (at * 37) % 256)
  for (let sent = 0; sent < count; sent++) {
    const file = new File(pieces, 'voice.webm', { type: 'audio/webm' })
    const id = await fileService!.sendFile(chatId, file, { voice: { dur: 15, wf } })
    await engine.service.sendMessageWithFiles('', [id], chatId)
  }
}

// ── Playlist ──

/** Returns the time from the press until the first titles are drawn. */
async function openPlaylist(): Promise<number> {
  await page.getByTestId('filter-playlists').click()
  const row = page.locator('[data-testid^=playlist-row-] [data-row]')
  await row.waitFor()
  // The clock runs inside the page, so the round trips between the test and the browser are not
  // counted.
  const taken = await row.evaluate(async (button: HTMLElement) => {
    const start = performance.now()
    button.click()
    const titles = () =>
      [...document.querySelectorAll('[data-testid^=collection-item-open-]')].filter((each) =>
        each.textContent.includes('Song'),
      )
    // A row counts once its title is there, so rows drawn before their file is loaded do not end
    // the wait.
    while (titles().length < 10) await new Promise(requestAnimationFrame)
    // An animation frame callback runs before its frame is painted, and a timeout set there
    // usually runs after it.
    await new Promise((drawn) => setTimeout(drawn))
    return performance.now() - start
  })
  // Going back leaves the page ready for the next run to press the same row.
  await page.getByTestId('playlist-view-back').click()
  await sleep(500)
  return taken
}

async function writePlaylist({ chatId, count }: { chatId: string; count: number }): Promise<void> {
  const list = { chat: chatId, name: 'x.pl.00000001' }
  const description = { r: 'l', h: 0, p: 30, w: 'm', ot: ['file'], sk: 'order' }
  await engine.client.command('collection.declare', { ...list, title: 'Songs', description })
  for (let at = 0; at < count; at++) {
    // Runs from "1001" to "5991". All have four digits, so they sort the same as text and as
    // numbers.
    const state = { o: `${100 + at}1` }
    // The id must match the one that storeTracks gives the file row, since that is where the title
    // comes from.
    const pointer = { y: 'file', i: `song-${at}` }
    await engine.client.command('collection.write', {
      ...list,
      key: `file:song-${at}`,
      pointer,
      state,
    })
  }
}

/**
 * Opens the database without a version, which takes it as it is. The app must therefore have
 * created it already.
 */
async function storeTracks({ chatId, count }: { chatId: string; count: number }): Promise<void> {
  const opening = indexedDB.open('ChatDB')
  await new Promise((done) => (opening.onsuccess = done))
  const writing = opening.result.transaction('fileMetadata', 'readwrite')
  const files = writing.objectStore('fileMetadata')
  for (let at = 0; at < count; at++)
    files.put({
      id: `song-${at}`,
      chatId,
      name: `Song ${at}.mp3`,
      mime: 'audio/mpeg',
      size: 5_000_000,
      chunks: Array.from({ length: 20 }, (_, chunk) => `${at} ${chunk}`.padEnd(64, '0')),
      downloadStatus: 'none',
      downloadedChunks: 0,
      isDeleted: false,
      createdAt: new Date(),
    })
  // The puts are not awaited one by one. The transaction completes when all of them are stored,
  // and the reload must not come sooner.
  await new Promise((done) => (writing.oncomplete = done))
  opening.result.close()
}

/** Reads the list's values and its file rows once each, and draws a plain row for each track. */
async function drawBareList({ chatId, count }: { chatId: string; count: number }): Promise<number> {
  const opening = indexedDB.open('ChatDB')
  await new Promise((done) => (opening.onsuccess = done))
  // Resolves with the request's result. A failed request would leave it pending.
  const settled = <Value>(request: IDBRequest<Value>) =>
    new Promise<Value>((done) => (request.onsuccess = () => done(request.result)))
  const start = performance.now()
  const stores = opening.result.transaction(['collectionValues', 'fileMetadata'])
  const values = await settled(stores.objectStore('collectionValues').getAll())
  const ours = values.filter((value) => value.chatId === chatId && value.name === 'x.pl.00000001')
  // Guards against timing a list that has not fully arrived from the host.
  if (ours.length !== count) throw new Error(`The playlist has ${ours.length} tracks`)
  const files = stores.objectStore('fileMetadata')
  // slice(5) removes "file:", so "file:song-7" finds the row "song-7". All reads are issued at
  // once, which keeps them within the one transaction.
  const rows = await Promise.all(ours.map(({ key }) => settled(files.get(key.slice(5)))))
  const list = document.createElement('div')
  list.style.cssText = 'position: fixed; z-index: 9999; inset: 0; overflow: auto'
  for (const { name } of rows)
    list.append(Object.assign(document.createElement('button'), { textContent: name }))
  document.body.append(list)
  // The same wait for a painted frame as in openPlaylist, so both figures end at the same point.
  await new Promise(requestAnimationFrame)
  await new Promise((drawn) => setTimeout(drawn))
  const taken = performance.now() - start
  list.remove()
  opening.result.close()
  return taken
}
