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

export type AudioPlaybackMethod =
  | { road: 'shell' | 'page' }
  | { road: 'refuse'; why: 'not-audio' | 'container-not-supported' | 'bytes-not-addressable' }

/** Decides whether the shell's player or the page plays an audio file. */
export function audioPlaybackRoad(
  file: PlayableFile,
  environment: PlaybackEnvironment,
): AudioPlaybackMethod {
  const { hasShellPlayer, url } = environment
  if (!audioMimeOf(file.mime, file.name).startsWith('audio/'))
    return { road: 'refuse', why: 'not-audio' }
  if (hasShellPlayer && url === null) return { road: 'refuse', why: 'bytes-not-addressable' }
  if (hasShellPlayer && (url === undefined || isHttpUrl(url ?? ''))) return { road: 'shell' }
  if (pageCanPlayAudio(file, environment)) return { road: 'page' }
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
