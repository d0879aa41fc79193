/*
 * Turns HTML into markup nodes by walking the parsed document instead of scanning the source.
 * `parseHtml` gets a body from `readDocument`, then the walk functions push onto an array handed
 * down by the caller, so the content of an unsupported inline tag lands directly in its parent's
 * list. `walkedChildren` starts a fresh, trimmed array wherever content needs its own container.
 * Lines are separated by `br` nodes, not paragraphs. The shared `Walk` collects `hasExtended`, so
 * that flag is final only once the walk has returned.
 */
import { createGuardedHtmlParser, sourceTagName } from './guarded-html-parser'
import { appendTextWithLinks } from './inline'
import { hasLinkScheme } from '../links'
import type { MarkupNode, MarkupTree } from './nodes'

/**
 * Parses untrusted HTML in an inert document, where no script runs and nothing is fetched. Only
 * text and allowlisted formatting reach the result.
 */
export function parseHtml(text: string): MarkupTree {
  const { body, isWhole } = readDocument(text)
  // A document cut off at the deadline counts as extended from the start, since the nodes lack its
  // end.
  const walk: Walk = { hasExtended: !isWhole, inLink: false }
  return { nodes: walkedChildren(body, walk), hasExtended: walk.hasExtended }
}

const PARSING_LIMIT_MS = 500

/** Stops parsing at a deadline, because deep nesting can make parsing arbitrarily slow. */
function readDocument(source: string): { body: HTMLElement; isWhole: boolean } {
  const parser = createGuardedHtmlParser(source)
  const isWhole = parser.parseFor(PARSING_LIMIT_MS)
  return { body: parser.finish(), isWhole }
}

interface Walk {
  hasExtended: boolean
  inLink: boolean
}

const STYLES = {
  B: 'strong',
  STRONG: 'strong',
  I: 'em',
  EM: 'em',
  U: 'underline',
  S: 'strike',
  DEL: 'strike',
  STRIKE: 'strike',
  BLOCKQUOTE: 'quote',
} as const

const DROPPED = new Set(['SCRIPT', 'STYLE', 'TEMPLATE', 'NOSCRIPT', 'SVG'])

/** Unsupported block elements. Their formatting is lost, but their text still gets its own line. */
const OTHER_BLOCKS = new Set(
  'H1 H2 H3 H4 H5 H6 SECTION ARTICLE HEADER FOOTER MAIN ASIDE NAV FIGURE FIGCAPTION TABLE CAPTION TR TD TH DL DT DD ADDRESS DETAILS SUMMARY HR'.split(
    ' ',
  ),
)

function walkedChildren(parent: Element, walk: Walk): MarkupNode[] {
  const nodes: MarkupNode[] = []
  walkInto(nodes, parent, walk)
  // Drops leading and trailing breaks and whitespace-only text, so `br, "a", br` becomes just
  // `"a"`. A list of nothing but gaps becomes empty, which callers take as a sign to add no node.
  const from = nodes.findIndex((node) => !isGap(node))
  return from < 0 ? [] : nodes.slice(from, nodes.findLastIndex((node) => !isGap(node)) + 1)
}

const isGap = (node: MarkupNode) =>
  node.type === 'br' || (node.type === 'text' && !node.value.trim())

function walkInto(nodes: MarkupNode[], parent: Element, walk: Walk): void {
  for (let child = parent.firstChild; child; child = child.nextSibling) {
    if (child.nodeType === Node.TEXT_NODE) walkText(nodes, child.nodeValue ?? '', walk)
    else if (child instanceof Element) walkElement(nodes, child, walk)
  }
}

function walkText(nodes: MarkupNode[], source: string, walk: Walk): void {
  const text = source.replace(/\s+/g, ' ')
  // A lone space matters only between inline nodes, as in `<b>a</b> <i>b</i>`. At the start of a
  // list or after a break it is skipped, which keeps source indentation out of the result.
  if (text !== ' ') appendTextWithLinks(nodes, text, walk.inLink)
  else if (nodes.length && nodes.at(-1)?.type !== 'br') nodes.push({ type: 'text', value: text })
}

