/*
 * Feeds small variations of one minimal valid theme to validateTheme and compares the outcome with
 * exact fault texts, so rewording a text in theme-file.ts breaks these tests. The helpers change
 * one part of the theme, and faultsOf reduces a result to its texts. Contrast has tests of its
 * own, because it is judged only after the fields have passed.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { isThemeFile, validateTheme } from './theme-file'

const theme = { schema: 1, id: 'sea', name: 'Sea', version: 1, base: 'dark', tokens: {} }
const svg = '<svg xmlns="http://www.w3.org/2000/svg"><path d="M0 0"/></svg>'
const pattern = { svg, opacity: 0.1, size: 32 }
/**
 * The changes lie over a valid pattern, so a fault can come only from them. Tests spread the
 * result over the theme, which replaces the background as a whole.
 */
const withPattern = (changes: object) => ({ background: { pattern: { ...pattern, ...changes } } })
const withGradient = (changes: object) => ({
  background: { gradient: { angle: 0, stops: ['#000000', '#ffffff'], ...changes } },
})

function faultsOf(value: unknown): string[] {
  const checked = validateTheme(value)
  return checked.ok ? [] : checked.errors.map(({ text }) => text)
}
const FORBIDDEN = 'background.pattern.svg: скрипты, обработчики, ссылки и url() запрещены'

// Both ends of a range are valid. The SVG case shows that leading white space, capitals and a
// missing end tag are accepted.
test.each([
  [{ id: 'a'.repeat(32), name: 'b'.repeat(48), version: 2, base: 'light', author: 'Anna' }],
  [withGradient({ angle: 360 })],
  [withPattern({ opacity: 0.6, size: 16, svg: ` \n<SVG >` })],
  [withPattern({ opacity: 0.01, size: 512, color: '#ABCDEF' })],
])('accepts a theme at the limits: %j', (changes) => {
  expect(validateTheme({ ...theme, ...changes })).toMatchObject({ ok: true, warnings: [] })
})

// The SVG filled with 'я' has 8195 characters but 5 + 2 × 8190 = 16385 bytes in UTF-8, one over
// the limit. The lone stop 'red' gives only the fault of the count, as that check returns before
// the colours are read.
test.each<[string[], object]>([
  [['id: [a-z0-9][a-z0-9-]{0,31}'], { id: 'Dark' }],
  [['id: [a-z0-9][a-z0-9-]{0,31}'], { id: 'a'.repeat(33) }],
  [['name: 1..48 символов без управляющих'], { name: 'a\u2028' }],
  [['name: 1..48 символов без управляющих'], { name: 'b'.repeat(49) }],
  [['version: целое >= 1'], { version: 1.5 }],
  [['author: строка'], { author: null }],
  [['base: dark | light', 'foo: неизвестное поле'], { foo: 1, base: 'blue' }],
  [['tokens.bg: ожидается #rrggbb'], { tokens: { bg: '#fff' } }],
  [['tokens.constructor: неизвестный ключ'], { tokens: { constructor: '#ffffff' } }],
  [['background: объект'], { background: null }],
  [['background.gradient.angle: целое 0..360'], withGradient({ angle: 45.5 })],
  [['background.gradient.stops: 2..4 цвета'], withGradient({ stops: ['red'] })],
  [['background.gradient.stops: ожидается #rrggbb'], withGradient({ stops: ['red', '#000000'] })],
  [['background.pattern.opacity: 0.01..0.6'], withPattern({ opacity: 0.61 })],
  [['background.pattern.size: целое 16..512 px'], withPattern({ size: 64.5 })],
  [['background.pattern.svg: строка, начинающаяся с <svg'], withPattern({ svg: '<svgx>' })],
  [['background.pattern.svg: больше 16384 байт'], withPattern({ svg: `<svg>${'я'.repeat(8190)}` })],
  [[FORBIDDEN], withPattern({ svg: '<svg onload="x"/>' })],
  [[FORBIDDEN], withPattern({ svg: '<svg><a xlink:href ="x"/></svg>' })],
  [[FORBIDDEN], withPattern({ svg: '<svg><path fill="url(#a)"/></svg>' })],
])('refuses a theme with %j', (errors, changes) => {
  // The order counts too: the fault of `base` comes before that of the unknown `foo`.
  expect(faultsOf({ ...theme, ...changes })).toEqual(errors)
})

test('normalises colours and drops an empty background', () => {
  const checked = validateTheme({ ...theme, tokens: { bg: ' #ABCDEF ' }, background: {} })
  expect(checked).toEqual({
    ok: true,
    theme: { ...theme, tokens: { bg: '#abcdef' } },
    warnings: [],
  })
  expect(faultsOf([])).toEqual(['тема — не объект'])
})

test('judges the contrast only if a file gives both the text and its background', () => {
  const judge = (tokens: object) => validateTheme({ ...theme, tokens })
  expect(judge({ text: '#0f0f0f' })).toMatchObject({ ok: true })
  // The ratio lies just under 3 and is rounded only for the text, hence "3.00 < 3".
  expect(judge({ text: '#595959', bg: '#000000' })).toEqual({
    ok: false,
    errors: [{ code: 'contrast', token: 'bg', text: 'контраст text/bg 3.00 < 3' }],
  })
  expect(judge({ text: '#707070', bg: '#000000' })).toMatchObject({
    ok: true,
    warnings: [expect.stringMatching(/^контраст text\/bg 4\.\d\d < 4\.5$/)],
  })
})

test.each(['surface1', 'surface2', 'surface3'])(
  'refuses words that cannot be read on %s',
  (key) => {
    // White on black passes first, so the check gets as far as the surface.
    const tokens = { text: '#ffffff', bg: '#000000', [key]: '#eeeeee' }
    expect(faultsOf({ ...theme, tokens })).toEqual([`контраст text/${key} 1.16 < 3`])
  },
)

test('recognises theme files by type or name, and offers a valid sample', () => {
  expect(isThemeFile({ name: 'Sea.KIVTHEME' })).toBe(true)
  expect(isThemeFile({ name: 'sea.json', mime: 'application/json' })).toBe(false)
  // The path is relative to the working directory, so the tests must run from the project root.
  const sample = readFileSync('public/themes/military.kivtheme', 'utf8')
  expect(validateTheme(JSON.parse(sample))).toMatchObject({ ok: true, warnings: [] })
})
