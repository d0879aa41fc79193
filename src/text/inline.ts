import { splitLinks } from './links'
import type { MarkupNode } from './nodes'

type ParseInner = (text: string, inLink?: boolean) => MarkupNode[]

/** A piece of a line that becomes one node. */
export interface InlineMark {
  start: number
  end: number
  node: (parse: ParseInner) => MarkupNode
}

/** Finds the first mark of one kind at or after a place of its line; that place only moves on. */
export type InlineSearch = (from: number) => InlineMark | undefined

export type InlineRule = (line: string) => InlineSearch

/** A character that every mark of every format holds one of. */
const ANY_MARK = /[`*_~|[]/

/**
 * Turns one line into nodes. Of the marks found next, the first in the line counts, then the first
 * in the list of rules. A rule searches again only once its mark is passed, and no mark holds
 * another of its kind: that keeps the work in step with the line's length, whatever it holds.
 */
export function parseInline(
  line: string,
  rules: readonly InlineRule[],
  inLink = false,
): MarkupNode[] {
  const nodes: MarkupNode[] = []
  if (!ANY_MARK.test(line)) {
    addText(nodes, line, inLink)
    return nodes
  }
  const parseInner: ParseInner = (text, link = inLink) => parseInline(text, rules, link)
  const searches = rules.map((rule) => rule(line))
  const found = searches.map((search) => search(0))
  let at = 0
  for (;;) {
    let first: InlineMark | undefined
    for (const [i, search] of searches.entries()) {
      let mark = found[i]
      if (mark && mark.start < at) mark = found[i] = search(at)
      if (mark && (!first || mark.start < first.start)) first = mark
    }
    addText(nodes, line.slice(at, first?.start), inLink)
    if (!first) return nodes
    nodes.push(first.node(parseInner))
    at = first.end
  }
}

/** Adds a text with its bare addresses as links; inside a link they stay text. */
export function addText(nodes: MarkupNode[], text: string, inLink: boolean): void {
  if (inLink) {
    if (text) nodes.push({ type: 'text', value: text })
    return
  }
  for (const part of splitLinks(text)) {
    nodes.push(
      part.type === 'text'
        ? part
        : { type: 'link', href: part.value, children: [{ type: 'text', value: part.displayUrl }] },
    )
  }
}

/** Text between two equal delimiters: an opening one and the very next. */
export function delimited(
  delimiter: string,
  node: (inner: string, parse: ParseInner) => MarkupNode,
  fits: (line: string, start: number, end: number) => boolean = () => true,
): InlineRule {
  const size = delimiter.length
  return (line) => (from) => {
    let start = line.indexOf(delimiter, from)
    while (start >= 0) {
      const next = line.indexOf(delimiter, start + size)
      if (next < 0) return undefined
      const inner = start + size
      // Of three closing stars the last two belong to the strong text around an emphasis.
      const close = next > inner && isTripled(line, inner, next + size) ? next + 1 : next
      const end = close + size
      if (close > inner && fits(line, start, end)) {
        return { start, end, node: (parse) => node(line.slice(inner, close), parse) }
      }
      start = next
    }
    return undefined
  }
}

function isTripled(line: string, inner: number, end: number): boolean {
  return line[inner] === line[inner - 1] && line[end] === line[inner]
}

/** Text between two equal delimiters whose inner marks count too. */
export function styled(
  delimiter: string,
  type: 'strong' | 'em' | 'strike' | 'spoiler',
  fits?: (line: string, start: number, end: number) => boolean,
): InlineRule {
  return delimited(delimiter, (inner, parse) => ({ type, children: parse(inner) }), fits)
}

export const inlineCode = delimited('`', (value) => ({ type: 'code', value }))

const ENDS_IN_WORD = /[\p{L}\p{M}\p{Nd}_]$/u
const BEGINS_WITH_WORD = /^[\p{L}\p{M}\p{Nd}_]/u

/** Holds a single-character delimiter pair to whole words: no `snake_case_name`, no `2 * 3 * 4`. */
export function aroundWords(line: string, start: number, end: number): boolean {
  return (
    !/\s/.test(line.charAt(start + 1) + line.charAt(end - 2)) &&
    !ENDS_IN_WORD.test(line.slice(Math.max(0, start - 2), start)) &&
    !BEGINS_WITH_WORD.test(line.slice(end, end + 2))
  )
}

/** A search over marks that one pass over the line has found, in their order. */
export function inOrder(marks: Iterable<InlineMark>): InlineSearch {
  const rest = marks[Symbol.iterator]()
  return (from) => {
    for (let next = rest.next(); !next.done; next = rest.next()) {
      if (next.value.start >= from) return next.value
    }
    return undefined
  }
}
