import type { YuvFrame } from '../video/frames/i420'

/** In window pixels. */
export interface ShellRect {
  x: number
  y: number
  width: number
  height: number
}

/** How the phone's player shows its picture, in window pixels. */
export interface ShellZoom {
  scale: number
  /** How far the picture is moved. */
  x: number
  y: number
  /** The point about which it is zoomed. */
  pivotX: number
  pivotY: number
}

export type MediaTrackKind = 'audio' | 'subtitle'

/** A sound or subtitle track, as the shell reports it. */
export interface ShellTrack {
  id: number
  language?: string
  name?: string
  selected: boolean
}

export interface ShellTracks {
  audio: readonly ShellTrack[]
  subtitle: readonly ShellTrack[]
}

export interface ShellPlayerEvents {
  position: { timeMs?: number; durationMs?: number }
  /** For a video, also how many video tracks there are, and whether one was taken. */
  playing: { playing: boolean; videoTracks?: number; videoSelected?: boolean }
  buffering: { percent?: number }
  /** The first picture reached the screen. */
  frame: object
  tracks: object
  /** `queue` is set if the node ran a queue: "stalled" if it could not go on, for `reason`. */
  ended: { queue?: string; reason?: string }
  /** With `bytes`, the bytes arrived but could not be decoded. */
  error: { bytes?: boolean }
  /** The node's queue went on to another file. */
  advanced: { file?: string; name?: string; url?: string; chat?: string }
  /** The system's media controls were used. */
  command: { command: string; seekMs?: number }
}

export type ShellEventKind = keyof ShellPlayerEvents

/** What the system's media controls show. */
export interface NowPlayingInfo {
  title: string
  playing: boolean
  positionMs: number
  canSkip: boolean
  rate: number
  author?: string
  album?: string
  track?: number
  durationMs?: number
}

/** The picture in the system's media controls, as base64 or a data URL, or an icon. */
export type Artwork = { picture: string } | { icon: 'mic' }

/** The native player of a phone or desktop shell. Every operation rejects if it fails. */
export interface ShellPlayer {
  play(args: { url: string; title?: string; startMs?: number }): Promise<{ shown: boolean }>
  playAudio(args: {
    url: string
    startMs?: number
    queueChat?: string
    queueFile?: string
  }): Promise<{ shown: boolean }>
  stop(): Promise<unknown>
  pause(): Promise<unknown>
  resume(): Promise<unknown>
  seek(args: { timeMs: number }): Promise<unknown>
  rate(args: { rate: number }): Promise<unknown>
  volume(args: { percent: number }): Promise<unknown>
  audioTrack(args: { id: number }): Promise<unknown>
  subtitleTrack(args: { id: number | null }): Promise<unknown>
  addSlave(args: { kind: MediaTrackKind; url: string; select: boolean }): Promise<unknown>
  tracks(): Promise<Partial<ShellTracks>>
  /** Plays on the device of that name, or on the system's default. */
  output?(args: { name: string | null }): Promise<unknown>
  /** Zooms the picture. Only the phone's player has it. */
  view?(zoom: ShellZoom): Promise<unknown>
  session(info: NowPlayingInfo): Promise<unknown>
  sessionArtwork(artwork: Artwork | object): Promise<unknown>
  sessionClear(): Promise<unknown>
  addListener<Kind extends ShellEventKind>(
    kind: Kind,
    listener: (event: ShellPlayerEvents[Kind]) => void,
  ): Promise<{ remove(): unknown }>
}

/** The desktop shell's global `kivVideo`. Most operations answer true if the shell took them. */
export interface DesktopPlayer {
  readonly available: boolean
  /** Whether it can also show videos. */
  readonly video?: boolean
  /** Whether it hands the pictures of a video to the page, rather than drawing them itself. */
  readonly frames?: boolean
  onFrame?(listener: (frame: YuvFrame) => void): () => void
  /** Instead of handing over a picture, the player drew it on the page's canvas. */
  onTexture?(listener: () => void): () => void
  /** Moves the picture that the player draws itself. */
  place?(rect: ShellRect): Promise<unknown>
  play(url: string, rect: ShellRect): Promise<boolean>
  playAudio(url: string): Promise<boolean>
  stop(): Promise<unknown>
  pause(): Promise<unknown>
  resume(): Promise<unknown>
  seek(timeMs: number): Promise<unknown>
  rate(rate: number): Promise<unknown>
  volume(percent: number): Promise<boolean>
  audioTrack(id: number): Promise<boolean>
  subtitleTrack(id: number | null): Promise<boolean>
  addSlave(kind: MediaTrackKind, url: string, select: boolean): Promise<boolean>
  tracks(): Promise<Partial<ShellTracks>>
  output?(name: string | null): Promise<boolean>
  nowPlaying(info: NowPlayingInfo): Promise<boolean>
  nowPlayingArtwork(picture: string | null, icon: string | null): Promise<boolean>
  nowPlayingClear(): Promise<boolean>
  /** Returns a function that removes the listener. */
  onEvent(listener: (event: DesktopPlayerEvent) => void): () => void
}

/** The fields of every kind of event, of which each event has its own. */
export interface DesktopPlayerEvent {
  kind: ShellEventKind
  timeMs?: number
  durationMs?: number
  percent?: number
  playing?: boolean
  command?: string
  seekMs?: number
}
