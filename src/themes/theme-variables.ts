/*
 * Turns a theme's tokens and its optional chat background into a flat map from CSS variable names
 * to values. `themeCssVariables` merges several parts whose names do not overlap, so their order
 * does not matter. Many colours are also given as bare channels, so that a style can add its own
 * opacity with rgba(). The set of names does not depend on the theme, so one theme laid over
 * another leaves no old value behind.
 */
import { brightnessContrast, mix, rgbTriple } from './colours'
import type { ThemeBackground, ThemeTokens } from './theme-file'

/** The values of style variables by name. */
export type ThemeVariables = Record<string, string>

const gradientTo = (from: string, to: string) => `linear-gradient(135deg, ${from} 0%, ${to} 100%)`

/** Returns a colour under a variable's name, and its channels under the same name with "-rgb". */
const withTriple = (name: string, colour: string): ThemeVariables => ({
  [name]: colour,
  [`${name}-rgb`]: rgbTriple(colour),
})

/**
 * Returns the value of every variable that a theme sets, both the app's own and Ionic's. A pattern
 * from a stranger must have passed `drawableBackground`.
 */
export const themeCssVariables = (
  tokens: ThemeTokens,
  background: ThemeBackground = {},
): ThemeVariables => ({
  ...ownVariables(tokens),
  ...backgroundVariables(tokens, background),
  ...kitColours(tokens),
  ...kitSurfaces(tokens),
  ...kitSteps(tokens),
})

/**
 * Borders and the skeleton are faint layers of the text colour, so they follow a theme from dark
 * to light. The shadow is given only as channels, and white and black are fixed.
 */
const ownVariables = (tokens: ThemeTokens): ThemeVariables => ({
  ...withTriple('--kiv-brand', tokens.brand),
  ...withTriple('--kiv-brand-2', tokens.brand2),
  ...withTriple('--kiv-brand-light', tokens.brandLight),
  '--kiv-brand-tint': tokens.brandTint,
  '--kiv-brand-hover': tokens.brandHover,
  '--kiv-brand-active': tokens.brandActive,
  '--kiv-gradient-brand': gradientTo(tokens.brand, tokens.brand2),
  ...withTriple('--kiv-on-brand', tokens.onBrand),
  ...withTriple('--kiv-bg', tokens.bg),
  ...withTriple('--kiv-surface-1', tokens.surface1),
  ...withTriple('--kiv-surface-2', tokens.surface2),
  '--kiv-surface-3': tokens.surface3,
  ...withTriple('--kiv-text', tokens.text),
  '--kiv-text-secondary': tokens.textSecondary,
  '--kiv-text-muted': tokens.textMuted,
  '--kiv-text-faint': tokens.textFaint,
  ...withTriple('--kiv-white', '#ffffff'),
  ...withTriple('--kiv-black', '#000000'),
  '--kiv-skeleton-bg': `rgba(${rgbTriple(tokens.text)}, 0.09)`,
  '--kiv-border': `rgba(${rgbTriple(tokens.text)}, 0.08)`,
  '--kiv-border-strong': `rgba(${rgbTriple(tokens.text)}, 0.15)`,
  '--kiv-hover': `rgba(${rgbTriple(tokens.brand)}, 0.1)`,
  '--kiv-shadow-rgb': rgbTriple(tokens.shadow),
  ...withTriple('--kiv-success', tokens.success),
  ...withTriple('--kiv-warning', tokens.warning),
  ...withTriple('--kiv-danger', tokens.danger),
  ...withTriple('--kiv-info', tokens.info),
  '--kiv-bubble-own': gradientTo(tokens.brand2, tokens.bubbleOwn),
  '--kiv-bubble-other': tokens.bubbleOther,
})

/**
 * A missing gradient or pattern gives `none` instead of leaving the name out. The check is on the
 * gradient object, so an angle of 0 still gives `0deg`.
 */
