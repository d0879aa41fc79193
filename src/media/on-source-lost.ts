import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'

const CHECK_MS = 500

/**
 * Whether a recording that has lost its bytes should ask for them again. It should not at the place where it has
 * just done so: a damaged spot would be tried for ever.
 */
export const mayAskForBytesAgain = (atSeconds: number, askedAtSeconds = -Infinity): boolean =>
  Math.abs(atSeconds - askedAtSeconds) > 1

/**
 * Calls `react` when a playing element waits for bytes from an address that a local node had before
 * it restarted. The browser itself would silently try it for another half a minute.
 */
export function onSourceLost(element: HTMLMediaElement, react: () => void): void {
  let timer: ReturnType<typeof setInterval> | undefined
  const isWaiting = () => !element.paused && element.readyState < element.HAVE_FUTURE_DATA

  async function check(): Promise<void> {
    if (!isWaiting()) return clearInterval(timer)
    const { currentSrc } = element
    const isLost = await getMediaBlobCache().isStreamLost(currentSrc)
    if (!isLost || !isWaiting() || element.currentSrc !== currentSrc) return
    clearInterval(timer)
    react()
  }

  element.addEventListener('waiting', () => {
    clearInterval(timer)
    timer = setInterval(() => void check(), CHECK_MS)
  })
}
