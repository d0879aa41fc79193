/*
 * Pins down the tables of event codes and the rules built on them: flags, log streams, sender
 * checks, chat types, language tags and built-in roles. Expected values are written out by hand,
 * so moving a code between sets shows up as a changed row. Several cases cover fallbacks for
 * values that no table lists.
 */
import { expect, test } from 'vitest'
import {
  classifyStream,
  EPHEMERAL_TYPES,
  EVENT_TYPE_TO_STREAM,
  isContentBearingType,
  isDeclaringChatMetadata,
  isEphemeralType,
  isLanguageTag,
  isLoggedType,
  isNeverLoggedType,
  isPersistentType,
  normalizeChatType,
  PERSISTENT_TYPES,
  senderCheckClass,
  senderCheckClassOf,
} from './codes'
import { ALL_PERMISSIONS, BUILTIN_ROLES } from './trust/roles'

// Flags: P persistent, E ephemeral, C has a content part, L logged, N never logged.
test.each([
  ['G', 'PL', 'membership', 'deferred'],
  ['J', 'PCL', 'membership', 'deferred'],
  ['K', 'PL', 'membership', 'seated'],
  ['CK', 'PCL', 'membership', 'seated'],
  ['SC', 'PCL', 'membership', 'seated'],
  ['M', 'PCL', 'messages', 'seated'],
  ['D', 'PL', 'messages', 'seated'],
  ['ST', 'L', 'messages', 'seated'],
  ['FA', 'PCL', 'media', 'seated'],
  ['FI', 'PL', 'media', 'seated'],
  ['TD', 'PL', 'threads', 'seated'],
  ['RR', 'ECL', 'receipts', 'seated'],
  ['SP', 'L', 'stickers', 'seated'],
  ['CE', 'PCL', 'calls', 'seated'],
  ['CSA', 'EN', 'messages', 'deferred'],
  ['BRS', 'EN', 'messages', 'unsigned'],
  ['CS', 'ECN', 'messages', 'seated'],
  ['TY', 'EN', 'messages', 'seated'],
  ['SV', 'CN', 'messages', 'seated'],
  ['LR', '', 'messages', 'unclassified'],
  ['KN', '', 'messages', 'seated'],
  ['constructor', '', 'messages', 'seated'],
])('event code %s has flags "%s", stream %s and sender check %s', (code, kinds, stream, check) => {
  // The order here must match the order of letters in the table, since the letters are joined into
  // one string. "constructor" has no flags because the lookups use sets and maps, which don't find
  // names inherited from Object.
  const held = [
    isPersistentType(code) && 'P',
    isEphemeralType(code) && 'E',
    isContentBearingType(code) && 'C',
    isLoggedType(code) && 'L',
    isNeverLoggedType(code) && 'N',
  ]
  expect(held.filter(Boolean).join('')).toBe(kinds)
  expect([classifyStream(code), senderCheckClass(code)]).toEqual([stream, check])
})

test('logs every history event, plus sticker, sticker pack and receipt events, but no other ephemeral one', () => {
  const logged = [...EVENT_TYPE_TO_STREAM.keys()]
  // The codes come out in stream order: messages, receipts, stickers. Of the three, only RR is
  // also ephemeral, which is why the last check finds it alone.
  expect(logged.filter((code) => !isPersistentType(code))).toEqual(['ST', 'RR', 'SP'])
  expect([...PERSISTENT_TYPES].filter((code) => !isLoggedType(code))).toEqual([])
  expect([...EPHEMERAL_TYPES].filter(isLoggedType)).toEqual(['RR'])
})

test('defers the sender check for chat metadata that declares a chat class', () => {
  // An empty ct does not count as declared, so the plain event stays seated. An empty kp array is
  // truthy and is enough to defer the check.
  const event = { T: 'CM', S: 'did:a', cn: 'name', ct: '' }
  expect([event, { ...event, im: 'open' }, { ...event, kp: [] }].map(senderCheckClassOf)).toEqual([
    'seated',
    'deferred',
    'deferred',
  ])
  // A class field matters only on a CM event.
  expect(isDeclaringChatMetadata({ T: 'G', S: 'did:a', ct: 'group' })).toBe(false)
})

test('normalizes unknown chat types and validates language tags', () => {
  expect(['private', 'channel', 'toString', '', null].map(normalizeChatType)).toEqual([
    'direct',
    'channel',
    'group',
    'group',
    'group',
  ])
  // The fifth tag fits the pattern but has 2 + 4 × 9 = 38 characters, over the limit of 35.
  expect(['ru', 'es-AR', 'EN', 'e', `en${'-abcdefgh'.repeat(4)}`, 5].map(isLanguageTag)).toEqual([
    true,
    true,
    false,
    false,
    false,
    false,
  ])
})

test('built-in roles have the expected levels and ordered permissions', () => {
  // Permissions are shown as positions counted from 1, so one missing from the full list would
  // appear as 0. The role's own order is kept, as in "21 3" for the viewer.
  const numbers = [...BUILTIN_ROLES.values()].map(({ code, level, permissions }) => [
    code,
    level,
    permissions.map((permission) => ALL_PERMISSIONS.indexOf(permission) + 1).join(' '),
  ])
  expect(numbers).toEqual([
    ['creator', 1000, '1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21'],
    ['admin', 100, '1 2 3 4 5 7 8 9 11 12 15 18 19 20 21'],
    ['mod', 50, '1 2 3 4 5 7 8 18 19 20 21'],
    ['member', 10, '1 2 3 7 8 18 19 20 21'],
    ['restricted', 5, '1 2 3 21'],
    ['viewer', 3, '21 3'],
  ])
})
