import { shallowReactive } from 'vue'
import { cutText } from '@/text/cut-text'
import { iterateLinkParts } from '@/text/links'

export const LONG_TEXT_CHARS = 2100
export const LONG_TEXT_LINES = 36

/** Whether a text is collapsed in the timeline. */
export const isLongText = (text: string): boolean => collapsedLength(text) !== undefined

/**
 * Returns how many characters of a long text to show while it is collapsed, or undefined if the
 * text is short. Links count with their displayed length. Stops scanning early, because a text can
 * be megabytes long.
 */
export function collapsedLength(text: string): number | undefined {
  let end = 0
  let charsLeft = LONG_TEXT_CHARS
  let linesLeft = LONG_TEXT_LINES
  for (const part of iterateLinkParts(text)) {
    const isLink = part.type === 'url'
    const shown = isLink ? part.displayUrl : part.value
    const fits = endWithin(shown, charsLeft, linesLeft)
    if (fits < shown.length) return end + (isLink ? 0 : fits)
    end += part.value.length
    charsLeft -= shown.length
    linesLeft -= shown.split('\n').length - 1
  }
  return undefined
}

/**
 * Returns the index at which the text reaches the character or line limit, or its length if it
 * fits.
 */
function endWithin(text: string, chars: number, lines: number): number {
  let end = -1
  for (let line = 0; line < lines; line++) {
    end = text.indexOf('\n', end + 1)
    if (end < 0 || end > chars) return Math.min(chars, text.length)
  }
  return end
}

/** A browser lays out a block of this size within a frame. Megabytes at once would take seconds. */
const BLOCK_CHARS = 10_000

/** Splits a text into blocks at line breaks, or at spaces where a line is longer than a block. */
export function splitIntoBlocks(text: string): string[] {
  const blocks: string[] = []
  for (let start = 0; start < text.length;) {
    const most = cutText(text.slice(start, start + BLOCK_CHARS + 1), BLOCK_CHARS)
    const isLast = start + most.length === text.length
    const cut = isLast ? 0 : most.lastIndexOf('\n') + 1 || most.lastIndexOf(' ') + 1
    const block = cut ? most.slice(0, cut) : most
    blocks.push(block)
    start += block.length
  }
  return blocks
}

/**
 * The ids of expanded long messages. Kept outside the components, because rows unmount while
 * scrolling.
 */
export const expandedLongMessages = createExpandedMessages()

function createExpandedMessages() {
  const ids = shallowReactive(new Set<string>())
  return {
    has: (id: string): boolean => ids.has(id),
    toggle(id: string): void {
      if (!ids.delete(id)) ids.add(id)
    },
    clear: (): void => ids.clear(),
  }
}
