import MarkdownIt, { type Token } from 'markdown-it'
import { ANCHOR_STEP, anchorSpan, characterBoundary } from '../reading-anchors'
import { lineStarts } from './insert-reading-anchors'
import { DocumentTooLargeError, MAX_ELEMENTS, MAX_HTML_CHARS } from './limits'

const converter = new MarkdownIt({ html: false, linkify: true, breaks: true })
converter.linkify.add('kiv:', {
  validate: (text, at) => /^\/\/[^\s<>]*[^\s<>.,;:!?)]/.exec(text.slice(at))?.[0].length ?? 0,
})

// Short table rows are padded with empty cells, so a few kilobytes can ask for millions of tokens.
// A worker that runs out of memory takes the page down too, so parsing stops well before that.
converter.block.ruler.before('table', 'size_limit', ({ tokens }) => {
  if (tokens.length > 4 * MAX_ELEMENTS) throw new DocumentTooLargeError()
  return false
})

/** Converts Markdown to HTML that is not sanitised yet, optionally with reading anchors. */
export function renderMarkdown(text: string, anchors: boolean): string {
  const tokens = converter.parse(text, {})
  if (attributeChars(tokens) > MAX_HTML_CHARS) throw new DocumentTooLargeError()
  if (anchors) addAnchors(tokens, text)
  return converter.renderer.render(tokens, converter.options, {})
}

/** Counts the characters in all attributes. Each use of a link reference repeats its address. */
function attributeChars(tokens: readonly Token[]): number {
  let chars = 0
  for (const { attrs, children } of tokens) {
    for (const [, value] of attrs ?? []) chars += String(value).length
    if (children) chars += attributeChars(children)
  }
  return chars
}

/** Inline tokens carry no source offsets, so these are estimated from the start of their block. */
function addAnchors(blocks: readonly Token[], text: string): void {
  const starts = lineStarts(text)
  let anchor = ANCHOR_STEP
  let position = 0

  function withAnchors(children: readonly Token[]): Token[] {
    const marked: Token[] = []
    const markUpTo = (offset: number): void => {
      for (; anchor <= offset && anchor < text.length; anchor += ANCHOR_STEP)
        marked.push(inlineToken('html_inline', anchorSpan(anchor)))
    }
    markUpTo(position)
    for (const child of children) {
      const { type, content, markup } = child
      if (type === 'text') {
        let copied = 0
        while (anchor < Math.min(position + content.length, text.length)) {
          const cut = characterBoundary(content, Math.max(0, anchor - position))
          marked.push(inlineToken('text', content.slice(copied, cut)))
          markUpTo(anchor)
          copied = cut
        }
        marked.push(copied ? inlineToken('text', content.slice(copied)) : child)
        position += content.length
      } else {
        marked.push(child)
        if (type === 'softbreak' || type === 'hardbreak') markUpTo(++position)
        else position += content.length + 2 * markup.length
      }
    }
    return marked
  }

  for (const block of blocks) {
    // A table cell has no line range of its own, and continues from the start of its row.
    if (block.map) position = starts[block.map[0]] ?? position
    if (block.type === 'inline' && block.children) block.children = withAnchors(block.children)
  }
}

function inlineToken(type: 'text' | 'html_inline', content: string): Token {
  const token = new MarkdownIt.Token(type, '', 0)
  token.content = content
  return token
}
