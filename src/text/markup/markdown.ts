/*
 * Parses Markdown in two levels. `parseMarkdown` hands `RULES` to a `BlockParser`, which offers
 * each non-blank line to the rules in order, and a rule that accepts a line may consume the
 * following ones too. The parser's callback then runs `INLINE` over the text of each block except
 * code. Images have no node, so the rules replace them with their alt text before inline parsing,
 * and both images and links rely on `labelledTargets`.
 */
import { BlockParser, listRule, type BlockRule } from './block-parser'
import {
  wrapsWholeWords,
  inlineCodeRule,
  searchSortedMarks,
  parseInline,
  styleRule,
  type InlineMark,
  type InlineRule,
} from './inline'
import { hasLinkScheme } from '../links'
import type { MarkupTree } from './nodes'

export function parseMarkdown(text: string): MarkupTree {
  const blocks = new BlockParser(text, (line) => parseInline(line, INLINE))
  blocks.hasExtended = blocks.some((line) => withoutImages(line) !== line)
  return blocks.parse(RULES)
}

const fence: BlockRule = (line, blocks) => {
  // The language may be empty but cannot be followed by more text, so a line like "```a b" does
  // not open a fence.
  const opening = /^```\s*([^\s`]*)$/.exec(line.trim())
  if (!opening) return false
  blocks.addCode(
    blocks.takeUntil((next) => next.trim() === '```'),
    opening[1],
  )
  return true
}

const heading: BlockRule = (line, blocks) => {
  // Lines are split only at `\n` or `\r\n`, so a title can still contain a lone `\r`, which `.`
  // matches only with the `s` flag.
  const title = /^ {0,3}#{1,6}\s+(\S.*)$/s.exec(line)?.[1]
  if (!title) return false
  blocks.addHeading(withoutImages(withoutClosingSigns(title.trimEnd())))
  return true
}

/** Strips closing hashes as in "Title ##", but not a hash that is part of a word, as in "C#". */
function withoutClosingSigns(title: string): string {
  // For "Title ##", `end` stops at 6 after a space, so the hashes go. For "C#" it stops at 1 after
  // a letter, so the title stays whole. A title of hashes alone becomes empty.
  let end = title.length
  while (title[end - 1] === '#') end--
  return /\S/.test(title.charAt(end - 1)) ? title : title.slice(0, end).trimEnd()
}

/**
 * A second pipe rules out a table, which leaves `||secret||` to the spoiler style.
 */
const isTableLine = (line: string) => /^ {0,3}\|(?!\|)/.test(line)

const table: BlockRule = (line, blocks) => {
  if (!isTableLine(line)) return false
  const rows = [line, ...blocks.takeWhile(isTableLine)].filter((row) => !/^[\s:|-]+$/.test(row))
  blocks.addTable(rows.map(cellsOf))
  return true
}

function cellsOf(row: string): string[] {
  const cells = row.trim().replace(/^\|/, '').replace(/\|$/, '').split('|')
  return cells.map((cell) => withoutImages(cell.trim()))
}

/**
 * Adds no node and does not end the paragraph, so the lines around "===" stay together in one
 * paragraph.
 */
const ruleLine: BlockRule = (line, blocks) => {
  if (!/^(?:\*{3,}|-{3,}|_{3,}|={3,})$/.test(line.trim())) return false
  blocks.hasExtended = true
  return true
}

const QUOTE_MARKER = /^\s*> ?/

const quote: BlockRule = (line, blocks) => {
  if (!QUOTE_MARKER.test(line)) return false
  const lines = [line, ...blocks.takeWhile((next) => QUOTE_MARKER.test(next))]
  blocks.addQuote(lines.map((quoted) => quoted.replace(QUOTE_MARKER, '')))
  return true
}

const items = listRule((line) => {
  const item = /^\s*([-*+]|\d+[.)])\s+(\S.*)$/s.exec(line)
  if (!item) return undefined
  const [, marker = '', text = ''] = item
  return { ordered: /\d/.test(marker), marker, text }
})

const plain: BlockRule = (line, blocks) => {
  blocks.addToParagraph(withoutImages(line))
  return true
}

/**
 * `plain` accepts every line, so a rule placed after it would never run.
 */
const RULES = [fence, heading, table, ruleLine, quote, items, plain]

interface LabelledTarget {
  start: number
  end: number
  label: string
  target: string
  hasSpace: boolean
}

/**
 * Finds every `[label](target)` in a line, allowing balanced parentheses in the target. Uses a
 * single pass, because searching from each bracket would be quadratic.
 */
function labelledTargets(line: string): LabelledTarget[] {
  if (!line.includes('](')) return []
  const found: LabelledTarget[] = []
  const open: { at: number; label: [start: number, end: number] | undefined }[] = []
  let bracket = -1
  let label: [start: number, end: number] | undefined
  let space = -1
  for (const { 0: mark, index } of line.matchAll(/[[\]()]|\s+/g)) {
    if (mark === '[') bracket = index
    else if (mark === ']') {
      label = bracket < 0 ? undefined : [bracket, index]
      bracket = -1
    } else if (mark === '(') {
      // Only a parenthesis directly after `]` gets the label. In `[a](b(c))`, the one at 3 does
      // and the one at 5 does not, so the first `)` closes the inner pair and the second yields
      // the target `b(c)`.
      open.push({ at: index, label: label?.[1] === index - 1 ? label : undefined })
    } else if (mark === ')') {
      const opening = open.pop()
      if (!opening?.label) continue
      const [start, labelEnd] = opening.label
      found.push({
        start,
        end: index + 1,
        label: line.slice(start + 1, labelEnd),
        target: line.slice(opening.at + 1, index),
        hasSpace: space > opening.at,
      })
    } else space = index
  }
  // Matches are found in the order they close, so one nested in another's target comes first.
  // `searchSortedMarks` and `withoutImages` need them by start.
  return found.sort((a, b) => a.start - b.start)
}

/** Replaces each image with its alt text. */
function withoutImages(line: string): string {
  if (!line.includes('![')) return line
  const pieces: string[] = []
  let at = 0
  for (const { start, end, label } of labelledTargets(line)) {
    // Skips images inside a replaced one, and brackets with no room for a `!` after `at`.
    if (start <= at || line[start - 1] !== '!') continue
    pieces.push(line.slice(at, start - 1), label)
    at = end
  }
  return pieces.join('') + line.slice(at)
}

const links: InlineRule = (line) =>
  searchSortedMarks(
    labelledTargets(line)
      .filter(({ label, target, hasSpace }) => label && !hasSpace && hasLinkScheme(target))
      .map(({ start, end, label, target }): InlineMark => ({
        start,
        end,
        node: (parse) => ({ type: 'link', href: target, children: parse(label, true) }),
      })),
  )

/**
 * Order settles ties: `**` must precede `*`, because both match at the same position.
 */
const INLINE = [
  inlineCodeRule,
  links,
  styleRule('**', 'strong'),
  styleRule('~~', 'strike'),
  styleRule('||', 'spoiler'),
  styleRule('*', 'em', wrapsWholeWords),
  styleRule('_', 'em', wrapsWholeWords),
]
