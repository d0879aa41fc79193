/*
 * Runs the voice and video note recorders against the browser's media devices while a shifted
 * performance.now lets minutes pass at once. The hooks collect the tracks that getUserMedia hands
 * out and check after each test that none is still live. Tests move time with skip, then wait
 * until the recorder reports the new time, stops itself or delivers a piece. The event mocks are
 * shared, so their calls are cleared before each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { BUILTIN_VIDEO_NOTE_PATHS } from '@/views/messages/notes/shapes'
import {
  VideoNoteRecorder,
  type VideoNoteResult,
} from '@/views/messages/composer/record/capture/video-note-recorder'
import { VoiceRecorder } from '@/views/messages/composer/record/capture/voice-recorder'
import { until } from '../support/until'

const shape = { name: 'circle', path: BUILTIN_VIDEO_NOTE_PATHS.circle }
const onAutoStop = vi.fn()
const onTime = vi.fn()
const events = { onAutoStop, onTime }
let tracks: MediaStreamTrack[]
/**
 * Milliseconds added to the real clock; skip takes seconds and raises this value.
 */
let skipped: number

beforeEach(() => {
  tracks = []
  skipped = 0
  vi.clearAllMocks()
  // The original is bound before the spy replaces it; calling navigator.mediaDevices.getUserMedia
  // inside the mock would call the mock again.
  const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async (constraints) => {
    const stream = await open(constraints)
    tracks.push(...stream.getTracks())
    return stream
  })
  const now = performance.now.bind(performance)
  vi.spyOn(performance, 'now').mockImplementation(() => now() + skipped)
})

afterEach(() => {
  // Without this, a test that opened no device would pass the next check with an empty list.
  expect(tracks.length).toBeGreaterThan(0)
  expect(tracks.map(({ readyState }) => readyState)).not.toContain('live')
  vi.restoreAllMocks()
})

const skip = (seconds: number): void => void (skipped += seconds * 1000)

it('ends a voice message after 15 minutes, and keeps it', async () => {
  const recorder = new VoiceRecorder(events)
  await recorder.start()
  skip(899)
  // The real clock keeps running under the skipped time, so this sees a value just above 899 while
  // the limit of 900 seconds is still up to a second away.
  await until(() => expect(onTime.mock.lastCall?.[0]).toBeGreaterThan(899))
  expect(onAutoStop).not.toHaveBeenCalled()
  skip(1)
  await until(() => expect(onAutoStop).toHaveBeenCalledOnce())
  const { blob, duration, waveform } = await recorder.stop()
  expect(Math.floor(duration)).toBe(900)
  expect(waveform).toHaveLength(150)
  expect(blob.size).toBeGreaterThan(0)
})

it('keeps a voice message whose microphone was unplugged', async () => {
  const recorder = new VoiceRecorder(events)
  await recorder.start()
  skip(5)
  // Calling stop on a track does not fire "ended" by itself, so the event is dispatched by hand to
  // imitate a lost device.
  for (const track of tracks) {
    track.stop()
    track.dispatchEvent(new Event('ended'))
  }
  await until(() => expect(onAutoStop).toHaveBeenCalledOnce())
  expect((await recorder.stop()).duration).toBeGreaterThanOrEqual(5)
})

it('refuses recordings that are too short', async () => {
  const voice = new VoiceRecorder(events)
  await voice.start()
  await expect(voice.stop()).rejects.toThrow('Recording too short')
  const note = new VideoNoteRecorder(shape, { ...events, onPiece: vi.fn() })
  await note.start()
  await expect(note.stop()).rejects.toThrow('too-short')
})

it('gives even a short video note a picture, however slowly the encoder starts', async () => {
  const recorder = new VideoNoteRecorder(shape, { ...events, onPiece: vi.fn() })
  await recorder.start()
  skip(1)
  const { blob } = await recorder.stop()
  const player = document.createElement('video')
  player.src = URL.createObjectURL(blob)
  // A readyState above 0 means that the metadata has loaded; before that, videoWidth is 0.
  await until(() => expect(player.readyState).toBeGreaterThan(0))
  expect(player.videoWidth).toBe(480)
})

it('closes devices that open after the recording was cancelled', async () => {
  const voice = new VoiceRecorder(events)
  const note = new VideoNoteRecorder(shape, { ...events, onPiece: vi.fn() })
  // Not awaited, so both cancels arrive while the devices are still opening. The three tracks
  // appear afterwards, and afterEach checks that they were stopped.
  const starting = Promise.all([voice.start(), note.start()])
  voice.cancel()
  note.cancel()
  await starting
  await expect(voice.stop()).rejects.toThrow('Not recording')
  expect(tracks).toHaveLength(3)
})

it('cuts a video note into pieces of a minute, and drops a rest of less than a second', async () => {
  const pieces: Promise<VideoNoteResult>[] = []
  const recorder = new VideoNoteRecorder(shape, {
    ...events,
    onPiece: (piece) => pieces.push(piece),
  })
  await recorder.start()
  // From here on only `skip` moves the clock, so that the rest stays short on a slow machine.
  const startedAt = performance.now()
  // Nothing has been skipped yet, so startedAt is the plain start of this frozen clock.
  vi.spyOn(performance, 'now').mockImplementation(() => startedAt + skipped)
  for (const count of [1, 2]) {
    // Let the encoder take some frames before the time is moved on.
    onTime.mockClear()
    await until(() => expect(onTime.mock.calls.length).toBeGreaterThan(5))
    skip(60)
    await until(() => expect(pieces).toHaveLength(count))
  }
  // The clock has stood still since the second piece was cut, so the rest has practically no
  // length.
  await expect(recorder.stop()).rejects.toThrow('tail-short')
  for (const { blob, duration, thumb, width } of await Promise.all(pieces)) {
    expect([Math.floor(duration), width]).toEqual([60, 480])
    expect(blob.size).toBeGreaterThan(0)
    // In a JFIF file these four characters follow the two markers and the segment length, so this
    // proves that the thumbnail is a JPEG given as bare base64.
    expect(atob(thumb!).slice(6, 10)).toBe('JFIF')
  }
})
