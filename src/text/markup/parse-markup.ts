/*
 * Looks up a parser by format name and returns its tree, or null when the format has none. The
 * plain-text conversion builds on this and returns its input unchanged on null.
 */
import { parseAsciidoc } from './asciidoc'
import { parseHtml } from './html'
import { parseMarkdown } from './markdown'
import { nodesToPlainText, type MarkupTree } from './nodes'

export { nodesToPlainText, type MarkupListItem, type MarkupNode, type MarkupTree } from './nodes'

const PARSERS = new Map([
  ['md', parseMarkdown],
  ['adoc', parseAsciidoc],
  ['html', parseHtml],
])

/** Parses formatted text into a tree. Returns null for plain text and unknown formats. */
export function parseMarkup(text: string, format?: string | null): MarkupTree | null {
  const parse = PARSERS.get(format ?? '')
  if (!parse) return null
  // Empty text in a known format still yields a tree, keeping null for formats without a parser.
  return text ? parse(text) : { nodes: [], hasExtended: false }
}

export function markupToPlainText(text: string, format?: string | null): string {
  const tree = parseMarkup(text, format)
  return tree ? nodesToPlainText(tree.nodes) : text
}
