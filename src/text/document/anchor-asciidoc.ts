import { anchorSpan } from '../reading-anchors'
import { insertReadingAnchors, lineStarts } from './insert-reading-anchors'

/**
 * Inserts reading anchors into AsciiDoc as inline passthroughs. A mark at the start of a list item,
 * a title or a line of a block would destroy that markup, so each moves on to the next line of a
 * plain paragraph.
 */
export function anchorAsciidoc(text: string): string {
  const lines = plainParagraphLines(text)
  let at = 0
  const positionOf = (offset: number): number | undefined => {
    while ((lines[at]?.end ?? Infinity) < offset) at++
    return lines[at]?.start
  }
  return insertReadingAnchors(text, positionOf, (offset) => `pass:[${anchorSpan(offset)}]`)
}

const DELIMITER = /^(?:([-.=*_+/])\1{3,}$|[|,:!]={3,}$|--$|```(?!`))/
const UNDERLINE = /^([-=~^+])\1+$/
/** A first word that cannot be a list marker, a label such as "NOTE:", a macro or an address. */
const ORDINARY_WORD = /^\p{L}[\p{L}\p{M}'’]*(?:[ ,，。、]|$)/u
const TERM_OR_MACRO = /::|;;/
/** Inline markup that can continue on the next line and would show a mark as text. */
const MAY_CONTINUE = /[+[$]|<</

function plainParagraphLines(text: string): { start: number; end: number }[] {
  const starts = lineStarts(text)
  const lines = text.split('\n').map((line) => line.trimEnd())
  const found: { start: number; end: number }[] = []
  /** Whether a line of ordinary words would be part of a plain paragraph at this point. */
  let isPlain = true
  /** Whether a line such as "[source]" is waiting for the block that it applies to. */
  let hasStyle = false

  for (let at = 0; at < lines.length; at++) {
    const line = lines[at]!
    const delimiter = DELIMITER.exec(line)?.[0]
    if (!line) isPlain = !hasStyle
    else if (delimiter) {
      at = lines.indexOf(delimiter, at + 1)
      if (at < 0) break
      isPlain = hasStyle = false
    } else if (!lines[at - 1] && isUnderlinedTitle(line, lines[at + 1])) {
      at++
      isPlain = hasStyle = false
    } else {
      isPlain &&= ORDINARY_WORD.test(line) && !TERM_OR_MACRO.test(line)
      if (isPlain) found.push({ start: starts[at]!, end: starts[at]! + line.length })
      isPlain &&= !MAY_CONTINUE.test(line)
      hasStyle = line.startsWith('[') || (hasStyle && /^[.:/]/.test(line))
    }
  }
  return found
}

const isUnderlinedTitle = (line: string, next = ''): boolean =>
  /^[^.[]/.test(line) && UNDERLINE.test(next) && Math.abs(line.length - next.length) < 2
