import { convert, LoggerManager, NullLogger } from '@asciidoctor/core'
import { anchorAsciidoc } from './anchor-asciidoc'
import { DocumentTooLargeError, MAX_ELEMENTS } from './limits'

// The converter's warnings quote the document, which must not reach the console.
LoggerManager.setLogger(NullLogger.create())

/** Converts AsciiDoc to HTML that is not sanitised yet, optionally with reading anchors. */
export async function renderAsciidoc(text: string, anchors: boolean): Promise<string> {
  if (repeatedCells(text) > MAX_ELEMENTS) throw new DocumentTooLargeError()
  const html = await convert(anchors ? anchorAsciidoc(text) : text, {
    standalone: false,
    safe: 'secure',
    attributes: { showtitle: '' },
  })
  return typeof html === 'string' ? html : ''
}

/**
 * Counts the table cells that factors such as `3*|` ask for. A large factor could exhaust the memory
 * before the worker's time limit ends the conversion.
 */
function repeatedCells(text: string): number {
  let cells = 0
  for (const [, factor] of text.matchAll(/(?<!\d)(\d+)\*[<^>.]{0,3}[a-z]?[|!]/g))
    cells += Number(factor)
  return cells
}
