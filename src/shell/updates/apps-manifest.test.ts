import { beforeEach, expect, it, vi } from 'vitest'
import { fetchAppsManifest, parseAppsManifest } from './apps-manifest'

beforeEach(() => {
  // The failure paths log a warning, which would clutter the test output.
  vi.spyOn(console, 'warn').mockReturnValue()
  // Vitest runs a function returned from `beforeEach` as cleanup after the test.
  return () => void vi.restoreAllMocks()
})

it('keeps only builds with a version and a web address', async () => {
  const mac = { url: 'https://kiv.example/mac.dmg', version: '1.2' }
  const manifest = parseAppsManifest({
    mac: { ...mac, size: 7 },
    android: { url: '', version: '1.2' },
    windows: { url: 'javascript:alert(1)', version: '1.2' },
    linux: mac.url,
  })
  // The match is exact, so it also proves that `size` is dropped.
  expect([...manifest!]).toEqual([['mac', mac]])
  for (const empty of [null, 'mac', 7, {}, { mac: null }])
    expect(parseAppsManifest(empty)).toBeUndefined()
})

it('returns undefined instead of throwing when the manifest does not load', async () => {
  // A rejected request, an error status with valid JSON, and a good status whose body is not JSON.
  const answers = [
    () => Promise.reject(new TypeError('offline')),
    async () => new Response('{}', { status: 404 }),
    async () => new Response('<html>'),
  ]
  for (const answer of answers) expect(await fetchAppsManifest(answer)).toBeUndefined()
})
