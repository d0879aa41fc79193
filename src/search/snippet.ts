import { matchRanges } from './match'
import type { TextRange } from './match'
import type { SearchQuery } from './query'

const SNIPPET_MAX_LENGTH = 180
const SNIPPET_LEAD = 40
/** A snippet's edge snaps to a word boundary that is closer than this many characters. */
const SNIPPET_WORD_SNAP = 20

export interface Snippet {
  text: string
  /** The ranges in `text` that match the query. */
  ranges: TextRange[]
  clippedStart: boolean
  clippedEnd: boolean
}

export interface SnippetOptions {
  maxLength?: number
  /** Number of characters to show before the first match. */
  lead?: number
}

/** Returns an excerpt of the text around its first match. */
export function buildSnippet(
  text: string,
  query: SearchQuery,
  { maxLength = SNIPPET_MAX_LENGTH, lead = SNIPPET_LEAD }: SnippetOptions = {},
): Snippet {
  const ranges = matchRanges(text, query)
  if (text.length <= maxLength) return { text, ranges, clippedStart: false, clippedEnd: false }

  const [first = { start: 0, end: 0 }] = ranges
  const start = startNear(text, first.start - lead)
  const end = Math.max(first.end, endNear(text, start + maxLength))
  return {
    text: text.slice(start, end),
    ranges: ranges
      .filter((range) => range.start >= start && range.end <= end)
      .map((range) => ({ start: range.start - start, end: range.end - start })),
    clippedStart: start > 0,
    clippedEnd: end < text.length,
  }
}

function startNear(text: string, at: number): number {
  if (at <= 0) return 0
  const space = text.lastIndexOf(' ', at)
  if (space >= 0 && at - space < SNIPPET_WORD_SNAP) return space + 1
  return splitsCharacter(text, at) ? at - 1 : at
}

function endNear(text: string, at: number): number {
  if (at >= text.length) return text.length
  const space = text.indexOf(' ', at)
  if (space >= 0 && space - at < SNIPPET_WORD_SNAP) return space
  return splitsCharacter(text, at) ? at + 1 : at
}

/** Whether cutting at this offset would split a surrogate pair, such as an emoji. */
const splitsCharacter = (text: string, at: number): boolean => text.codePointAt(at - 1)! > 0xffff
