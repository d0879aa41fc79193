/*
 * Checks the collection rules as plain functions, without a database. The write tests go through
 * `verdictOf`, which folds a list of declarations and then judges one write against the result,
 * with role levels that stay the same at all times. The other tests call the name, description,
 * merge and order key functions directly.
 */
import { expect, test } from 'vitest'
import type { CollectionDeclaration } from '@/protocol/events/collection-events'
import { checkDescription, checkRecordBody } from './checks'
import { foldDeclarations, writeVerdict } from './fold'
import { builtinDescription, COLLECTION_KINDS, isCollectionName } from './kinds'
import { orderKeyBetween } from './order-keys'
import { DAY_MICROS, mergeState } from './records'

const PINS = builtinDescription('pins')!
/**
 * The owner's level is below `MEMBER_LEVEL`, so its writes can pass only through ownership. The
 * viewer has the same level and is refused.
 */
const LEVELS = new Map(Object.entries({ owner: 3, admin: 100, member: 10, viewer: 3 }))
const roleAt = (did: string) => LEVELS.get(did)

type Declared = Pick<CollectionDeclaration, 'sender' | 'sat' | 'd' | 'del'>

/**
 * The fold's clock stands at 100, so a declaration counts as too far ahead only after 100 +
 * `DAY_MICROS`.
 */
function verdictOf(declared: Declared[], author: string, ts: number): string {
  const all = declared.map((each, at) => ({ ...each, id: `d${at}`, o: 'owner', c: 'x.a' }))
  const fold = foldDeclarations('owner', 'x.a', all, roleAt, 100)
  const result = writeVerdict(fold, { author, ts }, roleAt)
  return result.verdict === 'reject' ? result.reason : result.verdict
}

test.each([
  ['o', ['owner']],
  ['a', ['owner', 'admin']],
  ['m', ['owner', 'admin', 'member']],
])('right "%s" admits %j', (w, writers) => {
  const declared = [{ sender: 'owner', sat: 1, d: { ...PINS, w } }]
  // The stranger has no entry in `LEVELS`, which stands for a member without a seat.
  const authors = [...LEVELS.keys(), 'stranger']
  expect(authors.filter((did) => verdictOf(declared, did, 5) === 'apply')).toEqual(writers)
})

test('only the owner creates or revives a collection, and a deletion voids what came before', () => {
  // The admin's declaration is valid in itself, but the fold skips it because nothing exists yet.
  // The write has to wait, since the owner's declaration may still arrive.
  expect(verdictOf([{ sender: 'admin', sat: 1, d: PINS }], 'member', 5)).toBe('pending')
  // The deletion at 20 sets the cutoff. The admin cannot revive the collection at 30, the owner
  // does at 40, the member's deletion lacks the level, and the last one is dated over a day ahead.
  const history = [
    { sender: 'owner', sat: 10, d: PINS },
    { sender: 'admin', sat: 20, del: true },
    { sender: 'admin', sat: 30, d: PINS },
    { sender: 'owner', sat: 40, d: PINS },
    { sender: 'member', sat: 50, del: true },
    { sender: 'admin', sat: 100 + 2 * DAY_MICROS, del: true },
  ]
  expect([15, 35, 55].map((ts) => verdictOf(history, 'member', ts))).toEqual([
    'before_cutoff',
    'no_collection_at_ts',
    'apply',
  ])
})

test('checks names, descriptions and bodies', () => {
  const names = ['pins', 'x.a', 'x.', 'x.A', 'toString', `x.${'a'.repeat(31)}`]
  expect(names.filter(isCollectionName)).toEqual(['pins', 'x.a'])
  expect(Object.values(COLLECTION_KINDS).filter(checkDescription)).toEqual([])
  expect(checkDescription({ ...PINS, r: 'm', sk: 'meta' })).toBe('rule_needs_number')
  expect(checkRecordBody(builtinDescription('hotkeys')!, {})).toBe('tombstone_not_allowed')
  expect(checkRecordBody(PINS, { s: { t: 1 } })).toBe('half_tombstone')
})

test('under rule "m" only a larger number or a removal changes a value', () => {
  // The equal number loses too, and the `tie` field would show if it had replaced the held state.
  const merged = [{ t: 5 }, { t: 7, tie: true }, {}, { t: 8 }, undefined].map((incoming) =>
    mergeState(builtinDescription('read')!, { t: 7 }, incoming),
  )
  expect(merged).toEqual([{ t: 7 }, { t: 7 }, { t: 7 }, { t: 8 }, undefined])
})

// With open bounds the digits 0 and 62 give 31, "V". Neighbours such as "V" and "W" leave no digit
// between them, so the key grows to "VV".
test.each([
  [undefined, undefined, 'V'],
  ['V', undefined, 'l'],
  ['z', undefined, 'zV'],
  [undefined, '1', '0V'],
  ['V', 'W', 'VV'],
  ['1', '12', '11'],
  ['1', '10V', '10G'],
])('the order key between %s and %s is %s', (lower, upper, key) => {
  expect(orderKeyBetween(lower, upper)).toBe(key)
})

test('refuses order keys that leave no room', () => {
  expect(() => orderKeyBetween('W', 'V')).toThrow('order_key_bounds')
  // A key must not end in "0", because no text sorts between "1" and "10".
  expect(() => orderKeyBetween('10')).toThrow('order_key_invalid')
})
