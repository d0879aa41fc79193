/*
 * Checks that parseValue accepts short owners, names and keys, but refuses a record if one exceeds
 * 4096 characters.
 */
import { expect, it } from 'vitest'
import { parseValue } from './collection-events'

it.each(['co', 'cc', 'ck'])('refuses a record whose %s is too long for a database key', (field) => {
  const event = { T: 'SV', S: 'did:a', co: 'did:b', cc: 'pins', ck: 'msg:1', tb: 1 }
  expect(parseValue('1', event)).toBeDefined()
  expect(parseValue('1', { ...event, [field]: 'W'.repeat(10_000) })).toBeUndefined()
})
