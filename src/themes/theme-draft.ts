/*
 * Turns a theme's file into a draft that can be edited, and back. draftOf fills in the colours
 * that the file leaves out and works out which ones follow others; withToken, withAutoToken and
 * withBase each return a new draft, and themeOfDraft writes the result as a theme. Every draft
 * made here passes through derive, so the following colours agree with those they are computed
 * from. The theme does not store which colours follow: draftOf infers it again from their values.
 */
import { allTokens, BUILT_IN_THEMES } from './built-in-themes'
import { bestContrast, mix, relativeLuminance } from './colours'
import { patternIdOf, THEME_PATTERNS, type ThemePatternId } from './patterns'
import {
  THEME_SCHEMA_VERSION,
  THEME_TOKEN_KEYS,
  type ThemeBase,
  type ThemeFile,
  type ThemeTokenKey,
  type ThemeTokens,
} from './theme-file'

/** A theme while it is edited. Replaced as a whole by each change. */
export interface ThemeDraft {
  readonly id: string
  readonly name: string
  readonly base: ThemeBase
  readonly version: number
  readonly author?: string
  readonly tokens: Readonly<ThemeTokens>
  /** The colours that follow others, such as the shades of the accent. */
  readonly auto: ReadonlySet<ThemeTokenKey>
  /**
   * The angle and stops stay in the draft while this is off, but themeOfDraft leaves them out.
   */
  readonly gradientOn: boolean
  readonly angle: number
  readonly stops: readonly string[]
  readonly patternId: ThemePatternId | 'none' | 'custom'
  readonly customSvg: string
  readonly patternColorOn: boolean
  readonly patternColor: string
  readonly opacity: number
  readonly size: number
}

export interface TokenGroup {
  id: 'brand' | 'surfaces' | 'text' | 'status' | 'bubbles'
  /** The colour that the others of the group are derived from. */
  reference?: ThemeTokenKey
  tokens: readonly ThemeTokenKey[]
}

/** In the order in which the colours are shown, and in which derived ones are computed. */
export const TOKEN_GROUPS: readonly TokenGroup[] = [
  {
    id: 'brand',
    reference: 'brand',
    tokens: ['brand', 'brand2', 'brandLight', 'brandTint', 'brandHover', 'brandActive', 'onBrand'],
  },
  {
    id: 'surfaces',
    reference: 'bg',
    tokens: ['bg', 'surface1', 'surface2', 'surface3', 'shadow'],
  },
  {
    id: 'text',
    reference: 'text',
    tokens: ['text', 'textSecondary', 'textMuted', 'textFaint'],
  },
  { id: 'status', reference: 'success', tokens: ['success', 'warning', 'danger', 'info'] },
  { id: 'bubbles', tokens: ['bubbleOwn', 'bubbleOther'] },
]

/**
 * Luminance is not linear in the channel values: the middle grey #808080 has about 0.22 and counts
 * as dark.
 */
const isDark = (colour: string): boolean => relativeLuminance(colour) < 0.5
/**
 * Moves away from the background's own brightness, so surfaces get lighter on a dark one and
 * darker on a light one. For #0f0f0f and 0.05, each channel goes from 15 to 27, giving #1b1b1b.
 */
const raised = ({ bg }: ThemeTokens, fraction: number): string =>
  mix(bg, isDark(bg) ? '#ffffff' : '#000000', fraction)

const RULES: Partial<Record<ThemeTokenKey, (tokens: ThemeTokens) => string>> = {
  brand2: ({ brand }) => mix(brand, '#000000', 0.22),
  brandLight: ({ brand }) => mix(brand, '#ffffff', 0.35),
  brandTint: ({ brand }) => mix(brand, '#ffffff', 0.2),
  brandHover: ({ brand }) => mix(brand, '#ffffff', 0.1),
  brandActive: ({ brand }) => mix(brand, '#000000', 0.3),
  onBrand: ({ brand }) => bestContrast(brand),
  surface1: (tokens) => raised(tokens, 0.05),
  surface2: (tokens) => raised(tokens, 0.11),
  surface3: (tokens) => raised(tokens, 0.18),
  // Can read the text colour although its group comes later, because that colour has no rule and
  // is final before derive starts.
  shadow: ({ bg, text }) => (isDark(bg) ? '#000000' : mix(text, '#000000', 0.2)),
  textSecondary: ({ text, bg }) => mix(text, bg, 0.25),
  textMuted: ({ text, bg }) => mix(text, bg, 0.45),
  textFaint: ({ text, bg }) => mix(text, bg, 0.6),
  bubbleOwn: ({ brand }) => brand,
  // Needs surface2 to be computed already, so the bubbles must stay behind the surfaces in
  // TOKEN_GROUPS.
  bubbleOther: ({ surface2 }) => surface2,
}

