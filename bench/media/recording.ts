/*
 * Measures voice and video recording in a guest's page: the delay from pressing the button until a
 * recorder starts, and the work done during 10 s of a video note. A script injected before the
 * app's own code notes the time of each press and of each recorder start in two globals, which the
 * test later reads. Each of the app's recordings is made by holding the real button, and is thrown
 * away at the end so that nothing is sent. The bare sides use the browser's media functions
 * directly in the same page.
 */
import { sleep } from '@/base/sleep'
import { bench } from '../bench'
import { Stage } from '../support/stage'
import { taskTimeOf } from '../support/task-time'

const MEASURED_MS = 10_000

declare global {
  // When the pointer was last pressed, on the same page clock as recordedAt, so the two can be
  // subtracted.
  var pressedAt: number
  /** When the page's latest media recorder began to record (ms). */
  var recordedAt: number
}

const stage = await Stage.start({ record: false })
const host = await stage.host(1)
const { page, join } = await stage.guest(host.link)
await page.context().grantPermissions(['microphone', 'camera'])
// An init script applies to documents loaded after this call, so it has to come before the reload.
await page.addInitScript(watchRecorders)
await join()
await page.getByTestId('msg-text').waitFor()
await page.reload()
const button = page.getByTestId('mic-button')
await button.waitFor()
// The recorders are loaded when the page is idle.
await sleep(3000)
const taskTime = await taskTimeOf(page)

export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: [
    {
      name: 'press until voice is recorded',
      atMost: 1.5,
      bare: () => page.evaluate(startBareVoice),
      ours: pressUntilRecorded,
    },
    {
      name: 'task time in 10 s of recording a video note',
      atMost: 1.5,
      bare: workOfBareNote,
      ours: workOfNote,
    },
  ],
})

// ── Voice ──

async function startBareVoice(): Promise<number> {
  const start = performance.now()
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true })
  const context = new AudioContext()
  context.createMediaStreamSource(stream).connect(new AnalyserNode(context))
  const recorder = new MediaRecorder(stream, { mimeType: 'audio/webm;codecs=opus' })
  // The listener is added before start is called, and the figure is taken before the teardown
  // below.
  await new Promise((resolve) => {
    recorder.addEventListener('start', resolve)
    recorder.start(100)
  })
  const figure = performance.now() - start
  recorder.stop()
  for (const track of stream.getTracks()) track.stop()
  await context.close()
  return figure
}

async function pressUntilRecorded(): Promise<number> {
  await chooseMode('voice')
  // A time left from an earlier recording would end the wait below at once.
  await page.evaluate(() => (recordedAt = 0))
  await button.hover()
  await page.mouse.down()
  await page.waitForFunction(() => recordedAt > 0)
  const figure = await page.evaluate(() => recordedAt - pressedAt)
  await throwAway()
  return figure
}

// ── Video notes ──

async function workOfNote(): Promise<number> {
  await chooseMode('note')
  await button.hover()
  await page.mouse.down()
  // Waits until the timer shows at least one second, so starting the camera and the recorder is
  // not part of the work measured.
  await page
    .getByTestId('video-note-timer')
    .getByText(/0:0[1-9]/)
    .waitFor()
  const work = await taskTime(MEASURED_MS)
  await throwAway()
  return work
}

async function workOfBareNote(): Promise<number> {
  const stop = await page.evaluateHandle(startBareNote)
  await sleep(1000)
  const work = await taskTime(MEASURED_MS)
  await stop.evaluate((end) => end())
  return work
}

/** Shows the camera, draws each of its frames once, and records the drawing. */
async function startBareNote() {
  const size = { width: { ideal: 720 }, height: { ideal: 720 } }
  const camera = await navigator.mediaDevices.getUserMedia({ video: size, audio: true })
  const preview = Object.assign(document.createElement('video'), { muted: true, srcObject: camera })
  preview.style.cssText = 'position: fixed; z-index: 9999; inset: 0; width: 320px; height: 320px'
  document.body.append(preview)
  await preview.play()
  const canvas = Object.assign(document.createElement('canvas'), { width: 480, height: 480 })
  const context = canvas.getContext('2d')!
  const draw = (): void => {
    // The callback fires once, so each frame asks for the next. When the camera stops, no new
    // frames come and the loop ends.
    preview.requestVideoFrameCallback(draw)
    context.drawImage(preview, 0, 0, 480, 480)
  }
  draw()
  const drawn = canvas.captureStream(30)
  // The picture comes from the canvas and the sound straight from the microphone.
  const recorded = new MediaStream([...drawn.getVideoTracks(), ...camera.getAudioTracks()])
  const mimeType = 'video/mp4'
  const recorder = new MediaRecorder(recorded, { mimeType, videoBitsPerSecond: 1_000_000 })
  recorder.start(100)
  // The recorder stops before its tracks do. The canvas tracks are stopped along with those of the
  // camera, because captureStream made them separately.
  return () => {
    recorder.stop()
    preview.remove()
    for (const track of [...camera.getTracks(), ...drawn.getTracks()]) track.stop()
  }
}

// ── Support ──

/** Runs before the app's own scripts. */
function watchRecorders(): void {
  // The browser's own class is looked up before the global is replaced, so the new class extends
  // the original and not itself.
  globalThis.MediaRecorder = class extends MediaRecorder {
    constructor(stream: MediaStream, options?: MediaRecorderOptions) {
      super(stream, options)
      this.addEventListener('start', () => (globalThis.recordedAt = performance.now()))
    }
  }
  const note = () => (globalThis.pressedAt = performance.now())
  // Capturing on the window notes the press before handlers on the button run, even if one of them
  // stops the event.
  addEventListener('pointerdown', note, { capture: true })
}

async function chooseMode(mode: 'voice' | 'note'): Promise<void> {
  // One click is taken to switch between the two modes, so the button is left alone if it is
  // already in the right one.
  if ((await button.getAttribute('data-record-mode')) !== mode) await button.click()
  await sleep(500)
}

/** Slides the pressed button to the left and lets go. */
async function throwAway(): Promise<void> {
  const { x, y } = (await button.boundingBox())!
  // Ends 150 px left of the button's left edge. The three steps produce moves along the way
  // instead of a single jump.
  await page.mouse.move(x - 150, y + 20, { steps: 3 })
  await page.mouse.up()
  await sleep(500)
}
