import { sleep } from '@/base/sleep'
import {
  drawFitted,
  drawPoster,
  isBlackFrame,
  type PosterPictures,
  type Size,
  THUMB_MAX_SIDE,
} from './drawing'
import { failureOf, type MediaSource, nextEvent, probe } from './probe'

const DURATION_WAIT_MS = 2000
const BLACK_FRAME_BUDGET_MS = 1000
const REDRAW_PAUSE_MS = 16
/** A player reports a frame a little before it can be drawn. */
const SETTLE_DELAY_MS = 120
const SEEK_FALLBACK_MS = 1500
const POSTER_MOMENT_SECONDS = 0.1
const SEEK_TOLERANCE_SECONDS = 0.01

export interface VideoShape extends Size {
  /** In seconds. */
  duration?: number | undefined
}

export type VideoPoster = VideoShape & PosterPictures

/** Returns the value if it is a real length, which a player's NaN, 0 and Infinity are not. */
export const knownDuration = (seconds = 0): number | undefined =>
  Number.isFinite(seconds) && seconds > 0 ? seconds : undefined

export const readAudioDuration = (source: MediaSource) =>
  probePlayer('audio', source, async ({ duration }) => knownDuration(duration))

export const readVideoShape = (source: MediaSource) =>
  probePlayer('video', source, async (player): Promise<VideoShape | undefined> => {
    const size = frameSizeOf(player)
    return size && { ...size, duration: knownDuration(await waitForDuration(player)) }
  })

/** Returns undefined if the video cannot be played, or its first moment stays black. */
export function captureVideoPoster(source: MediaSource): Promise<VideoPoster | undefined> {
  const redrawUntil = performance.now() + BLACK_FRAME_BUDGET_MS
  return probePlayer('video', source, async (player) => {
    await showPosterFrame(player)
    const size = frameSizeOf(player)
    if (!size) return undefined
    while (isBlackFrame(drawFitted(player, size, THUMB_MAX_SIDE))) {
      if (performance.now() >= redrawUntil) return undefined
      // A timer, because a hidden tab gets no animation frames.
      await sleep(REDRAW_PAUSE_MS)
    }
    return { ...(await drawPoster(player, size)), ...size, duration: await waitForDuration(player) }
  })
}

/** A recording may not state its length. Seeking past its end makes the player find it. */
export async function waitForDuration(player: HTMLMediaElement): Promise<number> {
  if (Number.isFinite(player.duration)) return player.duration
  const deadline = performance.now() + DURATION_WAIT_MS
  player.currentTime = Number.MAX_SAFE_INTEGER
  while (!Number.isFinite(player.duration) && performance.now() < deadline)
    await nextEvent(player, 'durationchange', deadline - performance.now())
  return player.duration
}

export function posterSeekTarget(duration: number, position: number) {
  const target = Math.min(POSTER_MOMENT_SECONDS, (knownDuration(duration) ?? 0) / 2)
  if (target <= SEEK_TOLERANCE_SECONDS) return { target: 0, willSeek: false }
  return { target, willSeek: Math.abs(position - target) > SEEK_TOLERANCE_SECONDS }
}

async function showPosterFrame(player: HTMLVideoElement): Promise<void> {
  const { target, willSeek } = posterSeekTarget(await waitForDuration(player), player.currentTime)
  if (willSeek) {
    player.currentTime = target
    await nextEvent(player, 'seeked', SEEK_FALLBACK_MS)
  } else if (player.readyState < player.HAVE_CURRENT_DATA) {
    await nextEvent(player, 'loadeddata')
  }
  await sleep(SETTLE_DELAY_MS)
}

const frameSizeOf = ({ videoWidth: width, videoHeight: height }: HTMLVideoElement) =>
  width && height ? { width, height } : undefined

/** Calls `read` once a silent player has loaded the source's metadata. */
function probePlayer<Tag extends 'audio' | 'video', Result>(
  tag: Tag,
  source: MediaSource,
  read: (player: HTMLElementTagNameMap[Tag]) => Promise<Result>,
): Promise<Result | undefined> {
  return probe(source, (url, ended) => {
    const player = document.createElement(tag)
    player.muted = true
    player.preload = 'metadata'
    player.setAttribute('playsinline', '')
    player.src = url
    player.load()
    ended.addEventListener('abort', () => {
      // Reloading without a source frees the decoder.
      player.removeAttribute('src')
      player.load()
    })
    const result = nextEvent(player, 'loadedmetadata').then(() => read(player))
    return Promise.race([result, failureOf(player)])
  })
}
