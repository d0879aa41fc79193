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
])('the relay %j is called at %j', (address, url) => {
  expect(normalizeServerUrl(address)).toBe(url)
})

it('has empty values where the page brings no configuration, or a broken one', () => {
  const nothing = {
    defaultServerUrl: '',
    defaultPool: { name: '', key: '', serverUrl: '' },
    buddyLobby: null,
    stickerService: null,
  }
  for (const config of [undefined, null, 7, { defaultPool: [], buddyLobby: 'card' }]) {
    configure(config)
    expect(getRuntimeConfig()).toEqual(nothing)
    expect(getDefaultPoolConfig()).toBeNull()
    expect(getDefaultServerUrl()).toBe('wss://relay.kiv.example/ws')
  }
})

it('a default pool needs a name and a key, and has an address in any case', () => {
  const pool = { name: 'Dev', key: 'dev-key' }
  configure({ defaultServerUrl: 'relay.example', defaultPool: { ...pool, key: '' } })
  expect(getDefaultPoolConfig()).toBeNull()

  configure({ defaultServerUrl: 'relay.example', defaultPool: pool })
  expect(getDefaultPoolConfig()).toEqual({ ...pool, serverUrl: 'wss://relay.example/ws' })

  configure({ defaultPool: { ...pool, slug: 'dev', serverUrl: 'ws://other.example/as-written' } })
  expect(getDefaultPoolConfig()).toEqual({
    ...pool,
    slug: 'dev',
    serverUrl: 'ws://other.example/as-written',
  })
})
