import type { DocumentHtml, DocumentSource } from './convert-document'
import type { ConverterAnswer } from './convert-document.worker'

const CONVERSION_LIMIT_MS = 10_000

/** The worker of the last finished conversion, kept because it has the converters loaded. */
let idleWorker: Worker | undefined

/**
 * Runs `convertDocument` in a worker. Terminates the worker and rejects if the conversion takes more
 * than ten seconds, not counting the time to load the converter, or `signal` is aborted.
 */
export async function convertInWorker(
  source: DocumentSource,
  signal?: AbortSignal,
): Promise<DocumentHtml> {
  signal?.throwIfAborted()
  const worker =
    idleWorker ??
    new Worker(new URL('./convert-document.worker.ts', import.meta.url), { type: 'module' })
  idleWorker = undefined
  try {
    const converted = await request(worker, source, signal)
    keepIdle(worker)
    return converted
  } catch (error) {
    worker.terminate()
    throw error
  }
}

function keepIdle(worker: Worker): void {
  idleWorker?.terminate()
  idleWorker = worker
}

function request(worker: Worker, source: DocumentSource, signal?: AbortSignal) {
  const settled = new AbortController()
  const options = { signal: settled.signal }
  let timer: ReturnType<typeof setTimeout> | undefined
  return new Promise<DocumentHtml>((resolve, reject) => {
    const fail = (reason: string): void => reject(new Error(reason))
    const onAnswer = ({ data }: MessageEvent<ConverterAnswer>): void => {
      if (data === 'loaded')
        timer = setTimeout(fail, CONVERSION_LIMIT_MS, 'The conversion took too long')
      else if ('error' in data) fail(data.error)
      else resolve(data)
    }
    signal?.addEventListener('abort', () => fail('The conversion was cancelled'), options)
    worker.addEventListener('error', () => fail('The converter did not load'), options)
    worker.addEventListener('message', onAnswer, options)
    worker.postMessage(source)
  }).finally(() => {
    clearTimeout(timer)
    settled.abort()
  })
}
