/*
 * Gets a video poster from the native shell and turns it into the form that the page uses.
 * `requestPlatformPoster` fetches one frame as a JPEG Blob, and `posterFromPlatformFrame` decodes
 * and draws it. A failure in either step is logged and becomes undefined.
 */
import { abortable } from '@/base/abortable'
import { base64ToUint8Array } from '@/protocol/encoding'
import { videoBridge } from '../../shell/desktop'
import { isPhoneShell, videoPlugin } from '../../shell/phone'
import { drawPoster, type Size } from './drawing'
import type { VideoPoster } from './player-probes'
import { type MediaSource, PROBE_LIMIT_MS } from './probe'

export interface PlatformFrame extends Size {
  jpeg: Blob
  durationMs: number
}

/** Asks the native shell for a poster. It can decode formats that the page cannot. */
export async function capturePlatformPoster(source: MediaSource): Promise<VideoPoster | undefined> {
  const frame = await requestPlatformPoster(source)
  return frame && posterFromPlatformFrame(frame)
}

export async function requestPlatformPoster(
  source: MediaSource,
  { desktop, phone } = {
    desktop: isPhoneShell() ? undefined : videoBridge(),
    phone: videoPlugin(),
  },
): Promise<PlatformFrame | undefined> {
  try {
    // A Blob goes to the desktop bridge, any other source to the phone plugin by its URL. With the
    // default shells, a Blob on a phone makes no request and gives undefined without a log line.
    const request =
      source instanceof Blob ? desktop?.poster(source) : phone?.poster({ url: source.url })
    const answer = request && (await abortable(request, AbortSignal.timeout(PROBE_LIMIT_MS)))
    if (!answer) return undefined
    if (!answer.ok) {
      console.info(`[Обложка] площадка кадра не дала (${answer.why}), снимает страница`)
      return undefined
    }
    const { jpeg, width, height, durationMs } = answer
    const bytes = typeof jpeg === 'string' ? base64ToUint8Array(jpeg) : jpeg
    return { jpeg: new Blob([bytes], { type: 'image/jpeg' }), width, height, durationMs }
  } catch (error) {
    console.warn('[Обложка] площадка не ответила, снимает страница:', error)
    return undefined
  }
}

export async function posterFromPlatformFrame(
  frame: PlatformFrame,
): Promise<VideoPoster | undefined> {
  const { jpeg, width, height, durationMs } = frame
  let bitmap: ImageBitmap | undefined
  try {
    bitmap = await createImageBitmap(jpeg)
    // The shell's size and length are used, not the bitmap's; 1500 ms becomes 1.5. The drawing is
    // awaited here because `finally` closes the bitmap.
    return { ...(await drawPoster(bitmap, bitmap)), width, height, duration: durationMs / 1000 }
  } catch (error) {
    console.warn('[Обложка] кадр площадки не прочитан картинкой:', error)
    return undefined
  } finally {
    bitmap?.close()
  }
}
