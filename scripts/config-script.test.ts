/*
 * Tests the generated config.js together with the code that reads it. Variables pass through
 * configOf and configScript, the script runs in this process, and the app's own functions read the
 * result. The configuration lives in a global variable, which is cleared after each test so that
 * no test sees the values of another.
 */
import { runInThisContext } from 'node:vm'
import { afterEach, expect, it, vi } from 'vitest'
import {
  getDefaultPoolConfig,
  getRuntimeConfig,
  normalizeServerUrl,
} from '../src/relay/runtime-config'
import { configOf, configScript } from './config-script.mjs'

afterEach(() => {
  globalThis.__KIV_CONFIG__ = undefined
  vi.restoreAllMocks()
})

/**
 * Generates config.js from the variables, runs it and returns the configuration that the app reads.
 */
function pageOf(environment: Record<string, string>) {
  // The script has to run in the current context, because the app's functions read the same global
  // object. A new context would have a global object of its own.
  runInThisContext(configScript(configOf(environment)))
  return { ...getRuntimeConfig(), pool: getDefaultPoolConfig() }
}

it('passes all values to the app intact, including quotes and markup', () => {
  // The quotes and the line break could end a string in the script, and the tag could end a script
  // element.
  const name = `Anna's "pool"\n</script>`
  const page = pageOf({
    DEFAULT_SERVER_URL: 'relay.example.org',
    DEFAULT_POOL_NAME: name,
    DEFAULT_POOL_KEY: 'a+b/c==',
    DEFAULT_POOL_SLUG: '',
    BUDDY_LOBBY_DESCRIPTOR: '{"chatId":"dev:knock:1"}',
  })
  const serverUrl = 'wss://relay.example.org/ws'
  expect(page).toMatchObject({ defaultServerUrl: serverUrl, stickerService: null })
  expect(page.pool).toEqual({ name, key: 'a+b/c==', serverUrl })
  expect(page.buddyLobby).toEqual({ chatId: 'dev:knock:1' })
})

it.each(['', 'a.example', 'ws://a.example:8787/', 'wss://a.example/ws'])(
  'normalizes the relay address "%s" the same way as the app',
  (address) =>
    expect(configOf({ DEFAULT_SERVER_URL: address }).defaultServerUrl).toBe(
      normalizeServerUrl(address),
    ),
)

// The first card is not valid JSON. The others can be parsed, but yield a string, an array and
// null instead of a card object.
it.each(['{', '"card"', '[]', 'null'])('warns about and omits the invalid bot card %s', (card) => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  expect(pageOf({ STICKER_SERVICE_DESCRIPTOR: card })).toMatchObject({
    stickerService: null,
    pool: null,
  })
  expect(warn).toHaveBeenCalledOnce()
})
