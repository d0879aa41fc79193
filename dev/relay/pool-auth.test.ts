/*
 * Checks with a table of raw addresses that boundHost strips scheme, credentials, path, default
 * port and trailing dot, and lowercases the rest.
 */
import { expect, test } from 'vitest'
import { boundHost } from './pool-auth'

test.each([
  ['127.0.0.1:8787', '127.0.0.1:8787'],
  [' Relay.Example ', 'relay.example'],
  ['wss://anna:pw@Relay.Example.:443/anna/ws?a=b://c@d', 'relay.example'],
  ['wss://relay.example:80', 'relay.example'],
  ['ws://relay.example:443#x', 'relay.example'],
])('boundHost(%j) is %j', (address, host) => {
  expect(boundHost(address)).toBe(host)
})
