import { abortable } from '@/base/abortable'
import { safeMediaUrl } from '../../cache/safe-media-url'

/** A file that was picked by its path on the device. Only the browser's decoders read its bytes. */
export interface UrlSource {
  url: string
  type: string
}

export type MediaSource = File | UrlSource

export const PROBE_LIMIT_MS = 8000

/**
 * Runs `read` with a URL of the source. Returns undefined if it fails or takes too long, because a
 * file is sent all the same. `ended` aborts when the probe is over, however it went.
 */
export async function probe<Result>(
  source: MediaSource,
  read: (url: string, ended: AbortSignal) => Promise<Result>,
): Promise<Result | undefined> {
  const end = new AbortController()
  const limit = setTimeout(() => end.abort(), PROBE_LIMIT_MS)
  const url = source instanceof Blob ? await safeMediaUrl(source) : source.url
  try {
    return await abortable(read(url, end.signal), end.signal)
  } catch {
    return undefined
  } finally {
    clearTimeout(limit)
    end.abort()
    if (source instanceof Blob) URL.revokeObjectURL(url)
  }
}

/** Resolves at the target's next event of this type, or after `limitMs` if that is given. */
export function nextEvent(target: EventTarget, type: string, limitMs?: number): Promise<void> {
  return new Promise((resolve) => {
    const timer = limitMs === undefined ? undefined : setTimeout(done, limitMs)
    target.addEventListener(type, done)
    function done() {
      clearTimeout(timer)
      target.removeEventListener(type, done)
      resolve()
    }
  })
}

/** Rejects when the element fails to load or decode its source. */
export async function failureOf(element: HTMLElement): Promise<never> {
  await nextEvent(element, 'error')
  throw new Error('The media cannot be decoded')
}
