import { createI18n, type PluralizationRule } from 'vue-i18n'
import english from './en.json'
import { findMessage } from './find-message'

/** The canonical locale codes. If a language tag matches several, the first wins. */
export const SUPPORTED_LOCALES = ['en', 'ru', 'es-AR'] as const
export type LocaleCode = (typeof SUPPORTED_LOCALES)[number]

type MessageTable = Record<string, string>

const STORED_CHOICE = 'kiv-locale'
const storage = openStorage()

const tables: Record<Exclude<LocaleCode, 'en'>, () => Promise<{ default: MessageTable }>> = {
  ru: () => import('./ru.json'),
  'es-AR': () => import('./es-AR.json'),
}

/** Russian plural rule: one, few or many. Messages with only two forms use singular and plural. */
const russianForm: PluralizationRule = (count, forms) => {
  if (count < 0) return 0 // no count was given
  if (forms < 3) return count === 1 ? 0 : 1
  const [last, lastTwo] = [count % 10, count % 100]
  if (last === 1 && lastTwo !== 11) return 0
  return last >= 2 && last <= 4 && (lastTwo < 10 || lastTwo >= 20) ? 1 : 2
}

export const pluralizationRules = { ru: russianForm }

const messages: Record<string, MessageTable> = { en: english }

/** The app's translations. Messages missing from the current language fall back to English. */
export const i18n = createI18n({
  legacy: false,
  locale: detectLocale(),
  fallbackLocale: 'en',
  messages,
  messageResolver: findMessage,
  pluralRules: pluralizationRules,
  missingWarn: false,
  fallbackWarn: false,
  warnHtmlMessage: false,
})

/** Translates a key outside of Vue components. */
export const translate = (key: string, named: Record<string, unknown> = {}): string =>
  i18n.global.t(key, named)

/** Whether there is a text for the key. For keys that are built from a code that others chose. */
export const hasTranslation = (key: string): boolean => i18n.global.te(key, 'en')

export const currentLocale = (): LocaleCode => i18n.global.locale.value as LocaleCode

/** Returns the supported locale that best matches a tag such as "es-MX", or undefined. */
export function matchLocale(tag: string | null | undefined): LocaleCode | undefined {
  if (!tag) return undefined
  const wanted = tag.toLowerCase()
  return (
    SUPPORTED_LOCALES.find((code) => code.toLowerCase() === wanted) ??
    SUPPORTED_LOCALES.find((code) => primaryPart(code) === primaryPart(wanted))
  )
}

/** Returns the locale last used on this device. */
export function storedLocale(): LocaleCode | undefined {
  return matchLocale(storage?.getItem(STORED_CHOICE))
}

export function detectLocale(): LocaleCode {
  return storedLocale() ?? matchLocale(globalThis.navigator?.language) ?? 'en'
}

let askedLast: LocaleCode | undefined

/** Loads a language and switches to it, unless another language was requested in the meantime. */
export async function loadLocale(code: string): Promise<void> {
  if (!isSupported(code)) return
  askedLast = code
  if (!i18n.global.availableLocales.includes(code)) await loadMessages(code)
  if (code === askedLast) show(code)
}

/** Loads the texts of a language without switching to it. */
export async function loadMessages(code: string): Promise<void> {
  if (!isSupported(code) || code === 'en' || i18n.global.availableLocales.includes(code)) return
  i18n.global.setLocaleMessage(code, (await tables[code]()).default)
}

function show(code: LocaleCode): void {
  i18n.global.locale.value = code
  if (globalThis.document) document.documentElement.lang = code
  try {
    storage?.setItem(STORED_CHOICE, code)
  } catch (error) {
    console.warn('[Locales] The language is not remembered on this device:', error)
  }
}

function isSupported(code: string): code is LocaleCode {
  return SUPPORTED_LOCALES.some((supported) => supported === code)
}

function primaryPart(tag: string): string | undefined {
  return tag.toLowerCase().split('-')[0]
}

/**
 * Returns undefined if storage is blocked; browsers then throw on merely accessing `localStorage`.
 */
function openStorage(): Storage | undefined {
  try {
    return globalThis.localStorage
  } catch {
    return undefined
  }
}

if (currentLocale() !== 'en')
  loadLocale(currentLocale()).catch((error: unknown) =>
    console.warn('[Locales] Texts stay English, their table did not load:', error),
  )
