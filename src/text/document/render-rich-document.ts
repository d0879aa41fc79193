import { sleep } from '@/base/sleep'
import type { MessageFormat } from '@/protocol/types'
import { boundHtml } from './bound-html'
import type { DocumentHtml } from './convert-document'
import { convertInWorker } from './convert-in-worker'
import { sanitizeRichHtml } from './sanitize-rich-html'

/** How long the page may be kept busy before input gets a turn. */
const BUSY_MS = 30

/**
 * Converts an untrusted document to sanitised HTML without blocking the page. Rejects if the
 * conversion fails, takes too long or is aborted.
 */
export async function renderRichDocument(
  text: string,
  format: MessageFormat,
  { anchors = false, signal }: { anchors?: boolean; signal?: AbortSignal } = {},
): Promise<DocumentHtml> {
  if (!text) return { html: '', lastAnchor: 0 }
  const { html: converted, lastAnchor } = await convertInWorker({ text, format, anchors }, signal)
  let html = ''
  let pauseAt = performance.now() + BUSY_MS
  for (const piece of boundHtml(converted)) {
    if (piece) html += sanitizeRichHtml(piece, lastAnchor)
    if (performance.now() < pauseAt) continue
    await sleep(0)
    signal?.throwIfAborted()
    pauseAt = performance.now() + BUSY_MS
  }
  return { html, lastAnchor }
}
