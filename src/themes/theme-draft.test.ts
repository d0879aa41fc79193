/*
 * Edits drafts of the built-in dark theme and checks which colours follow, which stay, and what
 * survives a round trip through the theme's file.
 */
import { expect, test } from 'vitest'
import { BUILT_IN_THEMES } from './built-in-themes'
import { THEME_PATTERNS } from './patterns'
import { draftOf, themeOfDraft, withAutoToken, withBase, withToken } from './theme-draft'

const dark = draftOf(BUILT_IN_THEMES.dark)

test('lets derived colours follow, until they are set by hand', () => {
  // One for each rule: a built-in theme has its base's own colours, so all that can be derived
  // are.
  expect(dark.auto.size).toBe(15)
  const pinned = withToken(dark, 'brandHover', '#ABCDEF')
  const changed = withToken(pinned, 'brand', '#ffffff')
  // White moved 0.3 towards black gives 178.5 per channel, rounded to 179, which is b3. The pinned
  // hover colour stays, in lower case.
  expect(changed.tokens).toMatchObject({
    brandHover: '#abcdef',
    onBrand: '#000000',
    bubbleOwn: '#ffffff',
    brandActive: '#b3b3b3',
  })
  expect(withAutoToken(changed, 'brandHover').tokens.brandHover).toBe('#ffffff')
  // The choice survives storing the theme.
  expect(draftOf(themeOfDraft(changed)).auto).toEqual(changed.auto)
})

test('changes the base of all colours but those that were chosen', () => {
  // Neither colour has a rule, so both move only because they still equal the dark defaults.
  expect(withBase(dark, 'light').tokens).toMatchObject({ bg: '#ffffff', text: '#111827' })
  expect(withBase(withToken(dark, 'bg', '#101820'), 'light').tokens.bg).toBe('#101820')
})

test('recognises a built-in pattern when the theme is opened again', () => {
  const theme = themeOfDraft({ ...dark, name: ' Sea ', patternId: 'waves', gradientOn: true })
  expect(theme).toMatchObject({
    name: 'Sea',
    background: { pattern: { svg: THEME_PATTERNS.waves, opacity: 0.08, size: 64 } },
  })
  // The theme holds no pattern name or switch: the name is found by comparing the SVG text, and a
  // missing colour means off.
  expect(draftOf(theme)).toMatchObject({ patternId: 'waves', patternColorOn: false, angle: 160 })
  const custom = { ...dark, patternId: 'custom' as const, customSvg: '<svg/>' }
  expect(draftOf(themeOfDraft(custom))).toMatchObject({ patternId: 'custom', customSvg: '<svg/>' })
})
