import { expect, test, vi } from 'vitest'
import { loadAfterOutage } from './lazy-component'

test('code asked for during an outage loads once the server is back', async () => {
  vi.useFakeTimers()
  vi.stubGlobal('navigator', { onLine: true })
  let isUp = false
  vi.stubGlobal('fetch', async () => {
    if (!isUp) throw new TypeError('Failed to fetch')
    return { ok: true }
  })
  const load = vi.fn(async () => {
    if (!isUp) throw new TypeError('Failed to fetch dynamically imported module')
    return 'the code'
  })
  const loading = loadAfterOutage(load)
  await vi.advanceTimersByTimeAsync(60_000)
  isUp = true
  await vi.advanceTimersByTimeAsync(10_000)
  await expect(loading).resolves.toBe('the code')
  expect(load).toHaveBeenCalledTimes(2)

  // The outage ends before anybody can ask whether the server is there.
  vi.stubGlobal('navigator', { onLine: false })
  load.mockImplementationOnce(async () => {
    vi.stubGlobal('navigator', { onLine: true })
    throw new TypeError('Failed to fetch dynamically imported module')
  })
  await expect(loadAfterOutage(load)).resolves.toBe('the code')

  // A release removes old code. Asking for it again would never end.
  load.mockRejectedValueOnce(new Error('missing'))
  await expect(loadAfterOutage(load)).rejects.toThrow('missing')
})
