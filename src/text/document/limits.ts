/** A conversion that produces more characters of HTML than this has failed. */
export const MAX_HTML_CHARS = 16_000_000

/** The most elements that a document shows. The rest is cut off. */
export const MAX_ELEMENTS = 100_000

/** How many cells the merged cells of a document's tables may cover. Each takes time to lay out. */
export const MAX_SPANNED_CELLS = 20_000

export class DocumentTooLargeError extends Error {
  override name = 'DocumentTooLargeError'
  override message = 'The document expands beyond the size limit'
}
