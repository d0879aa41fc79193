import type { ShellEventKind, ShellPlayerEvents } from './types'

/** A video in the shell's player, as its events describe it. */
export interface ShellVideoState {
  playing: boolean
  timeMs: number
  /** 0 while unknown. */
  durationMs: number
  /** In percent. */
  buffering: number
  /** A picture has reached the screen. */
  framed: boolean
  ended: boolean
  /** "bytes" if the shell could not read the file, "decode" if it could not play it. */
  failure?: 'bytes' | 'decode'
  lastEvent?: ShellEventKind
  videoTracks?: number
  videoSelected?: boolean
}

export type NoPictureReason = 'no-video-track' | 'track-not-taken' | 'no-frame-yet'

export type ShellVideoStatus =
  | { kind: 'failed'; failure: 'bytes' | 'decode' }
  | { kind: 'ended' }
  | {
      kind: 'loading'
      stage?: ShellEventKind
      percent?: number
      noPicture?: NoPictureReason
    }

export const initialShellVideoState = (): ShellVideoState => ({
  playing: false,
  timeMs: 0,
  durationMs: 0,
  buffering: 0,
  framed: false,
  ended: false,
})

export const reduceShellVideoState = <Kind extends ShellEventKind>(
  state: ShellVideoState,
  kind: Kind,
  event: ShellPlayerEvents[Kind],
): ShellVideoState => ({
  ...state,
  lastEvent: kind,
  ...(REDUCERS[kind] as Reducer<Kind> | undefined)?.(state, event),
})

type Reducer<Kind extends ShellEventKind> = (
  state: ShellVideoState,
  event: ShellPlayerEvents[Kind],
) => Partial<ShellVideoState>

const REDUCERS: { [Kind in ShellEventKind]?: Reducer<Kind> } = {
  buffering: ({ buffering }, { percent = buffering }) => ({ buffering: percent }),
  frame: () => ({ framed: true }),
  position: (state, { timeMs = state.timeMs, durationMs = state.durationMs }) => ({
    timeMs,
    durationMs,
  }),
  playing: (state, { playing, videoTracks, videoSelected }) => ({
    playing: playing === true,
    ended: state.ended && playing !== true,
    ...(videoTracks !== undefined && { videoTracks }),
    ...(videoSelected !== undefined && { videoSelected }),
  }),
  ended: () => ({ playing: false, ended: true }),
  error: (_, { bytes }) => ({ playing: false, failure: bytes === true ? 'decode' : 'bytes' }),
}

/** Returns what stands in the picture's place, or undefined while the picture shows. */
export function shellVideoStatus(
  state: ShellVideoState,
  /** The share of the file that has arrived, or undefined if it is complete. */
  progress?: number,
): ShellVideoStatus | undefined {
  if (state.failure) return { kind: 'failed', failure: state.failure }
  if (state.ended) return { kind: 'ended' }
  if (state.framed || state.timeMs > 0) return undefined
  const noPicture = noPictureReason(state)
  return {
    kind: 'loading',
    ...(state.lastEvent && { stage: state.lastEvent }),
    ...(progress !== undefined &&
      progress < 1 && { percent: Math.max(0, Math.round(progress * 100)) }),
    ...(noPicture && { noPicture }),
  }
}

export function noPictureReason(state: ShellVideoState): NoPictureReason | undefined {
  if (!state.playing || state.framed || state.videoTracks === undefined) return undefined
  if (state.videoTracks === 0) return 'no-video-track'
  return state.videoSelected === false ? 'track-not-taken' : 'no-frame-yet'
}

/**
 * Returns where a video starts. A position that has not arrived yet is not worth waiting for.
 * `loaded` is the share of the file that has arrived, or undefined if it is complete.
 */
export function shellVideoStartMs(
  rememberedMs: number,
  durationMs: number,
  loaded?: number,
): number {
  const start = Math.max(0, Math.round(rememberedMs))
  const isComplete = loaded === undefined || loaded >= 1 || durationMs <= 0
  return isComplete || start <= durationMs * Math.max(0, loaded) ? start : 0
}
