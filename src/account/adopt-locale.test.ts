/*
 * Runs `adoptDeviceLocale` with the stored language and the settings action mocked, and checks
 * what it hands to `changeSettings`. Each case sets the device's language and the account's
 * stamps, while the account's own language stays 'en'.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { storedLocale } from '@/locales'
import type { LocalUserRow } from '@/storage/schema'
import { changeSettings } from '@/storage/settings/actions'
import { adoptDeviceLocale } from './adopt-locale'

vi.mock('@/locales', () => ({ storedLocale: vi.fn() }))
vi.mock('@/storage/settings/actions', () => ({ changeSettings: vi.fn() }))

beforeEach(() => void vi.spyOn(console, 'log').mockReturnValue())

it.each<[string, ReturnType<typeof storedLocale>, Record<string, number>, boolean]>([
  ['the account never chose one', 'ru', { theme: 5 }, true],
  ['the account chose one', 'ru', { language: 5 }, false],
  ['both have the same language', 'en', {}, false],
  ['the device has none', undefined, {}, false],
])(
  "copies the device's language to the account only if the account has none: %s",
  async (_, stored, stamps, taken) => {
    vi.mocked(storedLocale).mockReturnValue(stored)
    // A stamp for `theme` alone does not count as a chosen language, so the first case copies
    // 'ru'.
    const user = { settings: { language: 'en' }, settingsStamps: stamps } as unknown as LocalUserRow
    await adoptDeviceLocale(user)
    expect(vi.mocked(changeSettings).mock.calls).toEqual(taken ? [[{ language: 'ru' }]] : [])
    // The mock is shared by all cases, so the call of the first one would otherwise be counted in
    // the next.
    vi.mocked(changeSettings).mockClear()
  },
)
