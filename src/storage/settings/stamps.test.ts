/*
 * Checks the rules that let devices exchange settings without a coordinator: which keys may leave
 * a device, how a change gets its stamp, and which of two values survives a merge. The functions
 * under test get their times and stamps as arguments, so small made-up numbers are enough. The
 * last test combines the rules by merging whole device states in several orders.
 */
import { expect, test } from 'vitest'
import { settingOrDefault } from './registry'
import {
  DEVICE_LOCAL_SETTINGS,
  incomingWins,
  mergeStampedSettings,
  nextStamp,
  settingScope,
  stampSettingChanges,
  syncableSettings,
  syncableStamps,
} from './stamps'
import type { SettingStamps } from './stamps'
import type { Settings } from './registry'

test('settingOrDefault returns the stored value, or else the default', () => {
  expect(settingOrDefault({ enterToSend: false }, 'enterToSend')).toBe(false)
  // Null counts as not stored, whereas the false above is a real value and is kept.
  expect(settingOrDefault({ presenceMode: null }, 'presenceMode')).toBe('full')
  expect(settingOrDefault(undefined, 'fontSize')).toBe('medium')
})

test('syncs only account settings, never device settings', () => {
  // `unknown` is not registered and so counts as a device setting; `language` is an account
  // setting but is dropped because its value is undefined.
  const settings = { fontSize: 'large', theme: 'dark', unknown: 1, language: undefined }
  expect(syncableSettings(settings)).toEqual({ theme: 'dark' })
  expect(syncableStamps({ fontSize: 4, theme: 5 })).toEqual({ theme: 5 })
  expect(syncableSettings({ fontSize: 'large' })).toBeNull()
  // `constructor` guards the lookup against names that every plain object inherits.
  expect(['constructor', 'sidebarWidth', 'theme'].map(settingScope)).toEqual([
    'device',
    'device',
    'account',
  ])
  expect(DEVICE_LOCAL_SETTINGS).toHaveLength(16)
})

test.each([
  [undefined, 100],
  [500, 501],
  [99, 100],
  [100, 101],
])('nextStamp after %s at time 100 is %s', (previous, stamp) => {
  expect(nextStamp(previous, 100)).toBe(stamp)
})

test('gives changed and removed account settings a new stamp', () => {
  const before = { theme: 'dark', language: 'en', fontSize: 'small', ringtone: { kind: 'own' } }
  const after = { theme: 'dark', fontSize: 'large', ringtone: { kind: 'none' }, recordMode: 'note' }
  const stamps = { theme: 1, language: 200 }
  // `theme` is unchanged and keeps 1. The removed `language` gets max(100, 200 + 1) = 201, and
  // `ringtone`, which had no stamp, gets 100. The changed `fontSize` and `recordMode` belong to
  // the device and get none.
  expect(stampSettingChanges(before, after, stamps, 100)).toEqual({
    theme: 1,
    language: 201,
    ringtone: 100,
  })
})

// Each row holds the title, the local value and stamp, the incoming value and stamp, `allowZero`,
// and whether the incoming value wins. Equal stamps are decided by comparing the values' JSON
// text.
test.each<[string, [unknown, number], [unknown, number], boolean, boolean]>([
  ['an incoming value with a newer stamp wins', ['a', 1], ['b', 2], true, true],
  ['an incoming value with an older stamp loses', ['a', 2], ['b', 1], true, false],
  ['with equal stamps, a greater incoming value wins', ['a', 1], ['b', 1], true, true],
  ['with equal stamps, a smaller incoming value loses', ['b', 1], ['a', 1], true, false],
  ['an unstamped value loses to a stamped one', ['a', 1], ['b', 0], true, false],
  ['with no stamps, the incoming value wins if allowZero is set', ['b', 0], ['a', 0], true, true],
  ['with no stamps, the incoming value loses without allowZero', ['b', 0], ['a', 0], false, false],
])(
  'merging a setting from another device: %s',
  (_, [value, stamp], [newValue, newStamp], allowZero, wins) => {
    const incoming = { value: newValue, stamp: newStamp }
    expect(incomingWins({ value, stamp }, incoming, allowZero)).toBe(wins)
  },
)

test('devices converge on the same settings in any merge order', () => {
  const states: { settings: Settings; stamps: SettingStamps }[] = [
    { settings: { theme: 'a', language: 'ru' }, stamps: { theme: 5, language: 900 } },
    {
      settings: { theme: 'b', language: 'en', fontSize: 'large' },
      stamps: { theme: 5, language: 7 },
    },
    { settings: { theme: 'c', ringback: null }, stamps: { theme: 4, ringback: 1 } },
  ]
  // The first state in the order acts as the local device, and the others are merged into it one
  // by one.
  const merge = (order: number[]) =>
    order
      .map((n) => states[n]!)
      .reduce((into, from) =>
        mergeStampedSettings(into.settings, into.stamps, from.settings, from.stamps),
      )
  for (const order of [
    [0, 1, 2],
    [1, 2, 0],
    [2, 1, 0],
    [2, 0, 1, 2],
  ]) {
    const { settings, stamps } = merge(order)
    // Themes "a" and "b" tie at stamp 5 and "b" is greater, while "c" loses with stamp 4. A null
    // value is kept, unlike undefined.
    expect(syncableSettings(settings)).toEqual({ theme: 'b', language: 'ru', ringback: null })
    expect(stamps).toEqual({ theme: 5, language: 900, ringback: 1 })
    // Device settings are never taken from an incoming state, so "large" remains only when state 1
    // is the starting point.
    expect(settings['fontSize']).toBe(order[0] === 1 ? 'large' : undefined)
  }
})
