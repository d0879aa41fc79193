/*
 * Runs `ComposerRecording` through starting, stopping, sending and failing, with fake devices and
 * a fake voice recorder in place of real capture. The tests steer that recorder through the shared
 * `microphone` object, whose promises hold back its opening or encoding. They also share the
 * module's list of unsent recordings, so what one test leaves there is seen by the next.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { localStorageKeys } from '@/platform/local-storage'
import { MemoryStorage } from '@test/support/memory-storage'
import { currentRecording, recordingShownIn, type RecordingTarget } from './current-recording'
import type { RecorderEvents } from './capture/recorder'
import { VideoNoteRecorder, VideoNoteRefusalError } from './capture/video-note-recorder'
import { ComposerRecording } from './recording'

vi.mock('./capture/devices', () => ({
  mayUseMicrophone: async () => true,
  mayUseCamera: async () => true,
}))
// Every delivery fails, so a sent recording comes back to the list as a new one in the phase
// "ready".
vi.mock('./send-recording', () => ({ sendRecording: async () => false }))
/**
 * Hoisted because `vi.mock` factories are moved above the imports and need this object by then.
 */
const microphone = vi.hoisted(() => ({
  isOpen: false,
  isBroken: false,
  opening: Promise.resolve(),
  encoding: Promise.resolve(),
  report: (_seconds: number) => {},
}))
vi.mock('./capture/voice-recorder', () => ({
  MIN_VOICE_S: 0.5,
  VoiceRecorder: class {
    constructor({ onTime }: RecorderEvents) {
      // Belongs to the recorder built last, so a test must call `report` after creating its own
      // recording.
      microphone.report = onTime
    }
    start = async () => {
      await microphone.opening
      microphone.isOpen = true
    }
    stop = async () => {
      await microphone.encoding
      if (microphone.isBroken) throw new Error('MediaRecorder error')
      return { blob: new Blob(), duration: 1, waveform: [], mimeType: 'audio/mp4' }
    }
    cancel = () => void (microphone.isOpen = false)
  },
}))

const target: RecordingTarget = {
  chat: { id: 'dev:tea:1', title: 'Tea' },
  shape: { name: 'circle', path: '' },
  onSend: () => {},
  reportError: () => {},
  isReadOnly: () => false,
}

test('a recording that is ended while the microphone opens leaves it closed, and sends nothing', async () => {
  let open = () => {}
  microphone.opening = new Promise((resolve) => (open = resolve))
  for (const end of ['stop', 'send'] as const) {
    const recording = new ComposerRecording('voice', target)
    const starting = recording.start()
    // Lets `start` get past the permission check, so that the recorder is already waiting for the
    // microphone when the recording is ended.
    await Promise.resolve()
    await recording[end]()
    open()
    expect(await starting).toBe(false)
    // The fake opens after the first `cancel` here, so only the second one, made by `start` when
    // it finds the recording gone, closes it again.
    expect([currentRecording.value, microphone.isOpen]).toEqual([undefined, false])
  }
})

test('the next page names a recording that was lost with this one, but none that was thrown away', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  const recording = new ComposerRecording('voice', target)
  await recording.start()
  // The watcher of the unsent list runs asynchronously, so the note is written, and later removed,
  // only after a tick.
  await nextTick()
  const [note] = localStorageKeys('kiv-sending-files:')
  expect(localStorage.getItem(note!)).toBe('["Voice message"]')
  recording.cancel()
  await nextTick()
  expect(localStorageKeys('kiv-sending-files:')).toEqual([])
})

test('the next page names a recording that was lost before the encoder had finished it', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  let finish = () => {}
  microphone.encoding = new Promise((resolve) => (finish = resolve))
  const recording = new ComposerRecording('voice', target)
  await recording.start()
  const sending = recording.send()
  await nextTick()
  // `send` has already taken the recording off the list, so this note comes from the guard that
  // `send` holds while the encoder works.
  expect(localStorageKeys('kiv-sending-files:')).toHaveLength(1)
  finish()
  await sending
  // The failed delivery put a finished copy on the list. Cancelling that copy removes the last
  // note.
  currentRecording.value?.cancel()
  await nextTick()
  expect(localStorageKeys('kiv-sending-files:')).toEqual([])
})

