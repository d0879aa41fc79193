import { contrastRatio } from './colours'
import {
  THEME_MIN_CONTRAST,
  THEME_SURFACES,
  THEME_TOKEN_KEYS,
  type ThemeBase,
  type ThemeFile,
  type ThemeTokens,
  faultsText,
  validateTheme,
} from './theme-file'

export type BuiltInTheme = ThemeFile & { tokens: ThemeTokens }

/** Throws if the data is not a valid theme that sets every colour. */
export function checkBuiltinTheme(data: unknown, id: string): BuiltInTheme {
  const checked = validateTheme(data)
  if (!checked.ok) throw new Error(`встроенная тема ${id} невалидна: ${faultsText(checked.errors)}`)
  const { theme } = checked
  const missing = THEME_TOKEN_KEYS.filter((key) => !theme.tokens[key])
  if (missing.length)
    throw new Error(`встроенная тема ${id} не задаёт токены: ${missing.join(', ')}`)
  return theme as BuiltInTheme // No colour is missing.
}

const dark = checkBuiltinTheme(
  {
    schema: 1,
    id: 'dark',
    name: 'KIV Dark',
    version: 1,
    base: 'dark',
    tokens: {
      brand: '#8a2be2',
      brand2: '#6a0dad',
      brandLight: '#b794f6',
      brandTint: '#9370db',
      brandHover: '#9b4deb',
      brandActive: '#7b1fa2',
      onBrand: '#ffffff',
      bg: '#0f0f0f',
      surface1: '#1a1a1a',
      surface2: '#2a2a2a',
      surface3: '#3a3a3a',
      text: '#f0f0f0',
      textSecondary: '#b0b0b0',
      textMuted: '#888888',
      textFaint: '#666666',
      success: '#2dd36f',
      warning: '#ffc409',
      danger: '#eb445a',
      info: '#4fc3f7',
      bubbleOwn: '#8a2be2',
      bubbleOther: '#1a1a1a',
      shadow: '#000000',
    },
  },
  'dark',
)

const light = checkBuiltinTheme(
  {
    schema: 1,
    id: 'light',
    name: 'KIV Light',
    version: 1,
    base: 'light',
    tokens: {
      brand: '#2563eb',
      brand2: '#1d4ed8',
      brandLight: '#1e40af',
      brandTint: '#60a5fa',
      brandHover: '#3b82f6',
      brandActive: '#1e3a8a',
      onBrand: '#ffffff',
      bg: '#ffffff',
      surface1: '#f4f6fa',
      surface2: '#e9edf3',
      surface3: '#d9dfe8',
      text: '#111827',
      textSecondary: '#4b5563',
      textMuted: '#6b7280',
      textFaint: '#9ca3af',
      success: '#16a34a',
      warning: '#d97706',
      danger: '#dc2626',
      info: '#0284c7',
      bubbleOwn: '#2563eb',
      bubbleOther: '#f4f6fa',
      shadow: '#64748b',
    },
  },
  'light',
)

export const BUILT_IN_THEMES: Readonly<Record<ThemeBase, BuiltInTheme>> = { dark, light }

/** Returns the built-in theme with this id, if there is one. */
export const builtInTheme = (id: string): BuiltInTheme | undefined =>
  Object.hasOwn(BUILT_IN_THEMES, id) ? BUILT_IN_THEMES[id as ThemeBase] : undefined

/** Returns all colours of a theme, taking those that it leaves out from its base. */
export function allTokens({ base, tokens }: Pick<ThemeFile, 'base' | 'tokens'>): ThemeTokens {
  const { tokens: defaults } = BUILT_IN_THEMES[base]
  const all = { ...defaults, ...tokens }
  // A theme is checked for contrast only among the colours that it sets. Mixed with those of its base,
  // they could hide every text, and with it the way back.
  const isLegibleOn = (ground: keyof ThemeTokens) =>
    contrastRatio(all.text, all[ground]) >= THEME_MIN_CONTRAST
  if (!isLegibleOn('bg')) Object.assign(all, { text: defaults.text, bg: defaults.bg })
  for (const surface of THEME_SURFACES) if (!isLegibleOn(surface)) all[surface] = all.bg
  return all
}
