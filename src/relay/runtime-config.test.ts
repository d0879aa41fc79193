/*
 * Checks how a relay address becomes a WebSocket URL and what the getters return for a missing,
 * malformed or partial page configuration. The configuration tests stub the global through
 * `configure` and then call the getters, which read it afresh each time, so one test can switch
 * configurations. The stub is removed after each test.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { getDefaultPoolConfig, getDefaultServerUrl, getRuntimeConfig } from './runtime-config'
import { normalizeServerUrl } from './runtime-config'

afterEach(() => vi.unstubAllGlobals())

const configure = (config: unknown) => vi.stubGlobal('__KIV_CONFIG__', config)

it.each([
  ['', ''],
  ['  ', ''],
  [' relay.example ', 'wss://relay.example/ws'],
  ['relay.example/', 'wss://relay.example/ws'],
  ['relay.example/ws', 'wss://relay.example/ws'],
  ['ws://127.0.0.1:8787', 'ws://127.0.0.1:8787/ws'],
  ['ws://relay.example/anna/ws', 'ws://relay.example/anna/ws'],
])('normalizes the relay address %j to %j', (address, url) => {
  expect(normalizeServerUrl(address)).toBe(url)
})

it('falls back to defaults when the configuration is missing or malformed', () => {
  const nothing = {
    defaultServerUrl: '',
    defaultPool: { name: '', key: '', serverUrl: '' },
    buddyLobby: null,
    stickerService: null,
  }
  // The string in `buddyLobby` fails the record check and becomes null, and the array in
  // `defaultPool` yields no name or key.
  for (const config of [undefined, null, 7, { defaultPool: [], buddyLobby: 'card' }]) {
    configure(config)
    expect(getRuntimeConfig()).toEqual(nothing)
    expect(getDefaultPoolConfig()).toBeNull()
    expect(getDefaultServerUrl()).toBe('wss://relay.kiv.example/ws')
  }
})

it('requires a name and key for the default pool, and falls back to the default relay URL', () => {
  const pool = { name: 'Dev', key: 'dev-key' }
  configure({ defaultServerUrl: 'relay.example', defaultPool: { ...pool, key: '' } })
  expect(getDefaultPoolConfig()).toBeNull()

  configure({ defaultServerUrl: 'relay.example', defaultPool: pool })
  expect(getDefaultPoolConfig()).toEqual({ ...pool, serverUrl: 'wss://relay.example/ws' })

  // `normalizeServerUrl` would append `/ws` to this path, but a whole URL given for the pool
  // bypasses it.
  configure({ defaultPool: { ...pool, slug: 'dev', serverUrl: 'ws://other.example/as-written' } })
  expect(getDefaultPoolConfig()).toEqual({
    ...pool,
    slug: 'dev',
    serverUrl: 'ws://other.example/as-written',
  })
})
