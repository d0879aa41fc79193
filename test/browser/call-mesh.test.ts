/*
 * Runs real mesh sessions against each other inside one page, with real peer connections and
 * audible proof. `join` creates a member that sends a tone, `meet` lets all current members
 * reconcile, and `hears` waits until the loudest frequency in a received stream is the sender's.
 * Signals pass through `onTheWay`, where a test can damage or drop them. Each connection is
 * recorded through a stubbed constructor, and after each test all of them must be closed.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { openMicrophone } from '@/calls/audio/microphone'
import { CallAudio } from '@/calls/call-audio'
import { createMeshSession } from '@/calls/mesh/mesh-session'
import type { Mesh, MeshOptions } from '@/calls/mesh/types'
import type { MeshSignal } from '@/protocol/events/mesh-signal'
import { sleep } from '@/base/sleep'

// The browser keeps an untouched page silent.
await userEvent.click(document.body)

/** Members of one call in this page, who exchange signals directly. */
const members = new Map<string, { mesh: Mesh; heard: Map<string, MediaStream> }>()
/**
 * Holds more than `members`: a spot that joins twice overwrites its entry there, and a test may
 * delete one, yet each mesh has to be closed at the end.
 */
const meshes: Mesh[] = []
/**
 * Connections of all members in the order of their creation, so both ends of a link are in here.
 */
const connections: RTCPeerConnection[] = []
/** Changes or drops a signal on its way. */
let onTheWay: (from: string, signal: MeshSignal) => MeshSignal | undefined
let context: AudioContext

/**
 * Kept from before the stub, so that the recording class extends the browser's own one and not an
 * earlier stub.
 */
const NativeConnection = RTCPeerConnection

beforeEach(() => {
  context = new AudioContext()
  onTheWay = (_, signal) => signal
  vi.stubGlobal(
    'RTCPeerConnection',
    class extends NativeConnection {
      constructor(configuration: RTCConfiguration) {
        super(configuration)
        connections.push(this)
      }
    },
  )
})

afterEach(async () => {
  // `splice(0)` empties the shared list while it hands over the contents, so the next test starts
  // with none.
  for (const mesh of meshes.splice(0)) mesh.close()
  members.clear()
  const states = new Set(connections.splice(0).map(({ connectionState }) => connectionState))
  // An empty set would fail too, so a test in this file has to open at least one connection.
  expect([...states]).toEqual(['closed'])
  await context.close()
  vi.unstubAllGlobals()
})

/** `hz` is the tone that the member sends; without it, the member only listens. */
function join(spot: string, hz?: number, options: Partial<MeshOptions> = {}) {
  const heard = new Map<string, MediaStream>()
  const mesh = createMeshSession({
    selfSpot: spot,
    iceServers: [],
    receiveOnly: hz === undefined,
    sendSignal(to, signal) {
      // The clone gives the receiver an object of its own, as a network would, so a change on the
      // way cannot reach the sender's copy.
      const sent = onTheWay(spot, structuredClone(signal))
      // The receiver is looked up on delivery. A signal to someone who has left is lost, and one
      // to someone who came back reaches the new mesh.
      if (sent) void members.get(to)?.mesh.handleSignal(spot, sent)
    },
    onRemoteStream: (from, stream) => heard.set(from, stream),
    onPeerClosed: (from) => heard.delete(from),
    ...options,
  })
  if (hz !== undefined) mesh.setLocalStream(toneStream(hz))
  meshes.push(mesh)
  members.set(spot, { mesh, heard })
  return { mesh, heard }
}

function toneStream(hz: number): MediaStream {
  const output = new MediaStreamAudioDestinationNode(context)
  const tone = new OscillatorNode(context, { frequency: hz })
  tone.connect(output)
  tone.start()
  return output.stream
}

/**
 * Each mesh gets its own `members.keys()`, because an iterator can be walked only once. The list
 * includes the member itself.
 */
const meet = () =>
  Promise.all([...members.values()].map(({ mesh }) => mesh.reconcile(members.keys())))

