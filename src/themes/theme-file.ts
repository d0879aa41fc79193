/*
 * Turns a parsed value of unknown shape into a theme with normalised colours, or into a list of
 * faults. validateTheme hands one `report` callback to the readers of tokens, gradient and
 * pattern, which add to the same list and mostly carry on, so one pass can find several faults.
 * What the readers return counts only if that list stays empty, and only then is the contrast
 * judged. themeOfRow goes the other way, from a stored row to a theme, without checking again.
 */
import { isRecord, utf8 } from '@/protocol/encoding'
import type { ThemeBackground, ThemeGradient, ThemePattern, ThemeRow } from '@/storage/schema'
import { contrastRatio } from './colours'

/**
 * Several fault texts below spell out these limits as literals, so changing a limit means changing
 * its text as well.
 */
export const THEME_SCHEMA_VERSION = 1
export const THEME_FILE_MIME = 'application/x-kiv-theme+json'
export const THEME_FILE_EXT = '.kivtheme'
/**
 * validateTheme sees only the parsed value and cannot measure the file. ThemeService compares the
 * UTF-8 length of the text with this before parsing.
 */
export const THEME_FILE_MAX_BYTES = 32 * 1024
export const THEME_NAME_MAX = 48
/**
 * One letter or digit, then up to 31 more characters, which makes 1 to 32 in all.
 */
export const THEME_ID_PATTERN = /^[a-z0-9][a-z0-9-]{0,31}$/
export const THEME_BASES = ['dark', 'light'] as const
export const THEME_GRADIENT_STOPS_MIN = 2
export const THEME_GRADIENT_STOPS_MAX = 4
export const THEME_PATTERN_MAX_BYTES = 16 * 1024
export const THEME_PATTERN_OPACITY_MIN = 0.01
export const THEME_PATTERN_OPACITY_MAX = 0.6
export const THEME_PATTERN_SIZE_MIN = 16
export const THEME_PATTERN_SIZE_MAX = 512

/**
 * The token types derive from this list: a key added here is accepted in files and becomes
 * required in ThemeTokens.
 */
export const THEME_TOKEN_KEYS = [
  'brand',
  'brand2',
  'brandLight',
  'brandTint',
  'brandHover',
  'brandActive',
  'onBrand',
  'bg',
  'surface1',
  'surface2',
  'surface3',
  'text',
  'textSecondary',
  'textMuted',
  'textFaint',
  'success',
  'warning',
  'danger',
  'info',
  'bubbleOwn',
  'bubbleOther',
  'shadow',
] as const

/** The colours of menus, cards and fields, on which words are written. */
export const THEME_SURFACES = ['surface1', 'surface2', 'surface3'] as const
/** The least contrast between the text and what it is written on. */
export const THEME_MIN_CONTRAST = 3

/**
 * A first filter for the patterns that themes bring along. What is drawn is rebuilt from an
 * allow-list besides, by `rebuildSvg`.
 */