test('says that a voice message was lost because the recorder failed, unless it was too short', async () => {
  microphone.isBroken = true
  onTestFinished(() => void (microphone.isBroken = false))
  const reported: string[] = []
  // No hold time is passed to `send`, so the elapsed time decides: 0.4 s is below `MIN_VOICE_S`
  // and stays silent, 60 s is reported.
  for (const seconds of [0.4, 60]) {
    const reportError = (text: string) => void reported.push(text)
    const recording = new ComposerRecording('voice', { ...target, reportError })
    await recording.start()
    microphone.report(seconds)
    await recording.send()
  }
  expect(reported).toEqual(['Failed to send voice message'])
})

test('says that a voice message was not sent if the microphone was open too late for it', async () => {
  microphone.isBroken = true
  onTestFinished(() => void (microphone.isBroken = false))
  const reportError = vi.fn<(text: string) => void>()
  // No time is ever reported here, so `elapsed` stays 0 and the hold decides: 300 ms is under
  // `SPOKEN_MS` and passes for a slip, 4000 ms is reported.
  for (const heldMs of [300, 4000]) {
    const recording = new ComposerRecording('voice', { ...target, reportError })
    await recording.start()
    await recording.send(heldMs)
  }
  expect(reportError.mock.calls).toEqual([['Failed to send voice message']])
})

test('says that a video note did not start if the user lets go before the camera is ready', async () => {
  // `#showCamera` constructs a `MediaStream` once the recorder has started.
  vi.stubGlobal('MediaStream', class {})
  onTestFinished(() => void vi.unstubAllGlobals())
  vi.spyOn(VideoNoteRecorder.prototype, 'start').mockResolvedValue()
  vi.spyOn(VideoNoteRecorder.prototype, 'stop').mockRejectedValue(
    new VideoNoteRefusalError('too-short'),
  )
  const reportError = vi.fn<(text: string) => void>()
  const recording = new ComposerRecording('note', { ...target, reportError })
  await recording.start()
  await recording.send()
  // The recorder refuses with "too-short", but as no time had elapsed the user is told that
  // recording did not start.
  expect(reportError.mock.calls).toEqual([['Video recording did not start']])
})

test('a recording for a chat where the user may not write now is shown only there, until they may', async () => {
  let isReadOnly = true
  const kept = new ComposerRecording('voice', { ...target, isReadOnly: () => isReadOnly })
  await kept.start()
  // While it is still running, a recording is shown in every chat, whatever its own chat allows.
  expect(recordingShownIn('dev:work:1')).toBe(kept)
  await kept.stop()
  expect([recordingShownIn(target.chat.id), recordingShownIn('dev:work:1')]).toEqual([
    kept,
    undefined,
  ])

  const next = new ComposerRecording('voice', {
    ...target,
    chat: { id: 'dev:work:1', title: 'Work' },
  })
  // The kept recording is waiting, so `start` does not cancel it, and it is not shown in this
  // chat, so it does not block the new one.
  expect(await next.start()).toBe(true)
  next.cancel()
  isReadOnly = false
  expect(recordingShownIn('dev:work:1')).toBe(kept)
  kept.cancel()
})

test('a recording that could not be sent is kept, however often the user starts another', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  const lost = new ComposerRecording('voice', target)
  await lost.start()
  const sending = lost.send()
  const next = new ComposerRecording('voice', target)
  void next.start()
  await sending
  // `next` went to the front of the list while the first was being sent. The failed one is added
  // at the end, so it does not displace the recording in the making.
  expect(currentRecording.value).toBe(next)
  // If the page closes now, the next one names both.
  await nextTick()
  const notes = localStorageKeys('kiv-sending-files:').map((key) => localStorage.getItem(key))
  expect(notes).toEqual(['["Voice message","Voice message"]'])

  // This start cancels `next`, which is not waiting. That brings the failed recording to the
  // front, and `start` gives way to it instead of replacing it.
  expect(await new ComposerRecording('voice', target).start()).toBe(false)
  expect(currentRecording.value?.state).toMatchObject({ phase: 'ready', result: { duration: 1 } })
})