function walkElement(nodes: MarkupNode[], element: Element, walk: Walk): void {
  const name = nameOf(element)
  switch (name) {
    case 'BR':
      nodes.push({ type: 'br' })
      return
    case 'PRE':
      addPre(nodes, element)
      return
    case 'CODE':
      if (element.textContent) nodes.push({ type: 'code', value: element.textContent })
      return
    case 'A':
      addLink(nodes, element, walk)
      return
    case 'UL':
    case 'OL':
      addList(nodes, element, walk)
      return
    case 'P':
    case 'DIV':
      addBlock(nodes, element, walk)
      return
  }
  if (Object.hasOwn(STYLES, name)) {
    const children = walkedChildren(element, walk)
    if (children.length) nodes.push({ type: STYLES[name as keyof typeof STYLES], children })
    return
  }
  // Reached only by tags without a node type. A plain `span` therefore sets the flag too, though
  // its text is kept.
  walk.hasExtended = true
  if (DROPPED.has(name)) return
  if (OTHER_BLOCKS.has(name)) addBlock(nodes, element, walk)
  else walkInto(nodes, element, walk)
}

/**
 * Undoes the parser's renaming, so a `b` element is found as `B`. Upper-casing also lets the
 * lower-case `svg` match `DROPPED`.
 */
const nameOf = (element: Element): string => sourceTagName(element).toUpperCase()

function addPre(nodes: MarkupNode[], element: Element): void {
  // The HTML parser drops a newline directly after `<pre>`, but not one after `<pre><code>`.
  const value = (element.textContent ?? '').replace(/^\n/, '').trimEnd()
  if (!value) return
  const [only, second] = element.children
  const lang =
    languageOf(element) ?? (only && !second && nameOf(only) === 'CODE' && languageOf(only))
  nodes.push({ type: 'pre', value, ...(lang && { lang }) })
}

function languageOf(element: Element): string | undefined {
  const language = [...element.classList].find((name) => /^language-./.test(name))
  return language?.slice('language-'.length)
}

function addLink(nodes: MarkupNode[], element: Element, walk: Walk): void {
  const href = element.getAttribute('href') ?? ''
  // The copy limits `inLink` to this element's descendants. Its `hasExtended` must be copied back,
  // or findings inside the link would be lost.
  const inside = { ...walk, inLink: true }
  const children = walkedChildren(element, inside)
  walk.hasExtended = inside.hasExtended
  if (!children.length) return
  if (hasLinkScheme(href)) nodes.push({ type: 'link', href, children })
  else addAll(nodes, children)
}

function addList(nodes: MarkupNode[], element: Element, walk: Walk): void {
  const items = [...element.children]
    .filter((child) => child.tagName === 'LI')
    .map((item) => ({ nodes: walkedChildren(item, walk) }))
    .filter((item) => item.nodes.length)
  if (items.length) nodes.push({ type: 'list', ordered: element.tagName === 'OL', items })
}

function addBlock(nodes: MarkupNode[], element: Element, walk: Walk): void {
  const children = walkedChildren(element, walk)
  if (!children.length) return
  // Adjacent blocks share one break: `a<div>b</div><div>c</div>` gives a, br, b, br, c, br, and
  // the enclosing `walkedChildren` trims the last one.
  breakLine(nodes)
  addAll(nodes, children)
  breakLine(nodes)
}

function breakLine(nodes: MarkupNode[]): void {
  if (nodes.length && nodes.at(-1)?.type !== 'br') nodes.push({ type: 'br' })
}

/** Pushes one at a time, because spreading a long array would exceed the argument limit. */
function addAll(nodes: MarkupNode[], more: MarkupNode[]): void {
  for (const node of more) nodes.push(node)
}
