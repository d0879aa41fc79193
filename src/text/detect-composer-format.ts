import type { MessageFormat } from '@/protocol/types'

// A draft can hold megabytes, so every pattern here takes linear time. Those that would be
// quadratic as regular expressions are written as scans.

type Pattern = Pick<RegExp, 'test'>

/** Returns the format of a text under the setting `composerFormat`. */
export function composerFormatOf(
  text: string,
  choice: MessageFormat | 'auto' | 'plain' = 'auto',
): MessageFormat | undefined {
  if (choice === 'auto') return detectComposerFormat(text)
  return choice === 'plain' ? undefined : choice
}

/** Returns the format whose markup scores highest in a text, or undefined if there is no markup. */
export function detectComposerFormat(text: string): MessageFormat | undefined {
  const count = (patterns: Pattern[]) => patterns.filter((pattern) => pattern.test(text)).length
  let best: MessageFormat | undefined
  let bestScore = 0
  for (const { format, strong, weak } of FAMILIES) {
    const score = 2 * count(strong) + count(weak)
    if (score > bestScore) [best, bestScore] = [format, score]
  }
  return best
}

const INLINE_CODE = /`[^`\n]+`/
const STAR_ITEM = /^\s{0,3}\*\s\S/m

/** In the order that breaks ties. */
const FAMILIES: { format: MessageFormat; strong: Pattern[]; weak: Pattern[] }[] = [
  {
    format: 'md',
    strong: [
      /```/,
      delimited(/\*\*[^\s*]/, '**'),
      delimited(/~~[^\s~]/, '~~'),
      delimited(/\|\|[^\s|]/, '||'),
      { test: hasMarkdownLink },
      /^\s{0,3}#{1,6}\s\S/m,
      /^\s{0,3}(?:\|[ \t]*)?:?-{3,}:?[ \t]*(?:\|[ \t]*:?-{3,}:?[ \t]*)+(?:\|[ \t]*)?$/m,
    ],
    weak: [INLINE_CODE, /^\s{0,3}[-+]\s\S/m, STAR_ITEM, /^\s{0,3}\d+[.)]\s\S/m, /^\s{0,3}>\s?\S/m],
  },
  {
    format: 'adoc',
    strong: [
      /^\|===[ \t]*$/m,
      /^\[cols=.*\][ \t]*$/m,
      /^\[source.*\][ \t]*$/m,
      /^----[ \t]*$/m,
      /^____[ \t]*$/m,
      /^={1,6}\s\S/m,
      /^image:\S+\[/m,
      /^include::\S+\[/m,
      { test: hasAsciidocLink },
    ],
    weak: [/^\s{0,3}\.\s\S/m, STAR_ITEM, INLINE_CODE],
  },
  { format: 'html', strong: [{ test: hasHtmlElement }], weak: [] },
]

function delimited(opening: RegExp, closing: string): Pattern {
  return {
    test(text) {
      const start = text.search(opening)
      return start >= 0 && text.includes(closing, start + closing.length + 1)
    },
  }
}

/**
 * Returns a function that finds the next match of a global pattern, for positions that never
 * decrease. Each part of the text is searched once. Without a match it returns the text's length.
 */
function forwardSearch(text: string, pattern: RegExp): (from: number) => number {
  let found = -1
  return (from) => {
    if (found >= from) return found
    pattern.lastIndex = from
    return (found = pattern.exec(text)?.index ?? text.length)
  }
}

function hasMarkdownLink(text: string): boolean {
  const labelEnd = forwardSearch(text, /[\]\n]/g)
  const targetEnd = forwardSearch(text, /[)\s]/g)
  const scheme = /\]\((?:https?|kiv):/y
  for (let start = text.indexOf('['); start >= 0; start = text.indexOf('[', labelEnd(start))) {
    scheme.lastIndex = labelEnd(start)
    if (scheme.lastIndex === start + 1 || !scheme.test(text)) continue
    const end = targetEnd(scheme.lastIndex)
    if (end > scheme.lastIndex && text[end] === ')') return true
  }
  return false
}

function hasAsciidocLink(text: string): boolean {
  const labelEnd = forwardSearch(text, /[\]\n]/g)
  for (const { 0: address, index } of text.matchAll(/(?<=https?:\/\/)\S+/g)) {
    const bracket = address.indexOf('[', 1)
    if (bracket > 0 && text[labelEnd(index + bracket)] === ']') return true
  }
  return false
}

const HTML_TAG =
  /<(\/?)(b|strong|i|em|u|s|del|strike|code|pre|a|blockquote|ul|ol|li|p|span|div)(?=[\s>])/gi

function hasHtmlElement(text: string): boolean {
  const tagEnd = forwardSearch(text, />/g)
  /** Where the first opening tag of each name ends. */
  const opened = new Map<string, number>()
  for (const { 0: tag, 1: isClosing, 2: written = '', index } of text.matchAll(HTML_TAG)) {
    const name = written.toLowerCase()
    const end = tagEnd(index)
    if (!isClosing) opened.set(name, opened.get(name) ?? end)
    else if (end === index + tag.length && index > (opened.get(name) ?? Infinity)) return true
  }
  return false
}
