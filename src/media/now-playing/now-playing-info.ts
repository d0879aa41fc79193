import type { Artwork, NowPlayingInfo } from '../shell/types'

/** What plays, before it is put in order for the system's media controls. */
export interface NowPlayingDescription {
  title: string
  playing: boolean
  positionMs: number
  durationMs?: number | undefined
  /** Whether there is a next or previous file. */
  canSkip: boolean
  rate: number
  author?: string | undefined
  album?: string | undefined
  track?: number | undefined
  /** The chapters' start times (ms). */
  chapters?: readonly number[] | undefined
  artwork?: Artwork | undefined
}

/** A video that plays comes first, then the audio player's track, and then a video that rests. */
export function pickNowPlaying(
  external: NowPlayingDescription | null | undefined,
  own: NowPlayingDescription | null | undefined,
): NowPlayingDescription | undefined {
  const [video, audio] = [external, own].map((it) => (it?.title.trim() ? it : undefined))
  return video?.playing ? video : (audio ?? video)
}

/** Returns undefined without a title. */
export function nowPlayingInfo(source: NowPlayingDescription): NowPlayingInfo | undefined {
  const title = source.title.trim()
  if (!title) return undefined
  const author = source.author?.trim()
  const album = source.album?.trim()
  const track = Math.round(source.track ?? 0)
  const durationMs = Math.round(source.durationMs ?? 0)
  return {
    title,
    playing: source.playing,
    positionMs: Math.max(0, Math.round(source.positionMs)),
    canSkip: source.canSkip || (source.chapters?.length ?? 0) > 1,
    rate: source.rate > 0 ? source.rate : 1,
    ...(author && { author }),
    ...(album && { album }),
    ...(track > 0 && { track }),
    ...(durationMs > 0 && { durationMs }),
  }
}

export const SESSION_POSITION_STEP_MS = 1000

/** The position alone is worth telling only once a second. */
export function nowPlayingChanged(
  previous: NowPlayingInfo | undefined,
  next: NowPlayingInfo,
): boolean {
  if (!previous || namesChanged(previous, next)) return true
  const { playing, durationMs, canSkip, rate, positionMs } = previous
  return (
    playing !== next.playing ||
    durationMs !== next.durationMs ||
    canSkip !== next.canSkip ||
    rate !== next.rate ||
    Math.abs(positionMs - next.positionMs) >= SESSION_POSITION_STEP_MS
  )
}

export const namesChanged = (a: NowPlayingInfo, b: NowPlayingInfo): boolean =>
  a.title !== b.title || a.author !== b.author || a.album !== b.album || a.track !== b.track

/** Reads a tag such as "3/12". Returns undefined unless it starts with a number above 0. */
export function trackNumberOf(text: string | undefined): number | undefined {
  const number = text?.split('/', 1)[0]!.trim() ?? ''
  return /^\d+$/.test(number) && Number(number) > 0 ? Number(number) : undefined
}
