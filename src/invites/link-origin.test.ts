/*
 * Checks that links start with the configured server's origin in a native shell, and with the
 * page's own elsewhere.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { linkOrigin } from './link-origin'

beforeEach(() => {
  vi.stubGlobal('location', new URL('https://localhost/chat'))
  // Vitest runs the returned function after each test.
  return () => void vi.unstubAllGlobals()
})

// A file: configUrl yields to the relay's address, whose wss becomes https. Without a scheme,
// "relay.example" does not parse, which leaves the page's origin.
it.each([
  [{ configUrl: 'https://kiv.example:444/app.json' }, 'https://kiv.example:444'],
  [
    { configUrl: 'file:///app.json', defaultServerUrl: 'wss://relay.example/ws' },
    'https://relay.example',
  ],
  [{ defaultServerUrl: 'ws://relay.example:8787/ws' }, 'http://relay.example:8787'],
  [{ defaultServerUrl: 'relay.example' }, 'https://localhost'],
])('in a native shell with the configuration %j, links start with %s', (config, origin) => {
  vi.stubGlobal('__KIV_CONFIG__', config)
  expect(linkOrigin(true)).toBe(origin)
  expect(linkOrigin(false)).toBe('https://localhost')
})
