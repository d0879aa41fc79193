import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { BrowserContextOptions, LaunchOptions, Page } from 'playwright'
import { expect } from 'vitest'
import { until } from '../../support/until'
import type { Visitor } from './screens'

declare global {
  /** All tracks and connections that the page has opened, and how late (ms) it gets a microphone. */
  var callTracks: MediaStreamTrack[]
  var callConnections: RTCPeerConnection[]
  var microphoneDelay: number
}

type OpenBrowser = (
  name: string,
  device: BrowserContextOptions,
  options: LaunchOptions,
) => Promise<Visitor>

/** Opens a browser whose microphone plays a tone of this frequency. */
export async function openCaller(
  open: OpenBrowser,
  name: string,
  device: BrowserContextOptions,
  tone: number,
): Promise<Visitor> {
  const visitor = await open(name, device, {
    args: [
      `--use-file-for-fake-audio-capture=${writeTone(tone)}`,
      '--autoplay-policy=no-user-gesture-required',
    ],
  })
  await visitor.context.addInitScript(watchMedia)
  return visitor
}

/** Runs before the app's own scripts. */
function watchMedia(): void {
  globalThis.callTracks = []
  globalThis.callConnections = []
  globalThis.microphoneDelay = 0
  const { mediaDevices } = navigator
  const open = mediaDevices?.getUserMedia.bind(mediaDevices)
  if (!open) return
  mediaDevices.getUserMedia = async (constraints) => {
    await new Promise((resolve) => setTimeout(resolve, microphoneDelay))
    const stream = await open(constraints)
    callTracks.push(...stream.getTracks())
    return stream
  }
  globalThis.RTCPeerConnection = class extends RTCPeerConnection {
    constructor(configuration?: RTCConfiguration) {
      super(configuration)
      callConnections.push(this)
    }
  }
}

/** Makes every path lead nowhere, except those through a TURN server. */
export const blockDirectPaths = (page: Page): Promise<void> =>
  page.evaluate(() => {
    const { prototype } = RTCPeerConnection
    // oxlint-disable-next-line typescript/unbound-method -- called on a connection below
    const addCandidate = prototype.addIceCandidate
    prototype.addIceCandidate = function (candidate?: RTCIceCandidateInit | null) {
      const line = candidate?.candidate ?? ''
      const isRelayed = !line || line.includes('typ relay')
      // The port is the sixth field.
      const blocked = { ...candidate, candidate: line.replace(/^((?:\S+ ){5})\d+/, '$19') }
      return Reflect.apply(addCandidate, this, [isRelayed ? candidate : blocked])
    }
  })

export const openTracks = (page: Page): Promise<number> =>
  page.evaluate(() => callTracks.filter(({ readyState }) => readyState === 'live').length)

/** Waits until every microphone is closed, and every connection too. */
export const untilAllOff = (...pages: Page[]) =>
  until(async () => {
    for (const page of pages) {
      const connections = await page.evaluate(
        () => callConnections.filter((it) => it.connectionState !== 'closed').length,
      )
      expect([await openTracks(page), connections]).toEqual([0, 0])
    }
  })

/** Waits until the page hears exactly these tones from the others. */
export const untilHears = (page: Page, ...tones: number[]) =>
  until(async () => expect((await measureTones(page)).map(({ tone }) => tone)).toEqual(tones))

/** Returns the loudest tone of each stream that the page plays, rounded to 20 Hz, and its level. */
export const measureTones = (page: Page): Promise<{ tone: number; level: number }[]> =>
  page.evaluate(async () => {
    const players = document.querySelectorAll<HTMLAudioElement>('[data-testid=call-remote-audio]')
    const context = new AudioContext()
    const analysers = [...players].flatMap(({ srcObject }) => {
      if (!(srcObject instanceof MediaStream) || !srcObject.getAudioTracks().length) return []
      const analyser = new AnalyserNode(context, { fftSize: 8192, smoothingTimeConstant: 0 })
      new MediaStreamAudioSourceNode(context, { mediaStream: srcObject }).connect(analyser)
      return analyser
    })
    await new Promise((resolve) => setTimeout(resolve, 500))
    const heard = analysers.flatMap((analyser) => {
      const levels = new Float32Array(analyser.frequencyBinCount)
      analyser.getFloatFrequencyData(levels)
      const level = Math.max(...levels)
      const frequency = (levels.indexOf(level) * context.sampleRate) / analyser.fftSize
      return level > -70 ? { tone: Math.round(frequency / 20) * 20, level } : []
    })
    await context.close()
    return heard.sort((a, b) => a.tone - b.tone)
  })

/** Writes ten seconds of a sine wave, and returns the file's path. */
function writeTone(frequency: number): string {
  const rate = 48_000
  const samples = Int16Array.from({ length: rate * 10 }, (_, at) =>
    Math.round(12_000 * Math.sin((2 * Math.PI * frequency * at) / rate)),
  )
  const header = Buffer.alloc(44)
  header.write('RIFF')
  header.writeUInt32LE(36 + samples.byteLength, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(rate, 24)
  header.writeUInt32LE(rate * 2, 28)
  header.writeUInt16LE(2, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(samples.byteLength, 40)
  const path = join(mkdtempSync(join(tmpdir(), 'kiv-tone-')), 'tone.wav')
  writeFileSync(path, Buffer.concat([header, Buffer.from(samples.buffer)]))
  return path
}
