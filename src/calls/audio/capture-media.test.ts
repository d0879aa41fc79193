/*
 * Stubs the browser's media devices with a given set of missing ones and checks which fallback
 * `captureMedia` ends up with.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { captureMedia } from './capture-media'

afterEach(() => {
  vi.unstubAllGlobals()
})

/** `missing` names what the device lacks. The result names what was captured. */
function stubDevices(...missing: ('camera' | 'headset' | 'microphone')[]): void {
  async function getUserMedia({ audio, video }: MediaStreamConstraints) {
    // A chosen device arrives as a constraint object, the system's microphone as plain `true`.
    const microphone = audio === true ? 'microphone' : 'headset'
    const wanted = [microphone, ...(video ? ['camera' as const] : [])] as const
    const lacking = wanted.find((each) => missing.includes(each))
    if (lacking) throw new Error(`No ${lacking}`)
    return wanted.join(' and ')
  }
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } })
}

it('captures what there is, but never goes without a microphone', async () => {
  stubDevices()
  expect(await captureMedia('video', 'headset')).toBe('headset and camera')
  stubDevices('headset')
  expect(await captureMedia('video', 'headset')).toBe('microphone and camera')
  stubDevices('camera')
  // The third request succeeds: headset with camera and microphone with camera both fail, then the
  // sound-only attempt starts from the headset again.
  expect(await captureMedia('video', 'headset')).toBe('headset')
  stubDevices('camera', 'microphone')
  // The retry without the camera fails too, and that error reaches the caller.
  await expect(captureMedia('video', '')).rejects.toThrow('No microphone')
})