export const isDerivable = (key: ThemeTokenKey): boolean => key in RULES

/** Computes the derived colours again. A rule sees the colours that were computed before it. */
function derive(draft: ThemeDraft): ThemeDraft {
  const tokens = { ...draft.tokens }
  // A key without a rule keeps its colour even if it is in the set.
  for (const key of TOKEN_GROUPS.flatMap((group) => group.tokens))
    if (draft.auto.has(key)) tokens[key] = RULES[key]?.(tokens) ?? tokens[key]
  return { ...draft, tokens }
}

export function draftOf(theme: ThemeFile): ThemeDraft {
  const { id, name, base, version, author } = theme
  const tokens = allTokens(theme)
  const defaults = BUILT_IN_THEMES[base].tokens
  // A colour follows if it has a rule and the file leaves it out, has the base's default, or has
  // just what the rule gives. With brand #8a2be2, a stored brandHover of #9640e5 equals the rule's
  // result and follows again. A colour picked by hand that happens to match is treated the same
  // way.
  const isAuto = (key: ThemeTokenKey) =>
    isDerivable(key) && [undefined, defaults[key], RULES[key]?.(tokens)].includes(theme.tokens[key])
  const { gradient, pattern } = theme.background ?? {}
  const knownPattern = pattern && patternIdOf(pattern.svg)
  // Deriving at once may change colours on opening: the dark theme's brandHover #9b4deb becomes
  // #9640e5.
  return derive({
    id,
    name,
    base,
    version,
    ...(author !== undefined && { author }),
    tokens,
    auto: new Set(THEME_TOKEN_KEYS.filter(isAuto)),
    gradientOn: Boolean(gradient),
    angle: gradient?.angle ?? 160,
    stops: gradient?.stops ?? [tokens.bg, tokens.surface2],
    patternId: pattern ? (knownPattern ?? 'custom') : 'none',
    customSvg: pattern && !knownPattern ? pattern.svg : '',
    patternColorOn: pattern?.color !== undefined,
    patternColor: pattern?.color ?? tokens.text,
    opacity: pattern?.opacity ?? 0.08,
    size: pattern?.size ?? 64,
  })
}

export function themeOfDraft(draft: ThemeDraft): ThemeFile {
  const { id, base, version, author, tokens, patternId, opacity, size } = draft
  // Undefined for "none", but then the pattern is left out below.
  const svg = patternId === 'custom' ? draft.customSvg : THEME_PATTERNS[patternId as ThemePatternId]
  const background = {
    ...(draft.gradientOn && { gradient: { angle: draft.angle, stops: [...draft.stops] } }),
    ...(patternId !== 'none' && {
      pattern: { svg, ...(draft.patternColorOn && { color: draft.patternColor }), opacity, size },
    }),
  }
  return {
    schema: THEME_SCHEMA_VERSION,
    id,
    name: draft.name.trim(),
    version,
    base,
    tokens: { ...tokens },
    ...(author !== undefined && { author }),
    ...(Object.keys(background).length && { background }),
  }
}

/** Sets a colour by hand. A derived colour stops following the others. */
export function withToken(draft: ThemeDraft, key: ThemeTokenKey, colour: string): ThemeDraft {
  const auto = new Set(draft.auto)
  auto.delete(key)
  // Lower case is required, because channelsOf throws on capitals and withBase compares colours as
  // text.
  return derive({ ...draft, auto, tokens: { ...draft.tokens, [key]: colour.toLowerCase() } })
}

export const withAutoToken = (draft: ThemeDraft, key: ThemeTokenKey): ThemeDraft =>
  derive({ ...draft, auto: new Set(draft.auto).add(key) })

/** Changes the base. Colours that were left at the old base's values take those of the new one. */
export function withBase(draft: ThemeDraft, base: ThemeBase): ThemeDraft {
  const [before, after] = [BUILT_IN_THEMES[draft.base].tokens, BUILT_IN_THEMES[base].tokens]
  const tokens = { ...draft.tokens }
  // Following colours are skipped here, since derive computes them from the new values anyway.
  for (const key of THEME_TOKEN_KEYS)
    if (!draft.auto.has(key) && tokens[key] === before[key]) tokens[key] = after[key]
  return derive({ ...draft, base, tokens })
}
