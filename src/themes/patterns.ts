import type { ThemeBackground } from './theme-file'

const circle = (centre: number) =>
  `<circle cx="${centre}" cy="${centre}" r="2" fill="currentColor"/>`
const path = (outline: string, width: number) =>
  `<path d="${outline}" stroke="currentColor" stroke-width="${width}" fill="none"/>`
const svg = (width: number, height: number, content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">${content}</svg>`

/** The patterns that the theme editor offers. A theme's file holds their exact text. */
export const THEME_PATTERNS = {
  dots: svg(32, 32, circle(8) + circle(24)),
  grid: svg(32, 32, path('M0 0.5H32M0.5 0V32', 1)),
  diagonal: svg(32, 32, path('M-4 4L4 -4M0 32L32 0M28 36L36 28', 2)),
  waves: svg(64, 32, path('M0 16c8-10 16-10 24 0s16 10 24 0 12-8 16 0', 2)),
  hex: svg(56, 100, path('M28 2L54 17V47L28 62L2 47V17ZM28 66L54 81V111M28 66L2 81V111', 2)),
  plus: svg(40, 40, path('M10 6V14M6 10H14M30 26V34M26 30H34', 2)),
} as const

export type ThemePatternId = keyof typeof THEME_PATTERNS

// Object.keys() returns a plain string[].
export const THEME_PATTERN_IDS = Object.keys(THEME_PATTERNS) as readonly ThemePatternId[]

export const patternIdOf = (source: string): ThemePatternId | undefined =>
  THEME_PATTERN_IDS.find((id) => THEME_PATTERNS[id] === source)

/**
 * Returns the background as it may be drawn. A custom pattern is rebuilt from an allow-list, and
 * left out if it would take too long to draw.
 */
export async function drawableBackground(
  background: ThemeBackground | undefined,
): Promise<ThemeBackground | undefined> {
  const { pattern, ...others } = background ?? {}
  if (!pattern || patternIdOf(pattern.svg)) return background
  const { rebuildSvg } = await import('@/text/safe-svg')
  const rebuilt = rebuildSvg(pattern.svg)
  return rebuilt ? { ...others, pattern: { ...pattern, svg: rebuilt } } : others
}
