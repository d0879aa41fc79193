import type { Page } from 'playwright'
import { ENGINE_PATH } from '@test/e2e/support/build'
import { bench } from '../bench'
import { Stage } from '../support/stage'

declare global {
  var connections: RTCPeerConnection[]
}

// Two people in one chat. Each has a second tab, which does by hand the least that a call needs.

const stage = await Stage.start()
const { link, chatId } = await stage.host(0)

async function member(): Promise<{ page: Page; bare: Page }> {
  const { page, join } = await stage.guest(link)
  await page.context().addInitScript(() => {
    globalThis.connections = []
    globalThis.RTCPeerConnection = class extends RTCPeerConnection {
      constructor(configuration?: RTCConfiguration) {
        super(configuration)
        connections.push(this)
      }
    }
  })
  await join()
  await page.getByTestId('chat-title').waitFor()
  await page.reload()
  await page.getByTestId('chat-call').waitFor()
  const bare = await page.context().newPage()
  await bare.goto(ENGINE_PATH)
  await bare.waitForFunction(() => 'engine' in globalThis)
  await bare.evaluate(() => engine.start('Boris'))
  await page.bringToFront()
  return { page, bare }
}

const [caller, callee] = [await member(), await member()]
await stage.quiet(3000)
let said = 0

const prepare = ({ bare }: typeof caller): Promise<void> =>
  bare.evaluate(async (chat) => {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true })
    await engine.service.wsAdapter.requestIceServers(chat)
    Object.assign(globalThis, { microphone: stream })
  }, chatId)

/** Waits until every connection of the page has received sound. */
const untilHeard = (page: Page): Promise<unknown> =>
  page.waitForFunction(
    async () => {
      const open = connections.filter(({ connectionState }) => connectionState === 'connected')
      const reports = await Promise.all(open.map((connection) => connection.getStats()))
      return reports.some((report) =>
        [...report.values()].some(
          (entry: RTCStats & { packetsReceived?: number }) =>
            entry.type === 'inbound-rtp' && Number(entry.packetsReceived) > 0,
        ),
      )
    },
    undefined,
    { polling: 10 },
  )

async function hangUp(): Promise<void> {
  await caller.page.getByTestId('call-leave').click()
  await callee.page.getByTestId('call-panel').waitFor({ state: 'detached' })
  await caller.page.getByTestId('call-panel').waitFor({ state: 'detached' })
}

/** Connects two pages that pass each other their descriptions once all paths are known. */
async function connectByHand(): Promise<void> {
  const describe = (page: Page, remote?: RTCSessionDescriptionInit) =>
    page.evaluate(async (offer) => {
      const connection = new RTCPeerConnection()
      const { microphone } = globalThis as unknown as { microphone: MediaStream }
      for (const track of microphone.getTracks()) connection.addTrack(track, microphone)
      if (offer) await connection.setRemoteDescription(offer)
      await connection.setLocalDescription()
      while (connection.iceGatheringState !== 'complete')
        await new Promise((resolve) =>
          connection.addEventListener('icegatheringstatechange', resolve, { once: true }),
        )
      return connection.localDescription!.toJSON() as RTCSessionDescriptionInit
    }, remote)
  const answer = await describe(callee.bare, await describe(caller.bare))
  await caller.bare.evaluate((it) => connections.at(-1)!.setRemoteDescription(it), answer)
  await Promise.all([caller.bare, callee.bare].map(untilHeard))
}

const closeByHand = () =>
  Promise.all(
    [caller, callee].map(({ bare }) =>
      bare.evaluate(() => {
        for (const connection of connections.splice(0)) connection.close()
        const { microphone } = globalThis as unknown as { microphone: MediaStream }
        for (const track of microphone.getTracks()) track.stop()
      }),
    ),
  )

export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: [
    {
      name: '"Call" until it rings, against a microphone, the servers and a message',
      atMost: 1.5,
      async bare() {
        const text = `Message ${++said}`
        const start = performance.now()
        await prepare(caller)
        await caller.page.getByTestId('message-input').fill(text)
        await caller.page.getByTestId('send-button').click()
        await callee.page.getByText(text).first().waitFor()
        const taken = performance.now() - start
        await closeByHand().catch(() => {})
        return taken
      },
      async ours() {
        const start = performance.now()
        await caller.page.getByTestId('chat-call').click()
        await callee.page.getByTestId('call-accept').waitFor()
        const taken = performance.now() - start
        await hangUp()
        return taken
      },
    },
    {
      name: '"Answer" until both hear each other, against bare connections',
      atMost: 2,
      async bare() {
        await prepare(caller)
        const start = performance.now()
        await prepare(callee)
        await connectByHand()
        const taken = performance.now() - start
        await closeByHand()
        return taken
      },
      async ours() {
        await caller.page.getByTestId('chat-call').click()
        await callee.page.getByTestId('call-accept').waitFor()
        const start = performance.now()
        await callee.page.getByTestId('call-accept').click()
        await Promise.all([caller, callee].map(({ page }) => untilHeard(page)))
        const taken = performance.now() - start
        await hangUp()
        return taken
      },
    },
  ],
})
