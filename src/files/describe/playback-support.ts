import { audioMimeOf, videoMimeOf } from './media-types'

/** Returns whether the page can play a MIME type. */
export type PlaybackProbe = (mime: string) => boolean

export interface PlayableFile {
  mime?: string | undefined
  name?: string | undefined
}

export interface PlaybackEnvironment {
  hasShellPlayer: boolean
  /** The URL of the file's bytes: undefined if not known yet, null if they have none. */
  url?: string | null | undefined
  probe?: PlaybackProbe | undefined
}

type BytesRefusal = 'container-not-supported' | 'bytes-not-addressable'
type PlaybackMethod<NotMedia> =
  | { road: 'shell' | 'page' }
  | { road: 'refuse'; why: NotMedia | BytesRefusal }

export type AudioPlaybackMethod = PlaybackMethod<'not-audio'>
export type VideoRoad = PlaybackMethod<'not-video'>

/** Decides whether the shell's player or the page plays an audio file. */
export const audioPlaybackRoad = (
  file: PlayableFile,
  environment: PlaybackEnvironment,
): AudioPlaybackMethod =>
  audioMimeOf(file.mime, file.name).startsWith('audio/')
    ? playbackRoad(environment, pageCanPlayAudio(file, environment))
    : { road: 'refuse', why: 'not-audio' }

/** Decides whether the shell's player or the page plays a video. */
export const videoPlaybackRoad = (
  file: PlayableFile,
  environment: PlaybackEnvironment,
): VideoRoad =>
  videoMimeOf(file.mime, file.name).startsWith('video/')
    ? playbackRoad(environment, pageCanPlayVideo(file, environment))
    : { road: 'refuse', why: 'not-video' }

function playbackRoad(
  { hasShellPlayer, url }: PlaybackEnvironment,
  canPagePlay: boolean,
): PlaybackMethod<never> {
  if (hasShellPlayer && url === null) return { road: 'refuse', why: 'bytes-not-addressable' }
  if (hasShellPlayer && (url === undefined || isHttpUrl(url ?? ''))) return { road: 'shell' }
  if (canPagePlay) return { road: 'page' }
  return {
    road: 'refuse',
    why: hasShellPlayer ? 'bytes-not-addressable' : 'container-not-supported',
  }
}

/** A probe that denies even MP3 is not trusted, and the page then tries every file. */
export const pageCanPlayAudio = (
  { mime, name }: PlayableFile,
  { probe }: Pick<PlaybackEnvironment, 'probe'>,
): boolean => !probe || !probeKnowsMp3(probe) || canPlayAudioMime(probe, mime, name)

/** Like `pageCanPlayAudio`, with MP4 for MP3. */
export const pageCanPlayVideo = (
  { mime, name }: PlayableFile,
  { probe }: Pick<PlaybackEnvironment, 'probe'>,
): boolean => !probe || !canPlayMp4(probe) || canPlayVideoMime(probe, mime, name)

export function canPlayAudioMime(probe: PlaybackProbe, declared?: string, name?: string): boolean {
  const type = audioMimeOf(declared, name)
  return type.startsWith('audio/') && probe(type)
}

export function canPlayVideoMime(probe: PlaybackProbe, declared?: string, name?: string): boolean {
  const type = videoMimeOf(declared, name)
  return type.startsWith('video/') && probe(type)
}

export const probeKnowsMp3 = (probe?: PlaybackProbe): boolean => probe?.('audio/mpeg') ?? false
export const canPlayMp4 = (probe?: PlaybackProbe): boolean => probe?.('video/mp4') ?? false

export const audioProbe = (): PlaybackProbe | undefined => elementProbe('audio')
export const videoProbe = (): PlaybackProbe | undefined => elementProbe('video')

function elementProbe(tag: 'audio' | 'video'): PlaybackProbe | undefined {
  const element = globalThis.document?.createElement(tag)
  return element && ((mime) => element.canPlayType(mime) !== '')
}

export const isHttpUrl = (text: string): boolean => /^https?:\/\//.test(text)