/** Returns the loudest frequency of a stream in Hz, or 0 in silence. */
async function toneOf(stream: MediaStream | undefined): Promise<number> {
  if (!stream) return 0
  // Chromium decodes a received stream only while an element plays it.
  const player = new Audio()
  player.srcObject = stream
  player.muted = true
  void player.play()
  // The size decides the precision: at 48000 Hz, a bin is 48000 / 8192 = 5.9 Hz wide. Without
  // smoothing, sound from earlier readings does not blend in.
  const analyser = new AnalyserNode(context, { fftSize: 8192, smoothingTimeConstant: 0 })
  const source = new MediaStreamAudioSourceNode(context, { mediaStream: stream })
  source.connect(analyser)
  // The analyser needs 8192 samples, which take about 171 ms at 48000 Hz. Reading sooner would
  // include the silence from before.
  await sleep(300)
  const levels = new Float32Array(analyser.frequencyBinCount)
  analyser.getFloatFrequencyData(levels)
  source.disconnect()
  player.srcObject = null
  const peak = levels.reduce((best, level, i) => (level > levels[best]! ? i : best), 0)
  // Levels are in decibels, and a peak of -60 or less counts as silence. At 48000 Hz, a tone of
  // 440 Hz peaks in bin 75, which reads as 75 * 48000 / 8192 = 439.5.
  return levels[peak]! > -60 ? (peak * context.sampleRate) / analyser.fftSize : 0
}

/**
 * The tolerance of 12 Hz covers two bins at 48000 Hz, while the tones lie much further apart. With
 * `hz` 0 it waits for silence, and a missing stream counts as silent too.
 */
const hears = (heard: Map<string, MediaStream>, spot: string, hz: number) =>
  expect.poll(async () => Math.abs((await toneOf(heard.get(spot))) - hz)).toBeLessThan(12)

it('lets three members and a listener hear each other, though signals come damaged', async () => {
  // Breaks about three in ten candidates at random. Offers and answers pass unharmed, and a
  // candidate that cannot be used must not end the link.
  onTheWay = (_, signal) =>
    signal.k === 'candidate' && Math.random() < 0.3
      ? { k: 'candidate', c: { ...signal.c, candidate: 'candidate:broken' } }
      : signal
  const [anna, boris, clara, dora] = [
    join('anna', 440),
    join('boris', 660),
    join('clara', 880),
    join('dora'),
  ]
  await meet()
  for (const { heard } of [anna, boris, dora]) await hears(heard, 'clara', 880)
  await hears(clara.heard, 'anna', 440)
  await hears(dora.heard, 'boris', 660)
  // Dora joined without a tone, so she only receives and nobody gets a stream from her.
  expect(clara.heard.has('dora')).toBe(false)

  // His mesh stays open and says nothing. The others have to drop him merely because the list they
  // reconcile with no longer names him.
  members.delete('boris')
  await meet()
  expect([...anna.heard.keys()]).toEqual(['clara'])
  // Dora is still a peer although no stream of hers is heard.
  expect(anna.mesh.peerDids).toEqual(['clara', 'dora'])
})

it('connects in spite of call servers that the browser refuses', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const iceServers = [
    { urls: 'turn:turn.example' }, // without a password
    { urls: ['stun:127.0.0.1:9', 'call me'] },
    { urls: 'stun:127.0.0.1:9' },
  ]
  const [anna, boris] = [join('anna', 440, { iceServers }), join('boris', 660, { iceServers })]
  await meet()
  await hears(boris.heard, 'anna', 440)
  await hears(anna.heard, 'boris', 660)
  // Of the three entries one is left. The server without a password and the unreadable URL are
  // gone, and the address that was given twice appears once.
  expect(connections.at(-1)!.getConfiguration().iceServers).toEqual([
    expect.objectContaining({ urls: ['stun:127.0.0.1:9'] }),
  ])
  warn.mockRestore()
})

it('repeats an offer that was lost', async () => {
  let isLost = false
  onTheWay = (_, signal) => {
    // Only the first offer is dropped, whoever sends it, so the repeated one arrives.
    if (isLost || signal.k !== 'offer') return signal
    isLost = true
    return undefined
  }
  const [anna, boris] = [join('anna', 440), join('boris', 660)]
  await meet()
  // With 0 the link counts as stalled at once, so the test does not have to wait for the usual
  // time to pass.
  await anna.mesh.reconcile(members.keys(), { stalledAfterMs: 0 })
  await hears(boris.heard, 'anna', 440)
})

it.each([
  ['anna', 'boris'],
  ['boris', 'anna'],
])('connects %s anew who went away without a word and came back to %s', async (gone, there) => {
  const onPeerReplaced = vi.fn()
  // This mesh is never told to close. The second `join` for the same spot takes over its entry,
  // and from then on the old one gets no signals.
  join(gone, 440)
  const staying = join(there, 660, { onPeerReplaced })
  await meet()
  await hears(staying.heard, gone, 440)
  // A shorter absence would be taken for a repeated message.
  await sleep(3000)

  // Another tone than before, so that sound left over from the old link cannot pass for the new
  // one.
  const returned = join(gone, 550)
  await meet()
  await staying.mesh.renewPeer(gone)
  await hears(staying.heard, gone, 550)
  await hears(returned.heard, there, 660)
  expect(onPeerReplaced).toHaveBeenCalledExactlyOnceWith(gone)
})

