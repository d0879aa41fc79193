import { RecentMap } from '@/base/recent-map'
import type { MessageFormat } from '@/protocol/types'
import { matchRangesIfMatches, type TextRange } from '@/search/match'
import { parseQueryCached } from '@/search/query'
import { cutText } from '@/text/cut-text'
import { cutTree } from '@/text/markup/cut-tree'
import { type MarkupTree, parseMarkup } from '@/text/markup/parse-markup'
import { collapsedLength, LONG_TEXT_CHARS } from '../parts/long-text'

/** The most that a bubble draws of a formatted text. The reader shows the rest. */
const MAX_NODES = 5_000
const MAX_CHARS = 100_000

const NO_HITS: readonly TextRange[] = []

/** Rows are rebuilt while the timeline scrolls, so their parsed texts are cached by message id. */
const cache = new RecentMap<string, MessageText>(500)

/** Returns the parsed text of a message, from the cache unless the text or format has changed. */
export function messageText(
  id: string | undefined,
  content: string,
  format: MessageFormat | undefined,
): MessageText {
  const cached = id ? cache.get(id) : undefined
  if (cached?.content === content && cached.format === format) return cached
  const text = new MessageText(content, format)
  if (id) cache.set(id, text)
  return text
}

interface ShownTree extends MarkupTree {
  isCut: boolean
}

class MessageText {
  /** How many characters of the source show while collapsed. Undefined for a short text. */
  readonly head: number | undefined
  #trees = new Map<boolean, ShownTree | undefined>()
  #search?: { query: string; hits: readonly TextRange[] }

  constructor(
    readonly content: string,
    readonly format: MessageFormat | undefined,
  ) {
    this.head = collapsedLength(content)
  }

  /** Returns the nodes to draw, or undefined for plain text. */
  tree(isCollapsed: boolean): ShownTree | undefined {
    if (!this.format) return undefined
    if (!this.#trees.has(isCollapsed)) this.#trees.set(isCollapsed, this.#parse(isCollapsed))
    return this.#trees.get(isCollapsed)
  }

  /** Returns the ranges to mark for a search query. None unless the whole text matches. */
  hits(query: string | undefined): readonly TextRange[] {
    if (!query?.trim()) return NO_HITS
    if (this.#search?.query !== query) {
      const hits = matchRangesIfMatches(this.content, parseQueryCached(query, { prefixLast: true }))
      this.#search = { query, hits: hits.length ? hits : NO_HITS }
    }
    return this.#search.hits
  }

  #parse(isCollapsed: boolean): ShownTree | undefined {
    const { content, format } = this
    // The first lines of HTML often hold no visible text, so HTML is not cut at its head.
    const source = sourceToParse(content, isCollapsed && format !== 'html' ? this.head : undefined)
    const tree = parseMarkup(source, format)
    if (!tree) return undefined
    const limits = isCollapsed
      ? { nodes: MAX_NODES / 10, chars: LONG_TEXT_CHARS }
      : { nodes: MAX_NODES, chars: MAX_CHARS }
    const { nodes, isCut } = cutTree(tree.nodes, limits)
    return { nodes, hasExtended: tree.hasExtended, isCut: isCut || source !== content }
  }
}

/**
 * Returns a text up to the end of the line in which `head` ends, and at most `MAX_CHARS` of it. A cut
 * inside a spoiler would expose the spoiler, so a line that is too long ends before its first one.
 */
function sourceToParse(content: string, head = MAX_CHARS): string {
  const most = cutText(content, MAX_CHARS)
  const lineEnd = most.indexOf('\n', head)
  if (lineEnd >= 0) return most.slice(0, lineEnd)
  const spoiler = most === content ? -1 : most.indexOf('||', most.lastIndexOf('\n') + 1)
  return spoiler < 0 ? most : most.slice(0, spoiler)
}
