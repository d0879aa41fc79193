/** What is known of a track's language: a tag such as "pt-BR", and a name that may contain one. */
export interface TrackLabels {
  lang?: string | undefined
  name?: string | undefined
}

const TAG = /^[a-z]{2,3}(?:[-_][a-z\d]{2,8})*$/i
/** The languages in which a track's name is expected to be written, besides its own. */
const NAMING_LANGUAGES = ['ru', 'en', 'es', 'de', 'fr', 'it', 'pt']
const LETTERS = Array.from({ length: 26 }, (_, at) => String.fromCodePoint(97 + at))

/** Returns undefined if the platform rejects the tag. */
function canonicalTag(tag: string): string | undefined {
  try {
    return Intl.getCanonicalLocales(tag)[0]
  } catch {
    return undefined
  }
}

/** Makes equal tags equal strings: "POR-br" becomes "pt-br". */
export function normalizeLangTag(tag: string | undefined): string | undefined {
  const written = tag?.trim()
  const normal = written && (canonicalTag(written) ?? written).toLowerCase()
  return normal && normal !== 'und' ? normal : undefined
}

export const primaryLanguage = (tag: string): string => tag.split('-', 1)[0]!

/**
 * Reads a word as a language tag, and returns its two-letter code. Unless `isLenient`, it has to be
 * in capitals, because words like "de" and "it" are common in titles.
 */
export function languageCodeOf(text: string, isLenient: boolean): string | undefined {
  const word = text.trim()
  if (!TAG.test(word) || (!isLenient && word !== word.toUpperCase())) return undefined
  const tag = canonicalTag(word.replaceAll('_', '-'))
  const code = tag && primaryLanguage(tag).toLowerCase()
  return code?.length === 2 && englishNames()?.of(code) ? code : undefined
}

let english: Intl.DisplayNames | undefined
const englishNames = () => (english ??= displayNames('en'))

let index: { name: string; code: string }[] | undefined

/** The names of all languages. It takes a while to build, so it waits for the first name. */
const languageNames = () => (index ??= buildIndex())

function buildIndex(): { name: string; code: string }[] {
  const naming = NAMING_LANGUAGES.map((language) => ({ language, names: displayNames(language) }))
  return LETTERS.flatMap((first) => LETTERS.map((second) => first + second))
    .filter((code) => englishNames()?.of(code))
    .flatMap((code) =>
      [...naming, { language: code, names: displayNames(code) }].flatMap(({ language, names }) => {
        const name = names?.of(code)
        return name ? [{ name: name.toLocaleLowerCase(language), code }] : []
      }),
    )
}

function displayNames(language: string): Intl.DisplayNames | undefined {
  // Without this check, names would come in the browser's own language.
  if (!globalThis.Intl?.DisplayNames?.supportedLocalesOf(language).length) return undefined
  return new Intl.DisplayNames([language], { type: 'language', fallback: 'none' })
}

/** Also accepts an abbreviation, such as "eng", and an inflected form, such as "русские". */
const nameMatchesLanguage = (word: string, name: string): boolean =>
  word === name ||
  (word.length >= 3 && name.startsWith(word)) ||
  (name.length >= 6 && word.startsWith(name.slice(0, -2)))

/** Finds a language in a track's name, such as "English (forced)", and returns its code. */
export function languageFromText(text: string | undefined): string | undefined {
  const words = text?.split(/\P{L}+/u).filter(Boolean) ?? []
  for (const word of words) {
    const code = languageCodeOf(word, words.length === 1)
    if (code) return code
    const lower = word.toLowerCase()
    const known = languageNames().find(({ name }) => nameMatchesLanguage(lower, name))
    if (known) return known.code
  }
  return undefined
}

/** Returns the two-letter code of a track's language. */
export const trackLanguage = ({ lang, name }: TrackLabels): string | undefined =>
  languageCodeOf(lang ?? '', true) ?? languageFromText(lang) ?? languageFromText(name)

/** Prefers the exact tag to another one of the same language, and that to a name. */
export function matchTrackByLanguage<Track extends TrackLabels>(
  tracks: readonly Track[],
  wanted: string | undefined,
): Track | undefined {
  const tag = normalizeLangTag(wanted)
  if (!tag || !tracks.length) return undefined
  const language = primaryLanguage(tag)
  const code = trackLanguage({ lang: wanted }) ?? language
  const tagged = tracks.map((track) => ({ track, own: normalizeLangTag(track.lang) }))
  const found =
    tagged.find(({ own }) => own === tag) ??
    tagged.find(({ own }) => own !== undefined && primaryLanguage(own) === language)
  return found?.track ?? tracks.find((track) => trackLanguage(track) === code)
}
