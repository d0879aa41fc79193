import type { MessageFormat } from '@/protocol/types'
import { largestAnchor } from '../reading-anchors'
import { anchorHtml } from './insert-reading-anchors'
import { DocumentTooLargeError, MAX_HTML_CHARS } from './limits'
import { repairMarkdownTables } from './repair-markdown-tables'

export interface DocumentSource {
  text: string
  format: MessageFormat
  /** Whether to insert reading anchors. */
  anchors: boolean
}

export interface DocumentHtml {
  html: string
  /** The largest anchor number that the HTML may contain. */
  lastAnchor: number
}

/**
 * Converts a document to HTML that is not sanitised yet. A hostile text can make a converter run
 * for minutes, so the app calls this function only in a worker.
 */
export async function convertDocument(source: DocumentSource): Promise<DocumentHtml> {
  const text = source.format === 'md' ? repairMarkdownTables(source.text) : source.text
  const html = await toHtml({ ...source, text })
  if (html.length > MAX_HTML_CHARS) throw new DocumentTooLargeError()
  return { html, lastAnchor: largestAnchor(text.length) }
}

const loadMarkdown = () => import('./render-markdown')
const loadAsciidoc = () => import('./render-asciidoc')

/** Loads what `convertDocument` needs for documents of this format. */
export async function loadConverter(format: MessageFormat): Promise<void> {
  if (format === 'md') await loadMarkdown()
  if (format === 'adoc') await loadAsciidoc()
}

async function toHtml({ text, format, anchors }: DocumentSource): Promise<string> {
  switch (format) {
    case 'md':
      return (await loadMarkdown()).renderMarkdown(text, anchors)
    case 'adoc':
      return (await loadAsciidoc()).renderAsciidoc(text, anchors)
    case 'html':
      return anchors ? anchorHtml(text) : text
    default:
      return ''
  }
}
