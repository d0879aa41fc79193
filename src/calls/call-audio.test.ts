/*
 * Tests the audio settings against an in-memory storage and stubbed browser globals. Each test
 * loads a fresh copy of the module, because it reads the storage and builds its state on import.
 * Globals that matter during loading must therefore be stubbed before `loadCallAudio` is called.
 */
import { expect, test, vi } from 'vitest'

const stored = new Map<string, string>()

async function loadCallAudio(settings?: string) {
  stored.clear()
  if (settings !== undefined) stored.set('kiv.callAudio', settings)
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
  })
  // Without this, the import would return the cached module with the state and listeners of the
  // previous test.
  vi.resetModules()
  return (await import('./call-audio')).CallAudio
}

// Numbers are clamped, so 5 becomes 2 and -1 becomes 0, while a value of the wrong type gives the
// default. An empty player output is a valid choice and differs from null.
test.each([
  ['{"inputGain":5,"outputVolume":-1}', { inputGain: 2, outputVolume: 0 }],
  ['{"inputGain":"1.5","inputDeviceId":7}', { inputGain: 1, inputDeviceId: '' }],
  ['{"playerOutputDeviceId":""}', { playerOutputDeviceId: '' }],
  ['not JSON', { inputGain: 1, outputVolume: 1, playerOutputDeviceId: null }],
])('reads the stored settings %s field by field', async (text, expected) => {
  expect((await loadCallAudio(text)).state()).toMatchObject(expected)
})

test('stores and announces only a real change', async () => {
  const audio = await loadCallAudio()
  const listener = vi.fn()
  audio.subscribe(listener)
  // NaN is not finite, so the gain stays 1, and the volume is 1 already: nothing differs, so
  // nothing is stored.
  audio.update({ inputGain: NaN, outputVolume: 1 })
  expect([listener.mock.calls.length, stored.size]).toEqual([0, 0])
  audio.update({ inputGain: 3, playerOutputDeviceId: 'headset' })
  expect(listener).toHaveBeenCalledTimes(1)
  expect(JSON.parse(stored.get('kiv.callAudio')!)).toMatchObject({ inputGain: 2 })
})

test('follows what another tab chooses, without storing it again', async () => {
  const tab = new EventTarget()
  // Has to precede the import, since the module begins to follow other tabs as it loads.
  vi.stubGlobal('addEventListener', tab.addEventListener.bind(tab))
  const audio = await loadCallAudio()
  const settings = '{"outputDeviceId":"headset"}'
  stored.set('kiv.callAudio', settings)
  tab.dispatchEvent(Object.assign(new Event('storage'), { key: 'kiv.callAudio' }))
  expect(audio.state().outputDeviceId).toBe('headset')
  // Saving would have written all five fields, so the unchanged text proves that nothing was
  // stored.
  expect(stored.get('kiv.callAudio')).toBe(settings)
})

test('falls back to the system device while the chosen one is unplugged', async () => {
  const headset = { kind: 'audiooutput', deviceId: 'headset', label: 'Headset' }
  let devices: object[] = []
  const mediaDevices = Object.assign(new EventTarget(), { enumerateDevices: async () => devices })
  vi.stubGlobal('navigator', { mediaDevices })
  const audio = await loadCallAudio('{"outputDeviceId":"headset"}')
  const listener = vi.fn()
  audio.subscribe(listener)
  audio.watchDevices()
  // No outputs are listed yet, so the system's device stands in.
  expect(audio.effectivePlayerOutput()).toBe('')
  devices = [headset]
  mediaDevices.dispatchEvent(new Event('devicechange'))
  await vi.waitFor(() => expect(audio.effectivePlayerOutput()).toBe('headset'))
  expect(audio.effectivePlayerOutputName()).toBe('Headset')
  // The first refresh found no devices and changed no effective one, so only plugging in the
  // headset was announced.
  expect(listener).toHaveBeenCalledTimes(1)
  audio.update({ playerOutputDeviceId: '' })
  // The empty id selects the system's device for the player alone; null would have followed the
  // calls to the headset.
  expect([audio.effectivePlayerOutput(), audio.effectiveOutput()]).toEqual(['', 'headset'])
})
