import type { HighlightAnswer, HighlightRequest } from './highlight.worker'

/** Some texts keep a grammar busy for half a minute. */
const HIGHLIGHT_LIMIT_MS = 3000

/**
 * Returns source code as escaped HTML, with a span around each token. Terminates the worker and
 * rejects when `signal` is aborted, or three seconds after the language's grammar has been loaded.
 */
export function highlightInWorker(request: HighlightRequest, signal: AbortSignal): Promise<string> {
  const worker = new Worker(new URL('./highlight.worker.ts', import.meta.url), { type: 'module' })
  let timer: ReturnType<typeof setTimeout>
  return new Promise<string>((resolve, reject) => {
    const fail = (reason: string): void => reject(new Error(reason))
    signal.addEventListener('abort', () => reject(signal.reason))
    worker.addEventListener('error', () => fail('The highlighter did not load'))
    worker.addEventListener('message', ({ data }: MessageEvent<HighlightAnswer>) => {
      if ('html' in data) resolve(data.html)
      else if ('error' in data) fail(data.error)
      else timer = setTimeout(fail, HIGHLIGHT_LIMIT_MS, 'The highlighter took too long')
    })
    worker.postMessage(request)
  }).finally(() => {
    clearTimeout(timer)
    worker.terminate()
  })
}
