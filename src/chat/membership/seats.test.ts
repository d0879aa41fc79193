/*
 * Runs `foldEntry` and `decideExit` over tables of cases, with no database or network. The cases
 * start from one of two base seats, open since minute 10 or closed at minute 20, and change only
 * the fields that matter. What decides a case is mostly where its minute falls against those two,
 * and whether each side is bound. `foldEntry` returns only a patch, so the test lays it over the
 * seat before comparing.
 */
import { expect, it } from 'vitest'
import { decideExit, foldEntry, type Seat, type SeatEntry, type SeatExit } from './seats'

/**
 * Each call makes a new Date, so two equal minutes are different objects. The merge rules
 * therefore compare them through Number().
 */
const at = (minute: number) => new Date(Date.UTC(2024, 0, 1, 0, minute))

/**
 * It has no `profileAt`, `muteAt` or `pictureAt`, so a first name, mute or picture from a join
 * counts as newer at any minute. Cases that test the order of such changes must set these times
 * themselves.
 */
const active: Seat = {
  id: 'seat',
  chatId: 'chat',
  avatarId: 'did:boris',
  avatarDid: 'did:boris',
  avatarName: 'Boris',
  hotPublicKey: 'first',
  hotKeyAt: at(10),
  introducedAt: at(10),
  roles: ['admin'],
  rolesAt: at(10),
  language: 'ru',
  languageAt: at(10),
  avatarImage: 'bytes',
  isActive: true,
}
const closed: Seat = { ...active, isActive: false, leftAt: at(20), leftReason: 'left' }

// Each row holds a title, changes to the active seat, the entry, and the fields expected
// afterwards. For example, the unbound join at minute 21 is later than the leave at 20, but the
// stay is bound, so the seat stays closed and keeps the name Boris. An entry without a hot key
// counts as an invite: after the leave it reopens the seat, keeps the mute of 7 and sets
// `awaitedSince` to 20. A join at 22 then clears that mark, while one at 19 does not.
it.each<[string, Partial<Seat>, Omit<SeatEntry, 'at'> & { minute: number }, object]>([
  ['a later key', active, { minute: 11, hotPublicKey: 'second' }, { hotPublicKey: 'second' }],
  ['an earlier key', active, { minute: 9, hotPublicKey: 'second' }, { hotPublicKey: 'first' }],
  [
    'an earlier key with a signed timestamp',
    active,
    { minute: 9, hotPublicKey: 'second', bound: true },
    { hotPublicKey: 'second', hotKeyBound: true },
  ],
  [
    'an unbound key after a bound one',
    { ...active, hotKeyBound: true },
    { minute: 11, hotPublicKey: 'second' },
    { hotPublicKey: 'first' },
  ],
  [
    'a higher language tag with the same timestamp',
    active,
    { minute: 10, hotPublicKey: 'first', language: 'uk' },
    { language: 'uk' },
  ],
  [
    'a lower language tag with the same timestamp',
    active,
    { minute: 10, hotPublicKey: 'first', language: 'en' },
    { language: 'ru' },
  ],
  [
    'a picture file that replaces an inline picture',
    active,
    { minute: 11, hotPublicKey: 'first', avatarImageFile: 'file' },
    { avatarImageFile: 'file', avatarImage: undefined },
  ],
  [
    'a mute from before the last change of name',
    { ...active, profileAt: at(15), muteAt: at(9), avatarName: 'Bo' },
    { minute: 12, hotPublicKey: 'first', avatarName: 'Boris', mutedUntil: 7 },
    { mutedUntil: 7, avatarName: 'Bo' },
  ],
  [
    'a change of name, as a row from before there was a time of the mute',
    { ...active, profileAt: at(9), mutedUntil: 7 },
    { minute: 12, hotPublicKey: 'first', avatarName: 'Bo' },
    { muteAt: at(9), profileAt: at(12) },
  ],
  [
    'a mute from before the last one',
    { ...active, muteAt: at(15), mutedUntil: 0 },
    { minute: 12, hotPublicKey: 'first', mutedUntil: 7 },
    { mutedUntil: 0 },
  ],
  [
    'a rejoin',
    closed,
    { minute: 21, inviterDid: 'did:clara' },
    {
      isActive: true,
      introducedAt: at(21),
      leftAt: undefined,
      roles: ['member'],
      inviterDid: 'did:clara',
      mutedUntil: 0,
    },
  ],
  [
    'an invite after the leave',
    { ...closed, mutedUntil: 7 },
    { minute: 21 },
    { isActive: true, awaitedSince: at(20), mutedUntil: 7 },
  ],
  [
    'a join after that invite',
    { awaitedSince: at(20) },
    { minute: 22, hotPublicKey: 'first' },
    { awaitedSince: undefined },
  ],
  [
    'a late join from before the leave',
    { awaitedSince: at(20) },
    { minute: 19, hotPublicKey: 'first' },
    { awaitedSince: at(20) },
  ],
  [
    'an update from before the leave',
    closed,
    { minute: 20, avatarName: 'Bo', inviterDid: 'did:clara' },
    { isActive: false, avatarName: 'Boris', roles: ['admin'], leftAt: at(20) },
  ],
  [
    'an unbound join after a bound leave',
    { ...closed, periodBound: true },
    { minute: 21, avatarName: 'Bo' },
    { isActive: false, avatarName: 'Boris' },
  ],
])('foldEntry merges %s into a seat', (_, seat, { minute, ...entry }, expected) => {
  const whole = { ...active, ...seat }
  const { patch } = foldEntry(whole, { ...entry, at: at(minute) }, { defaultRole: 'member' })
  // Fields that the patch sets to undefined overwrite the seat's values here, which is how the
  // inline picture 'bytes' disappears once a file replaces it.
  expect({ ...whole, ...patch }).toMatchObject(expected)
})

it('the higher role wins when two are granted at the same time', () => {
  // Both grants carry the seat's own `rolesAt`, minute 10, so time cannot decide. 'mod' loses to
  // the held 'admin' by role level; 'creator' is taken before times or levels are compared.
  const granted = (role: string) => {
    const entry = { at: at(10), roles: [role] }
    return foldEntry(active, entry, { defaultRole: 'member', roleAuthority: true }).patch.roles
  }
  expect(['creator', 'mod'].map(granted)).toEqual([['creator'], ['admin']])
})

// An empty last column means an unbound leave at minute 20. On the closed seat that repeats the
// recorded exit, hence "duplicate". A bound leave at 15 replaces the one at 20, but not a removal
// at 20.
it.each<[string, Seat | undefined, Partial<SeatExit>]>([
  ['apply', active, {}],
  ['stale', active, { at: at(9) }],
  ['stale', { ...active, periodBound: true }, {}],
  ['apply', { ...active, periodBound: true }, { bound: true }],
  ['duplicate', closed, {}],
  ['stale', closed, { at: at(9) }],
  ['not_member', closed, { reason: 'removed', removedBy: 'did:anna' }],
  ['apply', closed, { at: at(15), bound: true }],
  ['not_member', { ...closed, leftReason: 'removed' }, { at: at(15), bound: true }],
  ['not_member', undefined, {}],
])('decideExit returns "%s" (case %#)', (verdict, seat, exit) => {
  expect(decideExit(seat, { at: at(20), reason: 'left', ...exit })).toBe(verdict)
})
