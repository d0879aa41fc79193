/*
 * Tests how the app picks, loads and stores its language, and how it resolves plural forms and
 * unusual keys. The module under test reads the device language and the storage while it is being
 * imported, and may then start to load a table. So the tests of that behaviour first set up
 * globals, `stored` and table mocks, and only then call `openPage` for a fresh copy. Loads that
 * start this way are not awaited by the import, hence the polling with `until`.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { sleep } from '@/base/sleep'
import { LANGUAGE_CHOICES, languageOptions } from './language-choices'
import { matchLocale } from '.'
import { until } from '@test/support/until'

let stored: Map<string, string>

beforeEach(() => {
  // The fake storage closes over this constant and not over `stored`, so a late write from an
  // earlier test's module copy cannot reach the next test's map.
  const values = new Map<string, string>()
  stored = values
  vi.stubGlobal('document', { documentElement: { lang: '' } })
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => values.get(key) ?? null,
    setItem: (key: string, value: string) => void values.set(key, value),
  })
})

afterEach(() => {
  vi.unstubAllGlobals()
  // `vi.resetModules` keeps mock registrations, so a held back or failing table would otherwise
  // carry over into later tests.
  vi.doUnmock('./ru.json')
  vi.doUnmock('./es-AR.json')
})

/** Imports a fresh copy of the module, as on a page load on a device with this language. */
async function openPage(deviceLanguage: string) {
  vi.stubGlobal('navigator', { language: deviceLanguage })
  // Without the reset, the import would return the cached copy with the language and storage that
  // it found earlier.
  vi.resetModules()
  return import('.')
}

/** Delays the import of a message table until the returned function is called. */
function holdBack(file: './ru.json' | './es-AR.json', table: Record<string, string>) {
  let arrive = () => {}
  // A promise runs its executor at once, so `arrive` is already the real resolver when it is
  // returned.
  const arrival = new Promise<void>((resolve) => (arrive = resolve))
  vi.doMock(file, () => arrival.then(() => ({ default: table })))
  return arrive
}

/**
 * For checks that something does not happen: there is no change to poll for, so pending promise
 * callbacks get 20 ms to run.
 */
const settled = () => sleep(20)

describe('choosing a language', () => {
  // "es-MX" equals no code, but shares the primary part "es" with "es-AR". "ru_RU" has no hyphen
  // to split at, so its primary part stays "ru_ru" and matches nothing.
  it.each([
    ['es-MX', 'es-AR'],
    ['ES-ar', 'es-AR'],
    ['EN-us', 'en'],
    ['ru-RU', 'ru'],
    ['ru_RU', undefined],
    ['de', undefined],
    ['', undefined],
    [null, undefined],
  ])('matches %s to %s', (tag, code) => expect(matchLocale(tag)).toBe(code))

  it.each([
    { device: 'es-MX', choice: undefined, shown: 'es-AR' },
    { device: 'pt-BR', choice: undefined, shown: 'en' },
    { device: 'en-US', choice: 'ES-ar', shown: 'es-AR' },
    { device: 'ru-RU', choice: 'de', shown: 'ru' },
  ])(
    'starts in $shown when the device language is $device and the stored choice is $choice',
    async (given) => {
      // Must come before `openPage`, because the start language is detected during the import. The
      // choice "de" matches no locale, so the device language decides.
      if (given.choice) stored.set('kiv-locale', given.choice)
      const { currentLocale } = await openPage(given.device)
      expect(currentLocale()).toBe(given.shown)
    },
  )

  it('switches language when localStorage is blocked', async () => {
    vi.stubGlobal('localStorage', undefined)
    // The getter makes the mere access throw, which a stubbed value cannot do. It has to be
    // configurable so that `vi.unstubAllGlobals` can replace it afterwards.
    Object.defineProperty(globalThis, 'localStorage', {
      configurable: true,
      get: () => {
        throw new DOMException('denied', 'SecurityError')
      },
    })
    const { currentLocale, loadLocale } = await openPage('en-US')
    await loadLocale('ru')
    expect(currentLocale()).toBe('ru')
  })

  it('adds an unsupported language to the options under its native name', () => {
    expect(languageOptions('ru')).toEqual(LANGUAGE_CHOICES)
    expect(languageOptions('de').at(-1)).toEqual({ value: 'de', label: 'Deutsch' })
    // A space is not allowed in a language tag, so `Intl.DisplayNames` throws and the code itself
    // becomes the label.
    expect(languageOptions('no tag').at(-1)).toEqual({ value: 'no tag', label: 'no tag' })
  })
})

