import { expect } from 'vitest'
import { until } from '../support/until'
import { setUpTwoUserChat, test, type Visitor } from './support/screens'

declare global {
  /** The tracks that the page has opened, and how late (ms) it gets them. */
  var openedTracks: MediaStreamTrack[]
  var deviceDelay: number
}

/** Runs before the app's own scripts. */
function watchDevices(): void {
  globalThis.openedTracks = []
  globalThis.deviceDelay = 0
  const devices = navigator.mediaDevices
  const open = devices.getUserMedia.bind(devices)
  devices.getUserMedia = async (constraints) => {
    const stream = await open(constraints)
    openedTracks.push(...stream.getTracks())
    await new Promise((resolve) => setTimeout(resolve, deviceDelay))
    return stream
  }
}

const liveTracks = ({ page }: Visitor) =>
  page.evaluate(() => openedTracks.filter(({ readyState }) => readyState === 'live').length)

const delayDevices = ({ page }: Visitor, ms: number) =>
  page.evaluate((delay) => void (deviceDelay = delay), ms)

/** Presses the record button, runs `whilePressed`, and releases the button. */
async function hold({ page, see }: Visitor, whilePressed: () => Promise<unknown>): Promise<void> {
  await see('mic-button').hover()
  await page.mouse.down()
  await whilePressed()
  await page.mouse.up()
}

async function slideUp({ page, see }: Visitor): Promise<void> {
  const { x, y } = (await see('mic-button').boundingBox())!
  await page.mouse.move(x + 20, y - 80, { steps: 3 })
}

test('sends what was recorded, and never leaves a microphone or camera on', async ({ visitor }) => {
  const { anna, boris, both } = await setUpTwoUserChat(visitor)
  for (const { context, page, see } of both) {
    await context.grantPermissions(['microphone', 'camera'])
    await page.addInitScript(watchDevices)
    await page.reload()
    await see('mic-button').waitFor()
  }
  const isRecording = () => until(async () => expect(await liveTracks(boris)).toBeGreaterThan(0))
  const isQuiet = (who = boris) => until(async () => expect(await liveTracks(who)).toBe(0))

  // The chat list covers a phone's composer.
  await anna.see('mic-button').press('Enter')
  await anna
    .see('voice-timer')
    .getByText(/[1-9]$/)
    .waitFor()
  await anna.see('chat-back').click()
  await isQuiet(anna)
  await anna.choose('Tea')
  await anna.see('voice-recording-overlay').getByText('Ready to send').waitFor()
  await anna.see('voice-cancel-btn').click()

  // Two taps while the microphone opens slowly change the mode twice. Only the hold is sent.
  await delayDevices(boris, 800)
  await boris.tap(boris.see('mic-button'))
  await boris.tap(boris.see('mic-button'))
  await hold(boris, async () => {
    await boris.see('voice-recording-overlay').waitFor()
    await anna.see('activity-indicator').getByText('Boris is recording a voice message').waitFor()
    await boris.page.waitForTimeout(600)
  })
  await anna.see('file-message').waitFor()
  await isQuiet()

  // A locked recording goes on in another chat, and the browser asks before it closes the page.
  // Leaving for the settings ends it, but keeps it.
  await hold(boris, async () => {
    await boris.see('voice-recording-overlay').waitFor()
    await slideUp(boris)
  })
  await boris.createChat('Work')
  await isRecording()
  const question = boris.page.waitForEvent('dialog')
  await boris.page.close({ runBeforeUnload: true })
  await (await question).dismiss()
  await boris.see('voice-stop-btn').waitFor()
  await boris.see('sidebar-tab-settings').click()
  await isQuiet()

  await boris.see('sidebar-tab-chats').click()
  await boris.see('voice-recording-overlay').getByText('Ready to send').waitFor()
  await boris.see('voice-cancel-btn').click()

  // A camera that opens after the user has cancelled is closed again.
  await boris.choose('Tea')
  await boris.tap(boris.see('mic-button'))
  await hold(boris, async () => {
    await boris.see('video-note-overlay').waitFor()
    await slideUp(boris)
    await boris.see('video-note-flip-btn').waitFor()
  })
  await boris.see('video-note-flip-btn').click()
  await boris.see('video-note-cancel-btn').click()
  await boris.page.waitForTimeout(1000)
  await isQuiet()

  await delayDevices(boris, 0)
  await hold(boris, async () => {
    await boris.see('video-note-overlay').waitFor()
    await boris
      .see('video-note-timer')
      .getByText(/0:0[1-9]/)
      .waitFor()
  })
  await anna.see('video-note').waitFor()
  expect(await anna.see('file-message').count()).toBe(2)
  await isQuiet()
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})
