import { expect, test, vi } from 'vitest'
import { currentRecording, type RecordingTarget } from './current-recording'
import { ComposerRecording } from './recording'

vi.mock('./capture/devices', () => ({ mayUseMicrophone: async () => true }))
vi.mock('./send-recording', () => ({ sendRecording: async () => false }))
vi.mock('./capture/voice-recorder', () => ({
  VoiceRecorder: class {
    start = async () => {}
    stop = async () => ({ blob: new Blob(), duration: 1, waveform: [], mimeType: 'audio/mp4' })
    cancel = () => {}
  },
}))

const target: RecordingTarget = {
  chat: { id: 'dev:tea:1', title: 'Tea' },
  shape: { name: 'circle', path: '' },
  onSend: () => {},
  reportError: () => {},
}

test('a recording that could not be sent is kept, however often the user starts another', async () => {
  const lost = new ComposerRecording('voice', target)
  await lost.start()
  const sending = lost.send()
  const next = new ComposerRecording('voice', target)
  void next.start()
  await sending
  expect(currentRecording.value).toBe(next)

  expect(await new ComposerRecording('voice', target).start()).toBe(false)
  expect(currentRecording.value?.state).toMatchObject({ phase: 'ready', result: { duration: 1 } })
})
