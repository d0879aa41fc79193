import { splitLinks } from '../links'
import type { MarkupNode } from './nodes'

type ParseInner = (text: string, inLink?: boolean) => MarkupNode[]

/** A range of a line that becomes one inline node. */
export interface InlineMark {
  start: number
  end: number
  node: (parse: ParseInner) => MarkupNode
}

/** Finds a rule's first match at or after `from`. Successive calls must not decrease `from`. */
export type InlineSearch = (from: number) => InlineMark | undefined

export type InlineRule = (line: string) => InlineSearch

/**
 * Every inline markup construct contains one of these characters, so lines without them skip
 * parsing.
 */
const ANY_MARK = /[`*_~|[]/

/**
 * Parses one line into inline nodes. The earliest match wins, with ties going to the earlier rule.
 * Parsing takes linear time on any input, because a rule searches again only after its match is
 * passed and matches of one kind never nest.
 */
export function parseInline(
  line: string,
  rules: readonly InlineRule[],
  inLink = false,
): MarkupNode[] {
  const nodes: MarkupNode[] = []
  if (!ANY_MARK.test(line)) {
    appendTextWithLinks(nodes, line, inLink)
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
    appendTextWithLinks(nodes, line.slice(at, first?.start), inLink)
    if (!first) return nodes
    nodes.push(first.node(parseInner))
    at = first.end
  }
}

/** Appends plain text, turning bare URLs into links unless the text is already inside a link. */
export function appendTextWithLinks(nodes: MarkupNode[], text: string, inLink: boolean): void {
  if (inLink || !text.includes('://')) {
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

/** Creates a rule that matches the text between a delimiter and its next occurrence. */
function delimitedRule(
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
      // In `***text***`, the last two stars close the strong span and the first closes the emphasis
      // inside it.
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

/**
 * Creates a rule for a delimited style, such as bold, whose content is parsed for further markup.
 */
export function styleRule(
  delimiter: string,
  type: 'strong' | 'em' | 'strike' | 'spoiler',
  fits?: (line: string, start: number, end: number) => boolean,
): InlineRule {
  return delimitedRule(delimiter, (inner, parse) => ({ type, children: parse(inner) }), fits)
}

export const inlineCodeRule = delimitedRule('`', (value) => ({ type: 'code', value }))

const ENDS_IN_WORD = /[\p{L}\p{M}\p{Nd}_]$/u
const BEGINS_WITH_WORD = /^[\p{L}\p{M}\p{Nd}_]/u

/**
 * Accepts a single-character delimiter pair only around whole words, so that `snake_case_name` and
 * `2 * 3 * 4` stay plain.
 */
export function wrapsWholeWords(line: string, start: number, end: number): boolean {
  return (
    !/\s/.test(line.charAt(start + 1) + line.charAt(end - 2)) &&
    !ENDS_IN_WORD.test(line.slice(Math.max(0, start - 2), start)) &&
    !BEGINS_WITH_WORD.test(line.slice(end, end + 2))
  )
}

/** Turns a sequence of matches, sorted by position, into an `InlineSearch`. */
export function searchSortedMarks(marks: Iterable<InlineMark>): InlineSearch {
  const rest = marks[Symbol.iterator]()
  return (from) => {
    for (let next = rest.next(); !next.done; next = rest.next()) {
      if (next.value.start >= from) return next.value
    }
    return undefined
  }
}
