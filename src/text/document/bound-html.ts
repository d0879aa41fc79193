import { escapeHtml } from '../escape-html'
import {
  createGuardedHtmlParser,
  REOPENED_TAGS,
  sourceTagName,
} from '../markup/guarded-html-parser'
import { MAX_ELEMENTS, MAX_HTML_CHARS, MAX_SPANNED_CELLS } from './limits'
import { ALLOWED_ATTRIBUTES, ALLOWED_TAGS } from './sanitize-rich-html'

/** Elements nested deeper than this are replaced by their content. */
const MAX_DEPTH = 64
/** A piece ends after the first top-level element that takes it beyond this size. */
const PIECE_CHARS = 30_000
const PARSING_STEP_MS = 10
const MAX_PARSING_STEPS = 300
const NODES_PER_STEP = 2_000
const CUT_MARK = '<p>…</p>'

const KEPT = new Set(ALLOWED_TAGS)
const REOPENED = new Set([...REOPENED_TAGS, 'a'])
const VOID = new Set(['br', 'hr', 'img', 'col'])
const DROPPED_WITH_CONTENT = new Set(
  'script style template title svg math iframe noscript noembed noframes audio video'.split(' '),
)

/**
 * Rewrites untrusted HTML so that any later parse of it takes bounded time: every tag is closed,
 * nesting is shallow, and an oversized document is cut. The result is not sanitised.
 *
 * Yields the result in pieces that are each well-formed. An empty piece is only a chance to pause.
 */
export function* boundHtml(html: string): Generator<string> {
  const parser = createGuardedHtmlParser(`<!doctype html><body>${html}`)
  let isWhole = false
  for (let step = 0; step < MAX_PARSING_STEPS && !isWhole; step++) {
    isWhole = parser.parseFor(PARSING_STEP_MS)
    yield ''
  }
  const fits = yield* serialize(parser.finish())
  if (!isWhole || !fits) yield CUT_MARK
}

interface OpenElement {
  /** The node to continue with after this element. */
  next: Node | null
  endTag: string
  depth: number
  /** How many of the enclosing tags a parser would copy if it had to close them early. */
  reopened: number
}

/** Yields the HTML of an element's content in pieces. Returns false if the content was cut. */
function* serialize(body: Element): Generator<string, boolean> {
  const open: OpenElement[] = []
  let node: Node | null = body.firstChild
  let piece = ''
  let charsLeft = MAX_HTML_CHARS
  let elementsLeft = MAX_ELEMENTS
  let spannedLeft = MAX_SPANNED_CELLS

  for (let visited = 1; node || open.length; visited++) {
    const { depth = 0, reopened = 0 } = open.at(-1) ?? {}
    if (elementsLeft < 0 || piece.length > charsLeft) {
      yield piece + open.reduce((endTags, { endTag }) => endTag + endTags, '')
      return false
    }
    if (!depth && piece.length > PIECE_CHARS && node instanceof Element) {
      yield piece
      charsLeft -= piece.length
      piece = ''
    } else if (visited % NODES_PER_STEP === 0) yield ''

    if (!node) {
      const closed = open.pop()!
      piece += closed.endTag
      node = closed.next
    } else if (node instanceof Element && !DROPPED_WITH_CONTENT.has(sourceTagName(node))) {
      const name = sourceTagName(node)
      const isKept = KEPT.has(name) && depth < MAX_DEPTH
      if (isKept) {
        spannedLeft -= spannedCells(node)
        piece += startTag(node, name, spannedLeft < 0 ? ATTRIBUTES_WITHOUT_SPANS : undefined)
        elementsLeft -= 1 + reopened
      }
      open.push({
        next: node.nextSibling,
        endTag: isKept && !VOID.has(name) ? `</${name}>` : '',
        depth: depth + Number(isKept),
        reopened: reopened + Number(isKept && REOPENED.has(name)),
      })
      node = node.firstChild
    } else {
      if (node instanceof Text) piece += escapeHtml(node.data)
      node = node.nextSibling
    }
  }
  yield piece
  return true
}

const ATTRIBUTES_WITHOUT_SPANS = ALLOWED_ATTRIBUTES.filter((name) => !/^(col|row)span$/.test(name))

/** Returns how many cells of a table a cell covers besides itself. */
function spannedCells(element: Element): number {
  const spanOf = (attribute: string) => {
    const span = element.getAttribute(attribute)
    // A row span of 0 reaches to the end of the table.
    return span === null ? 1 : Math.abs(Number.parseInt(span, 10)) || MAX_SPANNED_CELLS / 10
  }
  return spanOf('colspan') * spanOf('rowspan') - 1
}

function startTag(element: Element, name: string, attributes = ALLOWED_ATTRIBUTES): string {
  let tag = `<${name}`
  for (const attribute of element.hasAttributes() ? attributes : []) {
    const value = element.getAttribute(attribute)
    if (value !== null) tag += ` ${attribute}="${escapeHtml(value)}"`
  }
  return `${tag}>`
}
