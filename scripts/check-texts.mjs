// Checks that all locales have the same keys and placeholders, and the right number of plural
// forms, that screens show no other texts, and that each text is loaded with the code that shows it.
import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { createI18n } from 'vue-i18n'
import { findMissingTables } from './texts-on-demand.mjs'
import { findUntranslatedTexts } from './untranslated-texts.mjs'

/**
 * The number of forms, separated by "|", that a text needs in each language if its English text
 * has plural forms.
 */
const pluralForms = { en: 2, 'es-AR': 2, ru: 3 }
/**
 * Exceptions by key and language. They take precedence over the usual count, even where the
 * English text has only one form.
 */
const otherForms = {
  'chat.system.joined_the_chat': { 'es-AR': 2, ru: 2 },
  'network.peers_count': { ru: 2 },
  'network.servers_count': { ru: 2 },
  'profile.stickers.count': { ru: 2 },
}

const onDemand = JSON.parse(await readTable('en-on-demand'))
/**
 * Translations keep all texts in one table, so they are compared with both English tables
 * together.
 */
const english = { ...JSON.parse(await readTable('en')), ...onDemand }
for (const name of ['en', 'en-on-demand', 'es-AR', 'ru']) {
  const written = await readTable(name)
  const table = JSON.parse(written)
  // The English tables are compared with themselves, so they cannot lack a text, but their syntax,
  // plural forms and order are still checked.
  const [language, expected] = name.startsWith('en') ? ['en', table] : [name, english]
  const missing = Object.keys(expected).filter((key) => !Object.hasOwn(table, key))
  const faults = Object.keys(table).flatMap((key) => {
    // Looking only from en.json reports a key that stands in both tables once instead of twice.
    const isTwice = name === 'en' && Object.hasOwn(onDemand, key)
    const fault = isTwice ? 'is also in en-on-demand.json' : faultOf(language, key, table[key])
    return fault ? [`  ${key}: ${fault}`] : []
  })
  if (missing.length) faults.unshift(`  texts missing: ${missing.length}, first ${missing[0]}`)
  // Parsing keeps only the last of two equal keys, so a repeated key makes the new text differ
  // from the file. Other indentation or a missing final line break differs as well.
  if (written !== inOrder(table)) faults.unshift('  not sorted by key, or a key stands twice')
  if (!faults.length) continue
  console.error([`src/locales/${name}.json`, ...faults].join('\n'))
  // Setting the exit code without exiting lets the remaining tables and checks report their faults
  // too.
  process.exitCode = 1
}

const root = fileURLToPath(new URL('..', import.meta.url))
const tooLate = findMissingTables(root, Object.keys(onDemand))
if (tooLate.length) {
  const advice = 'Texts that may not be loaded yet. Move them from en-on-demand.json to en.json:'
  console.error([advice, ...tooLate].join('\n  '))
  process.exitCode = 1
}

const untranslated = findUntranslatedTexts(`${root}/src`)
if (untranslated.length) {
  console.error(['Texts that are not from src/locales/:', ...untranslated].join('\n  '))
  process.exitCode = 1
}

function faultOf(language, key, text) {
  const original = english[key]
  if (original === undefined) return 'no such text in English'
  // For example, "one | few | many" gives 3, and a text without a bar gives 1. If the English text
  // has a bar, Russian needs 3 unless otherForms says otherwise.
  const forms = text.split('|').length
  const expected =
    otherForms[key]?.[language] ?? (original.includes('|') ? pluralForms[language] : 1)
  if (forms !== expected) return `plural forms: ${forms}, not ${expected}`
  if (shapeOf(text) !== shapeOf(original)) return `is ${shapeOf(text)}, not ${shapeOf(original)}`
  return syntaxErrorOf(text)
}

/**
 * Summarizes what a translation must preserve: placeholders, quoted characters, line breaks and
 * emptiness.
 */
function shapeOf(text) {
  // A set counts a placeholder once, however many plural forms repeat it. Without any match it
  // stays empty.
  const braces = new Set(text.match(/\{[^}]*\}/g))
  const names = [...braces].toSorted((a, b) => a.localeCompare(b)).join(' ')
  // "Hi {name}", a line break and "Bye {name}" give "text({name})\n" with a visible backslash, so
  // that the report stays on one line. An empty text gives "()".
  return `${text && 'text'}(${names})${'\\n'.repeat(text.split('\n').length - 1)}`
}

function syntaxErrorOf(text) {
  const messages = { en: { text } }
  try {
    // The text is compiled only when it is looked up, so the call to t is what brings a syntax
    // error to light.
    createI18n({ legacy: false, locale: 'en', messages, warnHtmlMessage: false }).global.t('text')
  } catch (error) {
    return error.message.split('\n')[0]
  }
}

/** Serializes a table in its canonical form. Sorted keys keep merge conflicts rare. */
function inOrder(table) {
  // The array of keys sets the order, but it also filters the keys at every depth, so this works
  // only for flat tables.
  return `${JSON.stringify(table, Object.keys(table).toSorted(), 2)}\n`
}

function readTable(name) {
  return readFile(new URL(`../src/locales/${name}.json`, import.meta.url), 'utf8')
}
