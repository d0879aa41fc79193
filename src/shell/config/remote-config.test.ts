/*
 * Checks how configuration text is parsed, and how a page start chooses between the fetched
 * configuration, the stored copy and the page's own values. The parser cases stand alone. The last
 * test is one sequence: loadRemoteConfig writes its result into the global and a copy into the
 * storage stub, and later steps build on the copy that earlier ones left.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { configScript, devConfig } from '../../../scripts/config-script.mjs'
import { getDefaultPoolConfig, getRuntimeConfig } from '@/relay/runtime-config'
import { parseRuntimeConfig } from './parse-runtime-config'
import { loadRemoteConfig, readCachedConfig } from './remote-config'

const POOL = { name: 'Tea', key: 'k' }

// An empty slug takes the pool's name, a missing serverUrl becomes an empty string, and a
// buddyLobby given as a string becomes null instead of failing the whole text.
it('reads a whole configuration script as people write it', () => {
  expect(
    parseRuntimeConfig(`
      // The production relay: see the wiki
      window.__KIV_CONFIG__ = {
        defaultServerUrl: 'wss://relay.example/ws', /* { a brace } */
        defaultPool: { name: 'O\\'Neil "Tea", }', key: "k:{", slug: '', },
        buddyLobby: 'no card', stickerService: { did: 'd', list: [1, true, null,] },
      };`),
  ).toEqual({
    defaultServerUrl: 'wss://relay.example/ws',
    defaultPool: { name: `O'Neil "Tea", }`, key: 'k:{', serverUrl: '', slug: `O'Neil "Tea", }` },
    buddyLobby: null,
    stickerService: { did: 'd', list: [1, true, null] },
  })
  const config = devConfig('ws://127.0.0.1:1/ws')
  expect(parseRuntimeConfig(configScript(config))).toEqual(config)
})

it.each([
  ['an empty answer', ' '],
  ['an HTML page', '<!doctype html><script>{"defaultPool":{}}</script>'],
  ['an object that is cut off', '{"defaultPool": {"name": "Tea", "key": "k"}'],
  ['a pool without a key', JSON.stringify({ defaultPool: { name: 'Tea', key: '' } })],
  ['a name of a wrong type', JSON.stringify({ defaultPool: { ...POOL, name: 5 } })],
  [
    'a pool address of another scheme',
    JSON.stringify({ defaultPool: { ...POOL, serverUrl: 'https://a.b' } }),
  ],
])('refuses %s', (_, text) => {
  // The loader relies on this throw: fetchRemoteConfig parses before it saves, so a refused text
  // does not replace the stored copy.
  expect(() => parseRuntimeConfig(text)).toThrow()
})

it('reads a large configuration without holding up the start', () => {
  const list = Array.from({ length: 100_000 }, () => [])
  const text = JSON.stringify({ defaultPool: POOL, buddyLobby: { list } })
  expect(parseRuntimeConfig(text).buddyLobby).toEqual({ list })
})

const stored = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => void stored.set(key, value),
})
afterEach(() => {
  vi.useRealTimers()
  globalThis.__KIV_CONFIG__ = undefined
})

it('prefers the fetched configuration, and lives on the last one while the host is down', async () => {
  const script = {
    ...devConfig('ws://old.example/ws', { buddyLobby: { did: 'keeper' } }),
    configUrl: 'https://config.example/',
  }
  globalThis.__KIV_CONFIG__ = script
  const bareHost = { ...POOL, serverUrl: 'new.example' }
  await loadRemoteConfig(async () => JSON.stringify({ defaultPool: bareHost }))
  expect(getDefaultPoolConfig()?.serverUrl).toBe('wss://new.example/ws')

  // The first load replaced the global, so it is put back. The fetched pool replaces the stored
  // one whole: its missing address falls back to the script's, not to new.example.
  globalThis.__KIV_CONFIG__ = script
  await loadRemoteConfig(async () => JSON.stringify({ defaultPool: POOL }))
  expect(getDefaultPoolConfig()).toMatchObject({ name: 'Tea', serverUrl: 'ws://old.example/ws' })
  expect(getRuntimeConfig()).toMatchObject({
    configUrl: script.configUrl,
    buddyLobby: { did: 'keeper' },
  })

  globalThis.__KIV_CONFIG__ = script
  vi.useFakeTimers()
  const loading = loadRemoteConfig(() => new Promise(() => {}))
  // A copy exists, so the wait is at most 6000 ms, and the fetch that never ends loses the race.
  await vi.advanceTimersByTimeAsync(6000)
  await loading
  expect(getDefaultPoolConfig()?.name).toBe('Tea')

  // The page began more than 6 s ago, so it hardly waits, and the answer counts from the next start.
  const late = JSON.stringify({ defaultPool: { ...POOL, name: 'Rain' } })
  const starting = loadRemoteConfig(() => new Promise((answer) => setTimeout(answer, 5000, late)))
  await vi.advanceTimersByTimeAsync(500)
  await starting
  expect(getDefaultPoolConfig()?.name).toBe('Tea')
  // 500 + 4500 ms reach the answer at 5000 ms: the fetch goes on after the load has returned, and
  // still stores its result.
  await vi.advanceTimersByTimeAsync(4500)
  expect(readCachedConfig()?.defaultPool.name).toBe('Rain')

  globalThis.__KIV_CONFIG__ = devConfig('ws://old.example/ws')
  const fetchConfig = vi.fn<() => Promise<string>>()
  // Without a configUrl the load returns before it reads the copy, so the stored Rain does not
  // replace Dev.
  await loadRemoteConfig(fetchConfig)
  expect(fetchConfig).not.toHaveBeenCalled()
  expect(getDefaultPoolConfig()?.name).toBe('Dev')
})
