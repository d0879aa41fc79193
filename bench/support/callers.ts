import type { Page } from 'playwright'
import { ENGINE_PATH } from '@test/e2e/support/build'
import type { Stage } from './stage'

declare global {
  var connections: RTCPeerConnection[]
  var microphone: MediaStream
}

/** A member of a chat, with a second tab that does by hand the least that a call needs. */
export interface Caller {
  page: Page
  bare: Page
}

export async function openCaller(stage: Stage, link: string): Promise<Caller> {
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

/** Waits until the page has received sound over so many connections. */
export const untilHears = (page: Page, count = 1): Promise<unknown> =>
  page.waitForFunction(
    async (wanted) => {
      const open = connections.filter(({ connectionState }) => connectionState === 'connected')
      const reports = await Promise.all(open.map((connection) => connection.getStats()))
      const heard = reports.filter((report) =>
        [...report.values()].some(
          (entry: RTCStats & { packetsReceived?: number }) =>
            entry.type === 'inbound-rtp' && Number(entry.packetsReceived) > 0,
        ),
      )
      return heard.length >= wanted
    },
    count,
    { polling: 10 },
  )

/** Presses "Answer" or "Join", and returns when the press was possible. */
export async function answer({ page }: Caller): Promise<number> {
  const button = page.getByTestId('call-accept')
  // The button ignores presses for a moment after it has appeared.
  await button.click({ trial: true })
  const start = performance.now()
  await button.click()
  return start
}

/** Opens the microphone and asks the relay for the servers. */
export const prepareByHand = ({ bare }: Caller, chatId: string): Promise<void> =>
  bare.evaluate(async (chat) => {
    globalThis.microphone = await navigator.mediaDevices.getUserMedia({ audio: true })
    await engine.service.wsAdapter.requestIceServers(chat)
  }, chatId)

/** Connects two bare tabs that pass each other their descriptions once all paths are known. */
export async function connectByHand(from: Caller, to: Caller): Promise<void> {
  const describe = ({ bare }: Caller, remote?: RTCSessionDescriptionInit) =>
    bare.evaluate(async (offer) => {
      const connection = new RTCPeerConnection()
      const index = connections.indexOf(connection)
      for (const track of microphone.getTracks()) connection.addTrack(track, microphone)
      if (offer) await connection.setRemoteDescription(offer)
      await connection.setLocalDescription()
      while (connection.iceGatheringState !== 'complete')
        await new Promise((resolve) =>
          connection.addEventListener('icegatheringstatechange', resolve, { once: true }),
        )
      const description: RTCSessionDescriptionInit = connection.localDescription!.toJSON()
      return { index, description }
    }, remote)
  const offer = await describe(from)
  const { description } = await describe(to, offer.description)
  await from.bare.evaluate(([at, remote]) => connections[at]!.setRemoteDescription(remote), [
    offer.index,
    description,
  ] as const)
}

export const closeByHand = (...callers: Caller[]): Promise<unknown> =>
  Promise.all(
    callers.map(({ bare }) =>
      bare.evaluate(() => {
        for (const connection of connections.splice(0)) connection.close()
        for (const track of microphone.getTracks()) track.stop()
      }),
    ),
  )
