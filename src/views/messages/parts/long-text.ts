import { shallowReactive } from 'vue'
import { cutText } from '@/text/cut'
import { linkParts } from '@/text/links'

export const LONG_TEXT_CHARS = 2100
export const LONG_TEXT_LINES = 36

/**
 * How much of a long text is drawn before the person asks for all of it; nothing for other texts.
 * Links count as they are shown. Reads no further than needed: a text can be megabytes long.
 */
export function longTextHead(text: string): number | undefined {
  let end = 0
  let charsLeft = LONG_TEXT_CHARS
  let linesLeft = LONG_TEXT_LINES
  for (const part of linkParts(text)) {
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

/** Where a text exceeds one of the two. */
function endWithin(text: string, chars: number, lines: number): number {
  let end = -1
  for (let line = 0; line < lines; line++) {
    end = text.indexOf('\n', end + 1)
    if (end < 0 || end > chars) return Math.min(chars, text.length)
  }
  return end
}

/** Browsers lay out a few of them in a frame; one text of megabytes takes them seconds. */
const BLOCK_CHARS = 10_000

/** Cuts a text between lines, or between words where a line is longer than a block. */
export function textBlocks(text: string): string[] {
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

/** The messages whose long texts are shown whole. Their rows come and go. */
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
