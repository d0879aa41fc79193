/*
 * Turns SVG text into one closed path scaled to a 100 by 100 square, or into the reason for
 * refusing it. The text is parsed into a document, its drawn elements are walked in order, and a
 * table converts them by element name to outlines in absolute coordinates. Only then can the box
 * around all outlines be measured, which gives the one scale and shift for writing them out. The
 * first problem found ends the work, so a drawing is taken whole or not at all, except that
 * elements without an entry in the table are passed over.
 */
import { isVideoNotePath, VIDEO_NOTE_PATH_MAX } from '@/protocol/events/file-info'
import { outlineBoxOf } from './outline-box'
import { type Outline, parseNumbers, parsePathData, type Step } from './path-data'

export type ShapeImport =
  /** `parts` is the number of outlines. */
  | { ok: true; path: string; parts: number }
  | { ok: false; reason: 'not-svg' | 'transform' | 'invalid' | 'no-shape' | 'not-closed' }
  | { ok: false; reason: 'too-long'; length: number }

/** Side of the box that a video note's outline is drawn in. */
const SIDE = 100
/** Elements whose content is not drawn where it stands. */
const UNDRAWN = ['defs', 'clippath', 'mask', 'symbol', 'pattern', 'marker']

/** Turns an SVG drawing into the outline of a video note. Nothing in it runs or is fetched. */
export function shapeImport(svg: string): ShapeImport {
  const root = new DOMParser().parseFromString(svg, 'image/svg+xml').documentElement
  // `DOMParser` does not throw on malformed XML but puts a `parsererror` element into the
  // document, which may sit below a proper `svg` root.
  if (root.localName !== 'svg' || root.querySelector('parsererror')) return refuse('not-svg')
  // Coordinates are read straight from the attributes, so a transform on any element would put its
  // shape in the wrong place.
  if (root.hasAttribute('transform') || root.querySelector('[transform]'))
    return refuse('transform')

  const outlines: Outline[] = []
  for (const element of drawnElements(root)) {
    // Gives undefined for an element without a converter, such as `g`, which is skipped while its
    // children are still visited. Null means unreadable numbers and refuses the whole drawing.
    const drawn = OUTLINES.get(element.localName)?.(element)
    if (drawn === null) return refuse('invalid')
    for (const outline of drawn ?? []) outlines.push(outline)
  }
  if (!outlines.length) return refuse('no-shape')
  // `fitIntoSquare` ends each outline with Z, which would add an edge to an open one. A single
  // drawn `line` or `polyline` is therefore enough to refuse the drawing.
  if (!outlines.every(({ isClosed }) => isClosed)) return refuse('not-closed')

  const path = fitIntoSquare(outlines)
  if (path === undefined) return refuse('no-shape')
  if (path.length > VIDEO_NOTE_PATH_MAX)
    return { ok: false, reason: 'too-long', length: path.length }
  return isVideoNotePath(path) ? { ok: true, path, parts: outlines.length } : refuse('invalid')
}

/**
 * 'too-long' is excluded because that refusal must also carry the length.
 */
const refuse = (reason: Exclude<(ShapeImport & { ok: false })['reason'], 'too-long'>) =>
  ({ ok: false, reason }) as const

function* drawnElements(root: Element): Generator<Element> {
  // Rejecting a node leaves out its whole subtree, whereas skipping it would still visit the
  // shapes inside. Names are compared in lower case, so `clipPath` matches 'clippath'.
  const walker = root.ownerDocument.createTreeWalker(root, NodeFilter.SHOW_ELEMENT, (node) =>
    node instanceof Element && UNDRAWN.includes(node.localName.toLowerCase())
      ? NodeFilter.FILTER_REJECT
      : NodeFilter.FILTER_ACCEPT,
  )
  while (walker.nextNode()) if (walker.currentNode instanceof Element) yield walker.currentNode
}

// ── Elements ──

/** Returns null if the element's numbers cannot be read. */
type ToOutlines = (element: Element) => Outline[] | null

const step = (command: string, ...numbers: number[]): Step => ({ command, numbers })
const closed = (...steps: Step[]): Outline[] => [{ steps, isClosed: true }]

/** A missing attribute counts as 0. */
const numberOf = (element: Element, name: string): number => {
  // Text that does not start with a number becomes NaN, which the converters' finite checks on
  // positions and sizes turn into null.
  const text = element.getAttribute(name)?.trim()
  return text ? Number.parseFloat(text) : 0
}
const numbersOf = (element: Element, ...names: string[]): number[] =>
  names.map((name) => numberOf(element, name))

const OUTLINES = new Map<string, ToOutlines>([
  ['path', (element) => parsePathData(element.getAttribute('d') ?? '') ?? null],
  ['rect', rectOutline],
  ['circle', (element) => ellipseOutline(numbersOf(element, 'cx', 'cy', 'r', 'r'))],
  ['ellipse', (element) => ellipseOutline(numbersOf(element, 'cx', 'cy', 'rx', 'ry'))],
  ['polygon', (element) => pointsOutline(element, true)],
  ['polyline', (element) => pointsOutline(element, false)],
  ['line', lineOutline],
])

