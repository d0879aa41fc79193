/*
 * Runs a device reset against fake parts and checks the order of erasure, the refusals and the
 * events. The helper `run` notes each part that its default fakes erase, so a case can tell how
 * far the reset came before it stopped.
 */
import { expect, test, vi } from 'vitest'
import { createDeviceReset, type DeviceResetEvent, type DeviceResetPorts } from './device-reset'

const fail = () => Promise.reject(new Error('no'))
const refuseNode = (code: string, retryAfterMs = 0) => ({
  wipe: async () => ({ ok: false as const, code, retryAfterMs }),
})

async function run(ports: Partial<Omit<DeviceResetPorts, 'window'>>, window = {}) {
  const erased: string[] = []
  const reset = createDeviceReset({
    device: { reset: async () => void erased.push('device') },
    ...ports,
    window: { release: () => {}, wipe: async () => void erased.push('window'), ...window },
  })
  const events: DeviceResetEvent[] = []
  const result = await reset.run('', (event) => events.push(event))
  // The last event is the very object that the promise resolves with, for a refusal as well as for
  // success.
  expect(events.at(-1)).toBe(result)
  return { result, erased, events: events.map((each) => ('step' in each ? each.step : each.type)) }
}

test('erases the parts in order and reports each', async () => {
  // No node is passed here, yet its step is reported: an absent part counts as erased.
  const { events, erased } = await run({})
  expect(events).toEqual(['started', 'node', 'device', 'window', 'done'])
  expect(erased).toEqual(['device', 'window'])
})

// Each row gives the expected step and reason, the ports and window calls to replace, and the
// parts erased by then. A failed `release` comes before any erasure, so nothing is gone.
// 'new_code' has no entry in the reason table and falls back to 'unavailable'.
test.each([
  ['window', 'busy', {}, { release: fail }, []],
  ['node', 'unavailable', { node: { wipe: fail } }, {}, []],
  ['node', 'unavailable', { node: refuseNode('new_code') }, {}, []],
  ['node', 'data-left', { node: refuseNode('data_left') }, {}, []],
  ['device', 'data-left', { device: { reset: fail } }, {}, []],
  ['window', 'data-left', {}, { wipe: fail }, ['device']],
])('stops at the part that refuses: %s, %s', async (step, reason, ports, window, done) => {
  const { result, erased } = await run(ports, window)
  expect(result).toMatchObject({ type: 'refused', step, reason })
  expect(erased).toEqual(done)
})

test('tells how long the node refuses passwords', async () => {
  const { result } = await run({ node: refuseNode('bad_password', 1500) })
  expect(result).toMatchObject({ reason: 'bad-password', retryAfterMs: 1500 })
})

test('erases once when it is run twice at the same time', async () => {
  const wipe = vi.fn(async () => {})
  const reset = createDeviceReset({ window: { release: () => {}, wipe } })
  const [first, second] = await Promise.all([reset.run(''), reset.run('')])
  // The second call gets the promise of the first run, hence the identical result object.
  expect(first).toBe(second)
  expect(wipe).toHaveBeenCalledOnce()
})
