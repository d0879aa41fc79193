/*
 * Renders each message table twice, once through the app's `findMessage` and once through
 * vue-i18n's own compiler, and expects equal text for each key.
 */
import { expect, it, vi } from 'vitest'
import { createI18n, type I18nOptions } from 'vue-i18n'
import { pluralizationRules, SUPPORTED_LOCALES } from '.'
import { findMessage } from './find-message'

const TABLES = [...SUPPORTED_LOCALES, 'en-on-demand']

it.each(TABLES)('renders all texts as the library does (%s)', async (locale) => {
  // With this flag false the library keeps its message compiler, which `theirs` needs for raw
  // strings.
  vi.stubGlobal('__INTLIFY_DROP_MESSAGE_COMPILER__', false)
  const { default: table } = (await import(`./${locale}.json`)) as {
    default: Record<string, string>
  }
  const options: I18nOptions & { legacy: false } = {
    legacy: false,
    locale,
    messages: { [locale]: table },
    pluralRules: pluralizationRules,
    warnHtmlMessage: false,
  }
  const theirs = createI18n(options).global
  const ours = createI18n({ ...options, messageResolver: findMessage }).global
  for (const [key, text] of Object.entries(table)) {
    // A quoted literal such as `{'@'}` does not match `\w+`, so it gets no value.
    const names = [...text.matchAll(/\{(\w+)\}/g)].map(([, name = '']) => name)
    // The library writes into the values that it gets, so each call has its own.
    const values = Object.fromEntries(names.map((name) => [name, `<${name}>`]))
    // In Russian, 1 picks the first form, 2 the second, 0 and 5 the third.
    for (const count of text.includes('|') ? [0, 1, 2, 5] : [1])
      expect(ours.t(key, { ...values }, count)).toBe(theirs.t(key, { ...values }, count))
  }
})
