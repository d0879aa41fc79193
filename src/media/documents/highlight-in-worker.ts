import type { HighlightRequest } from './highlight.worker'

/** Some texts keep a grammar busy for half a minute. */
const HIGHLIGHT_LIMIT_MS = 3000

/**
 * Returns source code as escaped HTML, with a span around each token. Terminates the worker and
 * rejects after three seconds, or when `signal` is aborted.
 */
export function highlightInWorker(request: HighlightRequest, signal: AbortSignal): Promise<string> {
  const worker = new Worker(new URL('./highlight.worker.ts', import.meta.url), { type: 'module' })
  const limit = AbortSignal.any([signal, AbortSignal.timeout(HIGHLIGHT_LIMIT_MS)])
  return new Promise<string>((resolve, reject) => {
    limit.addEventListener('abort', () => reject(limit.reason))
    worker.addEventListener('error', () => reject(new Error('The highlighter did not load')))
    worker.addEventListener(
      'message',
      ({ data }: MessageEvent<{ html: string } | { error: string }>) =>
        'html' in data ? resolve(data.html) : reject(new Error(data.error)),
    )
    worker.postMessage(request)
  }).finally(() => worker.terminate())
}