it('connects a device anew that closed its link and came back at once', async () => {
  const first = join('boris', 440)
  const staying = join('anna', 660)
  await meet()
  await hears(staying.heard, 'boris', 440)
  first.mesh.close()
  // Waits until the closing has reached the other side. Joining earlier would test a different
  // case.
  await expect.poll(() => staying.mesh.isClosedByPeer('boris')).toBe(true)

  join('boris', 550)
  await meet()
  await staying.mesh.renewPeer('boris')
  await hears(staying.heard, 'boris', 550)
})

it('reports a link as lost that the other side has closed, before the browser does', async () => {
  const states: string[] = []
  // Notes the browser's state beside the mesh's own, at the moment of the report. The first
  // connection has to be Anna's, as that of Boris would read "closed" by then.
  const onPeerState = (_: string, state: string) =>
    states.push(`${state}, ${connections[0]!.connectionState}`)
  const [anna, boris] = [join('anna', 440, { onPeerState }), join('boris', 660)]
  await meet()
  await hears(anna.heard, 'boris', 660)
  boris.mesh.close()
  await expect.poll(() => states.at(-1)).toMatch(/^disconnected/)
  expect(states.at(-1)).toBe('disconnected, connected')
})

it('looks for paths again if there was none', async () => {
  // Descriptions still pass, so both sides agree on their streams, but neither learns an address
  // of the other.
  onTheWay = (_, signal) => (signal.k === 'candidate' ? undefined : signal)
  const [anna, boris] = [join('anna', 440), join('boris', 660)]
  await meet()
  // The stream is announced by the description alone, so it appears before there is any path for
  // its sound.
  await expect.poll(() => boris.heard.has('anna')).toBe(true)
  onTheWay = (_, signal) => signal
  const later = Date.now() + 20_000
  // The clock jumps 20 seconds ahead only for this round, which makes the attempt look old enough
  // to be repeated. Timers go on at their real pace.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(later)
  await meet()
  clock.mockRestore()
  await hears(anna.heard, 'boris', 660)
})

it('says that there is no path if none has appeared for long', async () => {
  onTheWay = (_, signal) => (signal.k === 'candidate' ? undefined : signal)
  const troubles = { anna: vi.fn(), boris: vi.fn() }
  join('anna', 440, { onPeerState: troubles.anna })
  join('boris', 660, { onPeerState: troubles.boris })
  await meet()
  // The clock stands still at 50 seconds ahead until both sides have reported, because the age is
  // checked some time after this line.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 50_000)
  await expect.poll(() => troubles.anna.mock.lastCall).toEqual(['boris', 'failed', 'no_route'])
  await expect.poll(() => troubles.boris.mock.lastCall).toEqual(['anna', 'failed', 'no_route'])
  clock.mockRestore()
})

it('reports a link as bad as soon as nothing arrives any more', async () => {
  const grades: string[] = []
  const onLinkSample: MeshOptions['onLinkSample'] = (_spot, { state }) => grades.push(state)
  join('anna', 440, { onLinkSample })
  join('boris', 660)
  await meet()
  await expect.poll(() => grades.at(-1)).toBe('good')
  // Taking the tracks away on both ends stops the sound but leaves the connections open, so only
  // the missing data can lower the grade.
  const senders = connections.flatMap((connection) => connection.getSenders())
  for (const sender of senders) await sender.replaceTrack(null)
  await expect.poll(() => grades.at(-1)).toBe('bad')
})

it('tries other paths after the first ones have failed', async () => {
  let isBlocked = true
  onTheWay = (_, signal) => (isBlocked && signal.k === 'candidate' ? blocked(signal) : signal)
  const troubles: unknown[] = []
  const onPeerState: MeshOptions['onPeerState'] = (_spot, state, trouble) => {
    if (state !== 'failed') return
    // The way is opened by the first report of a failure, so a link that comes up afterwards must
    // have used new candidates.
    isBlocked = false
    troubles.push(trouble)
  }
  const anna = join('anna', 440, { onPeerState })
  join('boris', 660, { onPeerState })
  await meet()
  await hears(anna.heard, 'boris', 660)
  // At least one failure must have been reported, and none may have named a trouble such as
  // "no_route".
  expect(new Set(troubles)).toEqual(new Set([undefined]))
})

/** Moves a candidate to a port at which nobody listens. */
const blocked = ({ c }: MeshSignal & { k: 'candidate' }): MeshSignal => ({
  k: 'candidate',
  c: { ...c, candidate: c.candidate.replace(/ \d+ typ /, ' 60999 typ ') },
})

