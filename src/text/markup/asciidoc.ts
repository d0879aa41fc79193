/*
 * Turns AsciiDoc text into a markup tree. A `BlockParser` holds the lines, and the block rules
 * take what belongs to them and add the result to it. A rule returns true when it has dealt with a
 * line and false to leave it to another rule. Titles, table cells and paragraphs have their images
 * replaced by alt text first, and the text within lines is parsed with the `INLINE` rules.
 */
import { BlockParser, isBlank, listRule, type BlockRule } from './block-parser'
import {
  wrapsWholeWords,
  inlineCodeRule,
  searchSortedMarks,
  parseInline,
  styleRule,
  type InlineMark,
  type InlineRule,
} from './inline'
import { linkDisplayText } from '../links'
import type { MarkupTree } from './nodes'

export function parseAsciidoc(text: string): MarkupTree {
  const blocks = new BlockParser(text, (line) => parseInline(line, INLINE))
  // `withoutImages` returns an equal string unless it replaced an image, so a difference means
  // that the line holds one.
  blocks.hasExtended = blocks.some((line) => withoutImages(line) !== line)
  return blocks.parse(RULES)
}

const isListingFence = (line: string) => /^-{4,}$/.test(line.trim())

const listing: BlockRule = (line, blocks) => {
  if (isListingFence(line)) {
    blocks.addCode(blocks.takeUntil(isListingFence), undefined)
    return true
  }
  // `[source,ts]` gives the language "ts", and `[source]` gives undefined. The next line is only
  // looked at until it proves to be a fence, so returning false leaves it for the other rules.
  const attributes = bracketed(line)?.split(',')
  if (attributes?.[0]?.trim() !== 'source' || !isListingFence(blocks.next ?? '')) return false
  // Drops the opening fence, which would otherwise end the listing at once.
  blocks.take()
  blocks.addCode(blocks.takeUntil(isListingFence), attributes[1]?.trim())
  return true
}

/** Returns the text inside square brackets that span the whole line, or undefined. */
function bracketed(line: string): string | undefined {
  const text = line.trim()
  return text.startsWith('[') && text.endsWith(']') ? text.slice(1, -1) : undefined
}

const isQuoteFence = (line: string) => /^_{4,}$/.test(line.trim())

const quote: BlockRule = (line, blocks) => {
  if (!isQuoteFence(line)) return false
  blocks.addQuote(blocks.takeUntil(isQuoteFence))
  return true
}

/**
 * Matches `:toc:`, `:!toc:` and `:name: value`, but not `:a:b`, where no space follows the second
 * colon.
 */
const ATTRIBUTE_ENTRY = /^:!?\w[\w-]*!?:(?:\s|$)/
/**
 * Leaves out `image::` so that `image::cat.png[Cat]` reaches the `plain` rule and shows as "Cat".
 */