export const THEME_SVG_FORBIDDEN =
  /<script|\son[a-z]+\s*=|href\s*=|<foreignObject|url\s*\(|<!ENTITY|javascript:/i

export type ThemeBase = (typeof THEME_BASES)[number]
export type ThemeTokenKey = (typeof THEME_TOKEN_KEYS)[number]
export type ThemeTokens = Record<ThemeTokenKey, string>
export type { ThemeBackground, ThemeGradient, ThemePattern }

/** A theme as its file describes it. Missing colours are those of the built-in theme `base`. */
export interface ThemeFile {
  schema: typeof THEME_SCHEMA_VERSION
  id: string
  /**
   * A file needs 1 to 48 characters here. An own theme read from its row may have an empty name,
   * because saveMine puts a blank one back after validation.
   */
  name: string
  version: number
  base: ThemeBase
  tokens: Partial<ThemeTokens>
  author?: string
  background?: ThemeBackground
}

/** What is wrong with a theme. */
export interface ThemeFault {
  /** Completes `theme.fault.` to the key of the text for the user. */
  code: 'invalid' | 'name' | 'contrast' | 'svg' | 'svg_size' | 'svg_content'
  /** For the log. */
  text: string
  /** The colour on which the text cannot be read. */
  token?: ThemeTokenKey
}

/** Notes a fault by its text for the log. */
type Report = (text: string, code?: ThemeFault['code'], token?: ThemeTokenKey) => void

/**
 * Warnings do not stop a theme from being accepted.
 */
export type ThemeValidation =
  | { ok: true; theme: ThemeFile; warnings: string[] }
  | { ok: false; errors: ThemeFault[] }

/** Describes the faults for the log. */
export const faultsText = (faults: readonly ThemeFault[]): string =>
  faults.map(({ text }) => text).join('; ')

export const isThemeFile = ({ name, mime }: { name?: string; mime?: string }): boolean =>
  mime === THEME_FILE_MIME || (name ?? '').toLowerCase().endsWith(THEME_FILE_EXT)

/** Checks a parsed theme file. Every theme passes through here before it is stored or applied. */
export function validateTheme(value: unknown): ThemeValidation {
  if (!isRecord(value))
    return { ok: false, errors: [{ code: 'invalid', text: 'тема — не объект' }] }
  const errors: ThemeFault[] = []
  const report: Report = (text, code = 'invalid', token) =>
    void errors.push({ code, text, ...(token && { token }) })
  // Does not throw or return early, so the checks after a failed one still run.
  const require = (isValid: boolean, ...fault: Parameters<Report>) => {
    if (!isValid) report(...fault)
  }
  const { schema, id, name, version, base, author, tokens } = value

  require(schema === THEME_SCHEMA_VERSION, 'schema: ожидается 1')
  require(typeof id === 'string' && THEME_ID_PATTERN.test(id), 'id: [a-z0-9][a-z0-9-]{0,31}')
  require(isThemeName(name), 'name: 1..48 символов без управляющих', 'name')
  require(Number.isInteger(version) && Number(version) >= 1, 'version: целое >= 1')
  require(isOneOf(THEME_BASES, base), 'base: dark | light')
  require(author === undefined || typeof author === 'string', 'author: строка')
  const colours = readTokens(tokens, report)
  refuseOtherKeys(value, FIELDS, '', report)
  // A missing background is fine, but one that is present and null is reported. Neither leaves a
  // `background` key in the result.
  const background = 'background' in value && validateThemeBackground(value['background'], report)
  // Has to come before the contrast check and the cast below, which both rely on valid fields.
  if (errors.length) return { ok: false, errors }

  const warnings: string[] = []
  for (const ground of ['bg', ...THEME_SURFACES] as const) {
    // A colour taken from the base theme is not considered: a file with only `text` passes,
    // whatever its shade.
    if (!colours.text || !colours[ground]) continue
    const ratio = contrastRatio(colours.text, colours[ground])
    const words = `контраст text/${ground} ${ratio.toFixed(2)}`
    // The unrounded ratio decides. The first ground that fails ends the check, so at most one
    // contrast fault is returned.
    if (ratio < THEME_MIN_CONTRAST) {
      report(`${words} < 3`, 'contrast', ground)
      return { ok: false, errors }
    }
    // A surface with a ratio between 3 and 4.5 gives no warning.
    if (ratio < 4.5 && ground === 'bg') warnings.push(`${words} < 4.5`)
  }
  const theme = {
    schema: THEME_SCHEMA_VERSION,
    id,
    name,
    version,
    base,
    tokens: colours,
    ...(typeof author === 'string' && { author }),
    ...(background && { background }),
  } as ThemeFile // Each field was checked above.
  return { ok: true, theme, warnings }
}

/**
 * A new field must be added here, or files that contain it are refused. It also needs a check and
 * a place in the theme built by validateTheme.
 */
const FIELDS = ['schema', 'id', 'name', 'version', 'base', 'author', 'tokens', 'background']

/**
 * Searches the list instead of looking up a property, so an inherited name such as "constructor"
 * does not pass as a token key.
 */
const isOneOf = <Item>(items: readonly Item[], value: unknown): value is Item =>
  (items as readonly unknown[]).includes(value)

const isThemeName = (name: unknown): boolean =>
  typeof name === 'string' &&
  name.length >= 1 &&
  name.length <= THEME_NAME_MAX &&
  // oxlint-disable-next-line no-control-regex -- control characters are what is looked for
  !/[\u0000-\u001f\u007f-\u009f\u2028\u2029\ufeff]/.test(name)

/** Returns the colour as "#rrggbb" in lower case, or undefined if it is written in another way. */
function readColour(value: unknown): string | undefined {
  const colour = typeof value === 'string' ? value.trim().toLowerCase() : ''
  return /^#[\da-f]{6}$/.test(colour) ? colour : undefined
}

function readTokens(tokens: unknown, report: Report): Partial<ThemeTokens> {
  const colours: Partial<ThemeTokens> = {}
  if (!isRecord(tokens)) report('tokens: объект')
  // Tokens that are not an object were reported above and leave nothing to loop over. An unknown
  // key is reported once, even if its colour is wrong too.
  for (const [key, value] of Object.entries(isRecord(tokens) ? tokens : {})) {
    const colour = readColour(value)
    if (!isOneOf(THEME_TOKEN_KEYS, key)) report(`tokens.${key}: неизвестный ключ`)
    else if (!colour) report(`tokens.${key}: ожидается #rrggbb`)
    else colours[key] = colour
  }
  return colours
}

function refuseOtherKeys(
  value: object,
  known: readonly string[],
  path: string,
  report: Report,
): void {
  for (const key of Object.keys(value))
    if (!known.includes(key)) report(`${path}${key}: неизвестное поле`)
}

/** Returns the background with its valid parts, and reports what is wrong with it. */
function validateThemeBackground(value: unknown, report: Report): ThemeBackground | undefined {
  if (!isRecord(value)) {
    report('background: объект')
    return undefined
  }
  refuseOtherKeys(value, ['gradient', 'pattern'], 'background.', report)
  const gradient = 'gradient' in value && readGradient(value['gradient'], report)
  const pattern = 'pattern' in value && readPattern(value['pattern'], report)
  // An empty background object is no fault; it is just left out of the theme.
  if (!gradient && !pattern) return undefined
  return { ...(gradient && { gradient }), ...(pattern && { pattern }) }
}

function readGradient(value: unknown, report: Report): ThemeGradient | undefined {
  const path = 'background.gradient'
  if (!isRecord(value)) {
    report(`${path}: объект`)
    return undefined
  }
  refuseOtherKeys(value, ['angle', 'stops'], `${path}.`, report)
  const { angle, stops } = value
  if (!isWholeBetween(angle, 0, 360)) report(`${path}.angle: целое 0..360`)
  if (
    !Array.isArray(stops) ||
    stops.length < THEME_GRADIENT_STOPS_MIN ||
    stops.length > THEME_GRADIENT_STOPS_MAX
  ) {
    report(`${path}.stops: 2..4 цвета`)
    return undefined
  }
  // An unreadable colour becomes an empty array, which flatMap removes. For ['red', '#000000'] one
  // colour of two remains, so the loop below reports one fault.
  const colours = stops.flatMap((stop) => readColour(stop) ?? [])
  for (let missing = stops.length - colours.length; missing > 0; missing--)
    report(`${path}.stops: ожидается #rrggbb`)
  // The angle is tested again without a second report, which also narrows its type to a number.
  return isWholeBetween(angle, 0, 360) && colours.length === stops.length
    ? { angle, stops: colours }
    : undefined
}

function readPattern(value: unknown, report: Report): ThemePattern | undefined {
  const path = 'background.pattern'
  if (!isRecord(value)) {
    report(`${path}: объект`)
    return undefined
  }
  refuseOtherKeys(value, ['svg', 'color', 'opacity', 'size'], `${path}.`, report)
  const { svg, opacity, size } = value
  const svgFault = faultOfSvg(svg)
  if (svgFault) report(`${path}.svg: ${SVG_FAULTS[svgFault]}`, svgFault)
  const color = readColour(value['color'])
  // The colour is optional, but a key that is present must hold a valid one, so null is refused.
  if ('color' in value && !color) report(`${path}.color: ожидается #rrggbb`)
  const isOpacity =
    typeof opacity === 'number' &&
    opacity >= THEME_PATTERN_OPACITY_MIN &&
    opacity <= THEME_PATTERN_OPACITY_MAX
  if (!isOpacity) report(`${path}.opacity: 0.01..0.6`)
  const isSize = isWholeBetween(size, THEME_PATTERN_SIZE_MIN, THEME_PATTERN_SIZE_MAX)
  if (!isSize) report(`${path}.size: целое 16..512 px`)
  // A wrong colour need not be tested here, since its report already refuses the whole theme.
  if (svgFault || !isOpacity || !isSize) return undefined
  return { svg: String(svg), ...(color && { color }), opacity, size }
}

const SVG_FAULTS = {
  svg: 'строка, начинающаяся с <svg',
  svg_size: `больше ${THEME_PATTERN_MAX_BYTES} байт`,
  svg_content: 'скрипты, обработчики, ссылки и url() запрещены',
}

function faultOfSvg(svg: unknown): keyof typeof SVG_FAULTS | undefined {
  // White space or ">" must follow the tag name, so "<svgx>" fails, as does text that opens with
  // an XML declaration.
  if (typeof svg !== 'string' || !/^\s*<svg[\s>]/i.test(svg)) return 'svg'
  if (utf8(svg).length > THEME_PATTERN_MAX_BYTES) return 'svg_size'
  // The expression has no `g` flag, so `test` keeps no position between calls. It finds "href="
  // within "xlink:href=" as well.
  return THEME_SVG_FORBIDDEN.test(svg) ? 'svg_content' : undefined
}

/**
 * Both ends are included. Number.isInteger converts nothing, so the string "45" fails just as 45.5
 * does.
 */
const isWholeBetween = (value: unknown, min: number, max: number): value is number =>
  Number.isInteger(value) && Number(value) >= min && Number(value) <= max

/** Returns the theme that a stored row holds. */
export const themeOfRow = (row: ThemeRow): ThemeFile => ({
  schema: THEME_SCHEMA_VERSION,
  id: row.id,
  name: row.name,
  version: row.version,
  base: row.base,
  // The tokens were validated before the row was stored.
  tokens: { ...row.tokens } as Partial<ThemeTokens>,
  ...(row.author !== undefined && { author: row.author }),
  ...(row.background && { background: structuredClone(row.background) }),
})
