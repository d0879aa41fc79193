import { computed } from 'vue'
import { currentLocale, i18n } from '.'

export interface LanguageChoice {
  value: string
  label: string
}

/** The selectable languages. Each label is in its own language and is never translated. */
export const LANGUAGE_CHOICES: readonly LanguageChoice[] = [
  { value: 'en', label: 'English' },
  { value: 'ru', label: 'Русский' },
  { value: 'es-AR', label: 'Español (Argentina)' },
]

/**
 * Returns the options for a language select, plus `extra` if another device set a language not
 * listed here.
 */
export function languageOptions(extra?: string): LanguageChoice[] {
  const options = [...LANGUAGE_CHOICES]
  if (extra && !options.some(({ value }) => value === extra))
    options.push({ value: extra, label: languageDisplayName(extra) })
  return options
}

/** Returns the name of a language in `locale`, by default in that language itself. */
export function languageDisplayName(code: string, locale = code): string {
  try {
    return new Intl.DisplayNames([locale], { type: 'language' }).of(code) ?? code
  } catch {
    return code // not a valid language tag
  }
}

export const useInterfaceLanguage = () => ({
  language: computed(currentLocale),
  t: i18n.global.t,
})
