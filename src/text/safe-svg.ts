/**
 * Rebuilds an SVG picture from an allow-list, so that it can be drawn although a stranger wrote it.
 * A picture element already keeps scripts and requests out. What is left is the cost of drawing: a
 * few hundred bytes of nested copies, masks or tiny dashes can freeze the page.
 *
 * Returns undefined when the source is no SVG, or is too costly to draw.
 */
export function rebuildSvg(source: string): string | undefined {
  if (source.length > MAX_CHARS) return undefined
  // Entities can expand to any size, so a document type that declares some is refused.
  const text = source.replace(/<!DOCTYPE[^[>]*>/i, '')
  if (/<!(DOCTYPE|ENTITY)/i.test(text)) return undefined

  const document = new DOMParser().parseFromString(text, 'image/svg+xml')
  const root = document.documentElement
  if (root.localName !== 'svg' || root.namespaceURI !== SVG_NAMESPACE) return undefined
  if (document.getElementsByTagName('parsererror').length) return undefined
  if (document.getElementsByTagName('*').length > MAX_ELEMENTS) return undefined

  const picture = new Picture(readClasses(document))
  const tree = picture.read(root, { depth: 1, isResource: false, dashes: undefined })
  if (!tree) return undefined
  const { elements, layers, chars } = picture.weigh(tree)
  if (elements > MAX_ELEMENTS || layers > MAX_LAYERS || chars > MAX_CHARS) return undefined
  return write(tree)
}

const SVG_NAMESPACE = 'http://www.w3.org/2000/svg'
const MAX_CHARS = 256 * 1024
const MAX_ELEMENTS = 1_000
const MAX_DEPTH = 32
/** Opacity and masks each need a drawing surface of their own. */
const MAX_LAYERS = 32
const MAX_DASHES = 2_000

const SHAPES = words('path rect circle ellipse line polyline polygon')
const RESOURCES = words('clipPath mask')
const GRADIENTS = words('linearGradient radialGradient')
const ELEMENTS = new Set([
  ...SHAPES,
  ...RESOURCES,
  ...GRADIENTS,
  ...words('svg g defs symbol use text tspan stop'),
])

const NUMBERS = /^[\s\d.,eE%+-]*(px|em)?$/
const PATH = /^[\s\d.,eE+MmLlHhVvCcSsQqTtAaZz-]*$/
const TRANSFORM = /^[\s\d.,eE+()a-zA-Z-]*$/
const WORD = /^[\w\s,-]*$/
const PAINT = /^(#[\da-f]{3,8}|[a-z]+|(rgb|hsl)a?\([\s\d.,%/a-z+-]*\)|url\(["']?#[\w:.-]+["']?\))$/i
const LOCAL_URL = /^url\(["']?#([\w:.-]+)["']?\)$/
const ID = /^[\w:.-]+$/

/** The attributes that are kept, each with the form of its value. */
const ATTRIBUTES = new Map<string, RegExp>([
  ...words(
    'x y width height cx cy r rx ry x1 y1 x2 y2 fx fy fr dx dy offset points viewBox stroke-width stroke-miterlimit stroke-dashoffset font-size opacity fill-opacity stroke-opacity stop-opacity',
  ).map((name) => [name, NUMBERS] as const),
  ...words(
    'preserveAspectRatio gradientUnits spreadMethod clipPathUnits maskUnits maskContentUnits fill-rule clip-rule stroke-linecap stroke-linejoin font-family font-weight font-style text-anchor dominant-baseline visibility display',
  ).map((name) => [name, WORD] as const),
  ...words('fill stroke stop-color color').map((name) => [name, PAINT] as const),
  ...words('transform gradientTransform').map((name) => [name, TRANSFORM] as const),
  ...words('clip-path mask').map((name) => [name, LOCAL_URL] as const),
  ['d', PATH],
  ['id', ID],
])

interface Drawn {
  name: string
  attributes: Map<string, string>
  children: (Drawn | string)[]
}

/** What an element takes over from those around it. */
interface Inherited {
  depth: number
  /** Whether the element belongs to a clip path or a mask. */
  isResource: boolean
  dashes: string | undefined
}

interface Weight {
  elements: number
  layers: number
  /** The length of all outlines and texts. */
  chars: number
}

class Picture {
  private readonly byId = new Map<string, Drawn>()
  private readonly weights = new Map<Drawn, Weight>()
  private dashes = 0

  constructor(private readonly classes: ReadonlyMap<string, Declarations>) {}

  /** Copies what is allowed of an element. Returns undefined for one that is left out. */
  read(element: Element, inherited: Inherited): Drawn | undefined {
    const name = element.localName
    if (element.namespaceURI !== SVG_NAMESPACE || !ELEMENTS.has(name)) return undefined
    if (inherited.depth > MAX_DEPTH) return undefined

    const given = readAttributes(element, this.classes)
    const isResource = inherited.isResource || RESOURCES.includes(name)
    const dashes = given.get('stroke-dasharray') ?? inherited.dashes
    const drawn: Drawn = { name, attributes: new Map(), children: [] }
    for (const [key, value] of given) {
      // Masks within masks multiply like copies of copies.
      if (isResource && (key === 'mask' || key === 'clip-path')) continue
      if (ATTRIBUTES.get(key)?.test(value)) drawn.attributes.set(key, value)
    }
    // Dashes are inherited, but their number depends on the shape that they end up on.
    if (dashes && SHAPES.includes(name) && this.affordsDashes(dashes, drawn.attributes)) {
      drawn.attributes.set('stroke-dasharray', dashes)
    }
    const target = given.get('href')
    if (target?.startsWith('#') && ID.test(target.slice(1))) {
      if (name === 'use' || GRADIENTS.includes(name)) drawn.attributes.set('href', target)
    }
    // An id stands for the first element that has it, so this one comes before those within it.
    const id = drawn.attributes.get('id')
    if (id && !this.byId.has(id)) this.byId.set(id, drawn)

    for (const child of element.childNodes) {
      if (child instanceof Element) {
        const inner = this.read(child, { depth: inherited.depth + 1, isResource, dashes })
        if (inner) drawn.children.push(inner)
      } else if (child.nodeType === Node.TEXT_NODE && (name === 'text' || name === 'tspan')) {
        drawn.children.push(child.nodeValue ?? '')
      }
    }
    return drawn
  }

  /** Counts what is drawn, with everything that is copied or used as a mask counted each time. */
  weigh(drawn: Drawn): Weight {
    const known = this.weights.get(drawn)
    if (known) return known
    // An element that refers to itself finds this entry, which is above every limit.
    this.weights.set(drawn, { elements: Infinity, layers: Infinity, chars: Infinity })
    const { attributes, children } = drawn
    const opacity = attributes.get('opacity')
    const weight = {
      elements: 1,
      layers: opacity && Number(opacity) !== 1 ? 1 : 0,
      chars: (attributes.get('d') ?? attributes.get('points') ?? '').length,
    }
    const add = (more: Weight) => {
      weight.elements += more.elements
      weight.layers += more.layers
      weight.chars += more.chars
    }
    for (const key of ['mask', 'clip-path']) {
      const used = this.byId.get(LOCAL_URL.exec(attributes.get(key) ?? '')?.[1] ?? '')
      if (used) add(this.weigh(used))
      if (used && key === 'mask') weight.layers++
    }
    if (drawn.name === 'use') {
      const target = this.byId.get(attributes.get('href')?.slice(1) ?? '')
      if (target && !hasUse(target)) add(this.weigh(target))
      else attributes.delete('href')
    }
    for (const child of children) {
      if (typeof child === 'string') weight.chars += child.length
      else add(this.weigh(child))
    }
    this.weights.set(drawn, weight)
    return weight
  }

  private affordsDashes(dashes: string, attributes: Map<string, string>): boolean {
    const lengths = numbersIn(dashes)
    const average = lengths.reduce((sum, length) => sum + length, 0) / lengths.length
    if (!/^[\s\d.,]+$/.test(dashes) || !(average > 0)) return false
    // No outline is longer than all its coordinates together, with some room for curves.
    const outline = ['d', 'points', ...words('x y width height cx cy r rx ry x1 y1 x2 y2')]
      .flatMap((key) => numbersIn(attributes.get(key) ?? ''))
      .reduce((sum, number) => sum + Math.abs(number), 0)
    const count = (4 * outline) / average
    if (this.dashes + count > MAX_DASHES) return false
    this.dashes += count
    return true
  }
}

type Declarations = Map<string, string>

/** Reads the rules for single classes, which drawing programs write in place of attributes. */
function readClasses(document: Document): Map<string, Declarations> {
  const classes = new Map<string, Declarations>()
  for (const { textContent } of document.getElementsByTagName('style'))
    for (const rule of (textContent ?? '').split('}')) {
      const [selectors = '', declarations = ''] = rule.split('{')
      const style = readStyle(declarations)
      for (const selector of selectors.split(',')) {
        const name = /^\s*\.([\w-]+)\s*$/.exec(selector)?.[1]
        if (name) classes.set(name, new Map([...(classes.get(name) ?? []), ...style]))
      }
    }
  return classes
}

/** Returns an element's attributes, with the declarations of its classes and `style` laid over them. */
function readAttributes(
  element: Element,
  classes: ReadonlyMap<string, Declarations>,
): Map<string, string> {
  const attributes = new Map<string, string>()
  for (const { localName, prefix, value } of element.attributes) {
    if (!prefix || prefix === 'xlink') attributes.set(localName, value.trim())
  }
  const ofClasses = Array.from(element.classList, (name) => classes.get(name) ?? [])
  for (const style of [...ofClasses, readStyle(attributes.get('style') ?? '')])
    for (const [key, value] of style) attributes.set(key, value)
  return attributes
}

/** Reads CSS declarations, and keeps those that stand for an attribute. */
function readStyle(text: string): Declarations {
  const declarations: Declarations = new Map()
  for (const declaration of text.split(';')) {
    const colon = declaration.indexOf(':')
    const name = declaration.slice(0, Math.max(0, colon)).trim().toLowerCase()
    const value = declaration.slice(colon + 1).replace(/!important\s*$/, '')
    if (ATTRIBUTES.has(name) || name === 'stroke-dasharray') declarations.set(name, value.trim())
  }
  return declarations
}

const hasUse = ({ name, children }: Drawn): boolean =>
  name === 'use' || children.some((child) => typeof child !== 'string' && hasUse(child))

const numbersIn = (text: string): number[] =>
  (text.match(/[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?/gi) ?? []).map(Number)

function write({ name, attributes, children }: Drawn): string {
  const written = [...attributes].map(([key, value]) => ` ${key}="${escape(value)}"`).join('')
  const space = name === 'svg' ? ` xmlns="${SVG_NAMESPACE}"` : ''
  const inner = children.map((child) => (typeof child === 'string' ? escape(child) : write(child)))
  return `<${name}${space}${written}>${inner.join('')}</${name}>`
}

const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }
const escape = (text: string): string => text.replace(/[&<>"]/g, (char) => ESCAPES[char] ?? char)

function words(text: string): string[] {
  return text.split(' ')
}