// The names sort on either side of "boris", so the watcher is once the lower and once the higher
// id of the pair.
it.each(['anna', 'clara'])('shows a camera to %s, who has none', async (watching) => {
  const watcher = join(watching, 440, { isVideo: true })
  const { mesh } = join('boris', 660, { isVideo: true })
  const picture = document.createElement('canvas')
  picture.getContext('2d')!.fillRect(0, 0, 9, 9)
  mesh.setLocalStream(picture.captureStream())
  await meet()
  await expect.poll(() => watcher.heard.get('boris')?.getVideoTracks()).toHaveLength(1)
})

it('switches the microphone during a call, and closes every one it opened', async () => {
  const tracks: MediaStreamTrack[] = []
  const asked: string[] = []
  // Each device has its own pitch, so the listener can tell which one is in use. The empty id is
  // what is asked for before a device is chosen.
  const microphones = { '': 440, first: 660, second: 880, late: 990 }
  let isSlow = false
  const capture = async (deviceId: string) => {
    asked.push(deviceId)
    if (isSlow) await sleep(100)
    if (deviceId === 'broken') throw new Error('The microphone is taken')
    const stream = toneStream(microphones[deviceId as keyof typeof microphones])
    tracks.push(...stream.getTracks())
    return stream
  }
  const devices = [...Object.keys(microphones), 'broken'].map((deviceId) => ({
    kind: 'audioinput',
    deviceId,
    label: deviceId,
  }))
  vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockResolvedValue(devices as never)
  await CallAudio.refreshDevices()

  const [anna, boris] = [join('anna', 500), join('boris', 500)]
  const onStream = (stream: MediaStream) => anna.mesh.replaceLocalStream(stream)
  const microphone = await openMicrophone({ capture, isMuted: false, onStream, onLost: vi.fn() })
  await onStream(microphone.stream)
  await meet()
  await hears(boris.heard, 'anna', 440)

  // From here a capture takes 100 ms, so the second choice arrives while the first is still being
  // opened.
  isSlow = true
  CallAudio.update({ inputDeviceId: 'first' })
  CallAudio.update({ inputDeviceId: 'second' })
  await hears(boris.heard, 'anna', 880)
  CallAudio.update({ inputDeviceId: 'broken' })
  await expect.poll(() => asked).toContain('broken')
  // Outlasts the 100 ms after which the broken device fails, so the next check hears what remains
  // after the failure.
  await sleep(300)
  await hears(boris.heard, 'anna', 880)
  // Each device is asked for once: the failure leads neither to a second try nor back to the
  // default one.
  expect(asked).toEqual(['', 'first', 'second', 'broken'])

  microphone.setMuted(true)
  await hears(boris.heard, 'anna', 0)
  CallAudio.update({ inputDeviceId: 'late' })
  // Comes while "late" is still being opened. Its track, which arrives afterwards, has to be ended
  // as well.
  microphone.stop()
  await expect
    .poll(() => tracks.map(({ readyState }) => readyState))
    .toEqual(Array(4).fill('ended'))
  CallAudio.reset()
})

it('captures another microphone when the one in use is taken away, or says that there is none', async () => {
  const [anna, boris] = [join('anna', 500), join('boris', 500)]
  const captured: MediaStreamTrack[] = []
  let isAllowed = true
  const capture = async () => {
    if (!isAllowed) throw new DOMException('', 'NotAllowedError')
    // The pitch tells how many captures came before: 440, then 660, then 880. A refused attempt
    // adds no track and so does not raise it.
    const stream = toneStream(440 + 220 * captured.length)
    captured.push(...stream.getAudioTracks())
    return stream
  }
  const takeAway = () => {
    // A track that is stopped by code fires no "ended" event, so the event has to be sent by hand.
    captured.at(-1)!.stop()
    captured.at(-1)!.dispatchEvent(new Event('ended'))
  }
  const onLost = vi.fn()
  const onStream = (stream: MediaStream) => anna.mesh.replaceLocalStream(stream)
  const microphone = await openMicrophone({ capture, isMuted: false, onStream, onLost })
  await onStream(microphone.stream)
  await meet()

  takeAway()
  await hears(boris.heard, 'anna', 660)
  expect(onLost).not.toHaveBeenCalled()
  isAllowed = false
  takeAway()
  await expect.poll(() => onLost.mock.calls.length).toBe(1)

  microphone.setMuted(true)
  isAllowed = true
  // Unmuting is what asks for a microphone again after the loss. It is the third that is granted,
  // hence 880 Hz.
  microphone.setMuted(false)
  await hears(boris.heard, 'anna', 880)
  microphone.stop()
})