describe('loading a language', () => {
  it('shows English until the table has loaded, then stores the language', async () => {
    // The table has just one text, so that `common.close` below has to come from the English
    // fallback.
    const russianArrives = holdBack('./ru.json', { 'common.cancel': 'Отмена' })
    const { translate } = await openPage('ru-RU')
    expect(translate('common.cancel')).toBe('Cancel')
    // The locale is already "ru" here, but it is stored only once its table has arrived.
    expect(stored.get('kiv-locale')).toBeUndefined()

    russianArrives()
    await until(() => expect(translate('common.cancel')).toBe('Отмена'))
    expect(translate('common.close')).toBe('Close')
    expect(stored.get('kiv-locale')).toBe('ru')
    expect(document.documentElement.lang).toBe('ru')
  })

  it('keeps the most recently requested language when an earlier table loads late', async () => {
    const russianArrives = holdBack('./ru.json', { 'common.cancel': 'Отмена' })
    const { currentLocale, i18n, loadLocale } = await openPage('ru-RU')
    // English needs no loading, so this switches at once and makes "en" the language asked for
    // last.
    await loadLocale('en')
    russianArrives()
    await until(() => expect(i18n.global.availableLocales).toContain('ru'))
    // The table is registered just before `loadLocale` compares its code with the last one asked
    // for. Without this wait, the checks could pass before a wrong switch happens.
    await settled()
    expect(currentLocale()).toBe('en')
    expect(stored.get('kiv-locale')).toBe('en')
    expect(document.documentElement.lang).toBe('en')
  })

  it('keeps the current language for an unknown code or a table that fails to load', async () => {
    vi.doMock('./es-AR.json', () => Promise.reject(new Error('offline')))
    const { currentLocale, loadLocale } = await openPage('en-US')
    // Codes must match exactly here, unlike in `matchLocale`, so "es-ar" returns without trying
    // the failing import.
    await loadLocale('es-ar')
    // The rejection leaves `loadLocale` before it reaches the switch, so neither the locale nor
    // the storage changes.
    await expect(loadLocale('es-AR')).rejects.toThrow()
    expect(currentLocale()).toBe('en')
    expect(stored.size).toBe(0)
  })
})

describe('pluralization', () => {
  const forms = { few: 'один | два | пять', two: 'сервер | серверы' }

  // 21 ends in 1 and takes the first form, but 11 is excepted and takes the third. 112 ends in 2,
  // yet its last two digits, 12, lie between 10 and 20, so it takes the third as well. With two
  // forms only exactly 1 is singular, so 21 is plural.
  it.each([
    ['few', 'один', [1, 21, 101]],
    ['few', 'два', [2, 3, 4, 22, 104]],
    ['few', 'пять', [0, 5, 11, 12, 14, 19, 111, 112]],
    ['two', 'сервер', [1]],
    ['two', 'серверы', [0, 2, 11, 21]],
  ])('Russian "%s" message uses the form %s for counts %j', async (key, form, counts) => {
    const { i18n } = await openPage('en-US')
    // Sets the forms directly, so the real Russian table is not loaded.
    i18n.global.setLocaleMessage('ru', forms)
    i18n.global.locale.value = 'ru'
    expect(counts.map((count) => i18n.global.t(key, count))).toEqual(counts.map(() => form))
    // A named `count` has to select the same form as a plain number.
    expect(counts.map((count) => i18n.global.t(key, { count }))).toEqual(counts.map(() => form))
  })

  it('uses the first form without a count, and English plural rules for fallback messages', async () => {
    const { i18n, translate } = await openPage('en-US')
    i18n.global.setLocaleMessage('ru', forms)
    i18n.global.locale.value = 'ru'
    // Without a count the plural rule gets a negative number, for which it returns form 0.
    expect(translate('few')).toBe('один')
    expect(i18n.global.t('playlists.tracks', 21)).toBe('21 tracks')
    expect(i18n.global.t('playlists.tracks', 0)).toBe('0 tracks')
  })
})

it('resolves keys that are prefixes of other keys, empty messages and escaped characters', async () => {
  const { i18n, translate } = await openPage('en-US')
  // Adds further English texts to the same `i18n` instance, as it is imported after the reset in
  // `openPage`.
  await import('./on-demand')
  // This key is a text and also the beginning of the next key. Both resolve because `findMessage`
  // looks up the whole key and does not follow the dots as a path.
  expect(translate('call.platform.no_telecom')).toContain('No system call stack')
  expect(translate('call.platform.no_telecom.title')).toBe('The app shows the call itself')
  // An empty string counts as a found text; a check for truthiness in the resolver would show the
  // key instead.
  expect(translate('node_gate.hint.open')).toBe('')
  expect(translate('contacts.error_card_address')).toContain('key@pool')
  expect(i18n.global.te('refusal.no_such_code')).toBe(false)
})
