/*
 * Checks that the chosen camera is requested by exact id unless the device list shows it is
 * missing. The mocked list feeds the refresh, and the constraints given to the mocked
 * `getUserMedia` reveal the choice.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { MemoryStorage } from '@test/support/memory-storage'
import { NoteCamera, openNoteCamera } from './note-camera'

const camera = (deviceId: string) => ({ kind: 'videoinput', deviceId, label: deviceId })
const listed = vi.fn<() => Promise<object[]>>()
const opened = vi.fn<(wanted: { video: { deviceId?: object } }) => Promise<void>>()

beforeEach(() => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  const mediaDevices = { enumerateDevices: listed, getUserMedia: opened, addEventListener() {} }
  vi.stubGlobal('navigator', { mediaDevices })
  return () => void vi.unstubAllGlobals()
})

// A blank id means the ids are still hidden, so "desk" does not count as missing. With no cameras,
// `every` is true and it does.
it.each([
  ['is connected', [camera('front'), camera('desk')], true],
  ['is hidden until the user allows the camera', [camera('')], true],
  ['is not connected', [camera('front')], false],
  ['is not connected, like any other', [], false],
])('records with the chosen camera unless it is missing: it %s', async (_, cameras, isUsed) => {
  listed.mockResolvedValue(cameras)
  NoteCamera.choose('desk')
  await openNoteCamera()
  expect(NoteCamera.state.missing).toBe(!isUsed)
  expect(opened.mock.lastCall?.[0].video.deviceId).toEqual(isUsed ? { exact: 'desk' } : undefined)
})
