/*
 * Checks that a theme's tokens become the expected style variables, that `allTokens` ignores a
 * text or ground colour that would be illegible, and that a chat background is drawn. The expected
 * values come from the built-in dark theme, so changing its colours can break them.
 */
import { expect, test } from 'vitest'
import { allTokens, BUILT_IN_THEMES } from './built-in-themes'
import { patternDataUrl, themeCssVariables } from './theme-variables'

const { tokens } = BUILT_IN_THEMES.dark

test('computes all variables of a theme', () => {
  const vars = themeCssVariables(tokens)
  // These are 43 of the app's own, 3 for the background, 54 for Ionic's nine colours, 13 for
  // surfaces and 38 steps. A new variable raises the number.
  expect(Object.keys(vars)).toHaveLength(151)
  expect(vars).toMatchObject({
    '--kiv-brand-rgb': '138, 43, 226',
    '--kiv-bubble-own': 'linear-gradient(135deg, #6a0dad 0%, #8a2be2 100%)',
    '--kiv-chat-gradient': 'none',
    '--kiv-chat-pattern-url': 'none',
    '--kiv-chat-pattern-size': '64px',
    '--ion-color-primary-shade': '#7926c7',
    '--ion-color-primary-contrast': '#ffffff',
    '--ion-color-warning-contrast': '#000000',
    '--ion-color-danger-contrast': '#ffffff',
    '--ion-background-color-step-500': '#808080',
  })
})

test('keeps the text legible if a theme sets only its colour, or only the ground', () => {
  const drawn = (colours: object) => allTokens({ base: 'dark', tokens: colours })
  // Near-black text alone is dropped on the dark ground, but the brand colour beside it stays.
  expect(drawn({ text: '#0d0d0d', brand: '#00ff00' })).toEqual({ ...tokens, brand: '#00ff00' })
  expect(drawn({ bg: '#ffffff' })).toEqual(tokens)
  expect(drawn({ text: '#ffff00' }).text).toBe('#ffff00')
  // Menus and cards then have the colour of the page.
  const [text, bg] = ['#000000', '#ffffff']
  const surfaces = { surface1: bg, surface2: bg, surface3: bg }
  expect(drawn({ text, bg })).toEqual({ ...tokens, text, bg, ...surfaces })
})

test('draws the background of a chat', () => {
  const background = {
    gradient: { angle: 0, stops: ['#000000', '#ffffff'] },
    pattern: { svg: '<svg viewBox="0 0 8 8">\n<path d="M0\\0"/></svg>', opacity: 0.08, size: 24 },
  }
  // The pattern names no colour, so it takes the text's, #f0f0f0. The angle 0 must still give a
  // gradient.
  const vars = themeCssVariables(tokens, background)
  expect(vars['--kiv-chat-gradient']).toBe('linear-gradient(0deg, #000000, #ffffff)')
  expect(vars['--kiv-chat-pattern-size']).toBe('24px')
  expect(vars['--kiv-chat-pattern-url']).toBe(
    patternDataUrl(background.pattern.svg, '#f0f0f0', 0.08),
  )
  expect(vars['--kiv-chat-pattern-url']).toBe(
    `url("data:image/svg+xml;utf8,%3Csvg viewBox='0 0 8 8'%3E%3Cstyle%3Esvg%7Bcolor:%23f0f0f0;opacity:0.08%7D%3C/style%3E %3Cpath d='M0%5C0'/%3E%3C/svg%3E")`,
  )
})