function rectOutline(element: Element): Outline[] | null {
  const [x = 0, y = 0, width = 0, height = 0] = numbersOf(element, 'x', 'y', 'width', 'height')
  if (![x, y, width, height].every(Number.isFinite) || width <= 0 || height <= 0) return null
  const given = (name: string) => (element.hasAttribute(name) ? numberOf(element, name) : undefined)
  // A radius that is missing takes the other one's value, and each is limited to half its side.
  // With width 40, height 10 and only `rx` 8, `rx` stays 8 and `ry` becomes 5.
  const rx = clamp(given('rx') ?? given('ry') ?? 0, width / 2)
  const ry = clamp(given('ry') ?? given('rx') ?? 0, height / 2)
  const [right, bottom] = [x + width, y + height]
  // The left side is not a step here, since closing the outline draws it.
  if (!rx || !ry) return closed(step('M', x, y), step('H', right), step('V', bottom), step('H', x))
  const corner = (toX: number, toY: number) => step('A', rx, ry, 0, 0, 1, toX, toY)
  return closed(
    step('M', x + rx, y),
    step('H', right - rx),
    corner(right, y + ry),
    step('V', bottom - ry),
    corner(right - rx, bottom),
    step('H', x + rx),
    corner(x, bottom - ry),
    step('V', y + ry),
    corner(x + rx, y),
  )
}

const clamp = (value: number, max: number): number => Math.min(max, Math.max(0, value))

function ellipseOutline([cx = 0, cy = 0, rx = 0, ry = 0]: number[]): Outline[] | null {
  if (![cx, cy, rx, ry].every(Number.isFinite) || rx <= 0 || ry <= 0) return null
  // An arc that ends where it starts draws nothing, so the ellipse needs two halves. With `cx` 50
  // and `rx` 20 they run from 30 to 70 and back.
  const half = (toX: number) => step('A', rx, ry, 0, 1, 0, toX, cy)
  return closed(step('M', cx - rx, cy), half(cx + rx), half(cx - rx))
}

function pointsOutline(element: Element, isClosed: boolean): Outline[] | null {
  const numbers = parseNumbers(element.getAttribute('points') ?? '')
  // Needs at least two points and complete pairs: "1,2 3" is refused.
  if (!numbers || numbers.length < 4 || numbers.length % 2) return null
  const steps: Step[] = []
  for (let index = 0; index < numbers.length; index += 2)
    steps.push(step(index ? 'L' : 'M', numbers[index]!, numbers[index + 1]!))
  return [{ steps, isClosed }]
}

function lineOutline(element: Element): Outline[] | null {
  const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = numbersOf(element, 'x1', 'y1', 'x2', 'y2')
  if (![x1, y1, x2, y2].every(Number.isFinite)) return null
  return [{ steps: [step('M', x1, y1), step('L', x2, y2)], isClosed: false }]
}

// ── Writing ──

/** Centres the drawing in the square, as large as it fits. Returns undefined if it has no area. */
function fitIntoSquare(outlines: readonly Outline[]): string | undefined {
  const { minX, minY, maxX, maxY } = outlineBoxOf(outlines)
  const [width, height] = [maxX - minX, maxY - minY]
  // A closed outline may still be flat, such as a path along one horizontal line, and has no
  // height to show.
  if (!(width > 0 && height > 0 && Number.isFinite(width + height))) return undefined
  // The longer side fills the square and the shorter is centred. A 200 by 50 drawing gets scale
  // 0.5, so its height becomes 25 and starts at 37.5.
  const scale = SIDE / Math.max(width, height)
  const mapX = (x: number) => x * scale + (SIDE - width * scale) / 2 - minX * scale
  const mapY = (y: number) => y * scale + (SIDE - height * scale) / 2 - minY * scale

  // H and V hold a single coordinate, and most other commands alternate x and y. An arc's radii
  // are lengths, so they are scaled but not shifted; its rotation and flags stay, as the scale is
  // equal on both axes.
  const map = ({ command, numbers }: Step): number[] => {
    if (command === 'H') return numbers.map(mapX)
    if (command === 'V') return numbers.map(mapY)
    if (command !== 'A') return numbers.map((value, index) => (index % 2 ? mapY : mapX)(value))
    const [rx = 0, ry = 0, rotation = 0, isLarge = 0, sweep = 0, x = 0, y = 0] = numbers
    return [rx * scale, ry * scale, rotation, isLarge, sweep, mapX(x), mapY(y)]
  }
  return outlines
    .map(({ steps }) => steps.map((each) => each.command + map(each).map(write).join(' ')).join(''))
    .join('Z')
    .concat('Z')
}

/** Adding 0 turns minus zero into zero. */
const write = (value: number): string => String(Math.round(value * 100) / 100 + 0)
