import { computed } from 'vue'
import { currentLocale, i18n } from '.'

export interface LanguageChoice {
  value: string
  label: string
}

/** Each language under its own name, which is never translated. */
export const LANGUAGE_CHOICES: readonly LanguageChoice[] = [
  { value: 'en', label: 'English' },
  { value: 'ru', label: 'Русский' },
  { value: 'es-AR', label: 'Español (Argentina)' },
]

/** The choices of a select that must also show a language set on another device. */
export function languageOptions(extra?: string): LanguageChoice[] {
  const options = [...LANGUAGE_CHOICES]
  if (extra && !options.some(({ value }) => value === extra))
    options.push({ value: extra, label: languageDisplayName(extra) })
  return options
}

/** The name of a language in that language. */
export function languageDisplayName(code: string): string {
  try {
    return new Intl.DisplayNames([code], { type: 'language' }).of(code) ?? code
  } catch {
    return code // no language tag
  }
}

export const useInterfaceLanguage = () => ({
  language: computed(currentLocale),
  t: i18n.global.t,
})