const backgroundVariables = (
  { text }: ThemeTokens,
  { gradient, pattern }: ThemeBackground,
): ThemeVariables => ({
  '--kiv-chat-gradient': gradient
    ? `linear-gradient(${gradient.angle}deg, ${gradient.stops.join(', ')})`
    : 'none',
  '--kiv-chat-pattern-url': pattern
    ? patternDataUrl(pattern.svg, pattern.color ?? text, pattern.opacity)
    : 'none',
  '--kiv-chat-pattern-size': `${pattern?.size ?? 64}px`,
})

/** Returns a CSS `url()` of the picture. Whatever it draws in "currentColor" gets the colour. */
export function patternDataUrl(svg: string, colour: string, opacity: number): string {
  // Added before the encoding below, because its own braces and `#` must be encoded too.
  const style = `<style>svg{color:${colour};opacity:${opacity}}</style>`
  // Double quotes would end the url() and a line break would break its string, so both are
  // replaced. The last step encodes in a single pass: a `%` of the picture becomes `%25`, and
  // those it adds are not encoded again. A bare `#` would begin a fragment and cut the picture
  // off.
  const picture = svg
    .replace(/<svg\b[^>]*>/i, (tag) => tag + style)
    .replace(/\s+/g, ' ')
    .replaceAll('"', "'")
    // A backslash would otherwise begin an escape in the style sheet.
    .replace(/[<>#%{}\\]/g, (char) => `%${char.charCodeAt(0).toString(16).toUpperCase()}`)
  return `url("data:image/svg+xml;utf8,${picture}")`
}

// ── Ionic's variables ──

function kitColours(tokens: ThemeTokens): ThemeVariables {
  const onBrand = () => tokens.onBrand
  const onSurface = () => tokens.text
  // The theme itself names the text colour for its brand colours and surfaces. The others derive
  // it from the colour, so in the dark theme warning gets #000000 and danger #ffffff.
  const colours: [name: string, colour: string, contrast: (colour: string) => string][] = [
    ['primary', tokens.brand, onBrand],
    ['secondary', tokens.brand2, onBrand],
    ['tertiary', tokens.brandTint, brightnessContrast],
    ['success', tokens.success, brightnessContrast],
    ['warning', tokens.warning, brightnessContrast],
    ['danger', tokens.danger, brightnessContrast],
    ['dark', tokens.surface1, onSurface],
    ['medium', tokens.textMuted, brightnessContrast],
    ['light', tokens.surface2, onSurface],
  ]
  const variables: ThemeVariables = {}
  for (const [name, colour, contrast] of colours) {
    const variable = `--ion-color-${name}`
    // The last argument of `mix` is the share of the second colour. For #8a2be2 with 0.12 of
    // black, red is 138 × 0.88 ≈ 121, and the shade is #7926c7.
    Object.assign(variables, {
      ...withTriple(variable, colour),
      ...withTriple(`${variable}-contrast`, contrast(colour)),
      [`${variable}-shade`]: mix(colour, '#000000', 0.12),
      [`${variable}-tint`]: mix(colour, '#ffffff', 0.1),
    })
  }
  return variables
}

const kitSurfaces = (tokens: ThemeTokens): ThemeVariables => ({
  ...withTriple('--ion-background-color', tokens.bg),
  ...withTriple('--ion-text-color', tokens.text),
  '--ion-toolbar-background': tokens.surface1,
  '--ion-toolbar-color': tokens.text,
  '--ion-toolbar-segment-indicator-color': tokens.brand,
  '--ion-toolbar-segment-color-checked': tokens.brand,
  '--ion-toolbar-segment-color': tokens.textMuted,
  '--ion-item-background': 'transparent',
  '--ion-item-color': tokens.text,
  '--ion-card-background': tokens.surface1,
  '--ion-card-color': tokens.text,
})

function kitSteps({ bg, text }: ThemeTokens): ThemeVariables {
  const variables: ThemeVariables = {}
  // The two scales run against each other: background step 50 holds 5% of the text colour and step
  // 950 holds 95%, while the text fades towards the background in the same shares.
  for (let step = 50; step <= 950; step += 50) {
    variables[`--ion-background-color-step-${step}`] = mix(bg, text, step / 1000)
    variables[`--ion-text-color-step-${step}`] = mix(text, bg, step / 1000)
  }
  return variables
}