const BLOCK_MACRO = /^(?!image::)\w[\w-]*::[^\s[]*\[.*\]$/s

/** Skips lines that are not rendered: delimiters, attributes, includes and block macros. */
const skipDirective: BlockRule = (line, blocks) => {
  const text = line.trim()
  const isDelimiter = /^(?:={4,}|\.{4,}|\*{4,}|--)$/.test(text)
  const isDirective =
    bracketed(line) !== undefined ||
    text.startsWith('include::') ||
    ATTRIBUTE_ENTRY.test(line) ||
    BLOCK_MACRO.test(text)
  if (!isDelimiter && !isDirective) return false
  blocks.hasExtended = true
  return true
}

/** Matches section titles (`== Title`) and block titles (`.Title`), but not a leading ellipsis. */
const heading: BlockRule = (line, blocks) => {
  // A dot before a space is not a title, so that `. Step` can still become a list item. The number
  // of equals signs is not kept.
  const title = /^(?: {0,3}={1,6}\s+(?=\S)|\.(?=[^\s.]))(.*)$/s.exec(line)?.[1]
  if (!title) return false
  blocks.addHeading(withoutImages(title.trimEnd()))
  return true
}

const isTableFence = (line: string) => /^\|={3,}$/.test(line.trim())
/**
 * Takes the optional cell specifier with the pipe, such as `2+^s|`. A double pipe does not start a
 * cell.
 */
const CELL_START = /^[\d.*+^<>]*[aehlmsv]?\|(?!\|)/

const table: BlockRule = (line, blocks) => {
  const hasFence = isTableFence(line)
  if (!hasFence && !CELL_START.test(line.trim())) return false
  // `|===` also fits `CELL_START`, so without the fence test the closing fence would become a row.
  const isRow = (next: string) => !isTableFence(next) && CELL_START.test(next.trim())
  // In a fenced table, a blank line separates the header from the body.
  const rows = blocks.takeWhile((next) => isRow(next) || (hasFence && isBlank(next)))
  // A closing fence left in place would open another table.
  if (isTableFence(blocks.next ?? '')) blocks.take()
  // Without a fence, the current line is itself the first row. A blank line in a fenced table
  // becomes a row with one empty cell.
  blocks.addTable((hasFence ? rows : [line, ...rows]).map(cellsOf))
  return true
}

function cellsOf(row: string): string[] {
  // The first cell's marker goes before the split, or each row would begin with an empty cell: `|a
  // |b` gives "a" and "b".
  const cells = row.trim().replace(CELL_START, '').split('|')
  return cells.map((cell) => withoutImages(cell.trim()))
}

/** List items. Nested items (with a repeated marker) are flattened into the same list. */
const items = listRule((line) => {
  const item = /^\s*(\*+|\.+)\s+(\S.*)$/s.exec(line)
  return item ? { ordered: item[1]?.[0] === '.', text: item[2] ?? '' } : undefined
})

const plain: BlockRule = (line, blocks) => {
  // A space and plus at the end of a line mark a line break in AsciiDoc and are not part of the
  // text.
  blocks.addToParagraph(withoutImages(line.replace(/ \+$/, '')))
  return true
}

/**
 * The order matters. `listing` must see `[source]` before `skipDirective` drops it as a bracketed
 * line, and `plain` accepts every line, so it comes last.
 */
const RULES = [listing, quote, skipDirective, heading, table, items, plain]

interface Macro {
  start: number
  end: number
  address: string
  label: string
}

/** Yields each `address[label]` macro in the line. */
function* macros(line: string, addresses: RegExp): Generator<Macro> {
  // The bracket found last is reused until an address lies beyond it, so many addresses before one
  // "]" do not each scan the line again. Macros can therefore overlap and share an end.
  let close = -1
  for (const { 0: address, index: start } of line.matchAll(addresses)) {
    const open = start + address.length
    if (line[open] !== '[') continue
    if (close < open) close = line.indexOf(']', open)
    // With no "]" after this address, there is none after a later one either.
    if (close < 0) return
    yield { start, end: close + 1, address, label: line.slice(open + 1, close) }
  }
}

/** Replaces each image with its alt text. */
function withoutImages(line: string): string {
  if (!line.includes('image:')) return line
  const pieces: string[] = []
  let at = 0
  for (const { start, end, label } of macros(line, /image:[^\s[\]]+/g)) {
    // Skips a macro inside the label of the one before. In `image:a[image:b[c]` both end at 18,
    // and only the first is replaced.
    if (start < at) continue
    pieces.push(line.slice(at, start), label.trim())
    at = end
  }
  return pieces.join('') + line.slice(at)
}

function* linkMarks(line: string): Generator<InlineMark> {
  for (const { start, end, address, label } of macros(line, /(?:https?|kiv):\/\/[^\s[\]]+/g)) {
    yield {
      start,
      end,
      node: (parse) => ({
        type: 'link',
        href: address,
        children: parse(label || linkDisplayText(address), true),
      }),
    }
  }
}

/**
 * `matchAll` runs from left to right, so the marks arrive in ascending order of their start.
 */
const links: InlineRule = (line) => searchSortedMarks(linkMarks(line))

/** Accepts a `__` pair only around several words, so that names like `__init__` are left alone. */
function wrapsPhrase(line: string, start: number, end: number): boolean {
  // The 2 is the length of `__`, so this test suits only delimiters of two characters.
  const inner = line.slice(start + 2, end - 2)
  return inner.trim() === inner && /\s/.test(inner)
}

const INLINE = [
  inlineCodeRule,
  links,
  styleRule('**', 'strong'),
  styleRule('__', 'em', wrapsPhrase),
  styleRule('*', 'strong', wrapsWholeWords),
  styleRule('_', 'em', wrapsWholeWords),
]
