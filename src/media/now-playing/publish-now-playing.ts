import { playerState } from '../player/player-state'
import { clearShellSession, runOnShellPlayer } from '../shell/shell-operations'
import { hasShellPlayer } from '../shell/shell-player'
import type { Artwork, NowPlayingInfo } from '../shell/types'
import { sameArtwork } from './artwork'
import {
  applyMediaSession,
  type MediaCommandHandler,
  mediaSessionOf,
  setMediaControlPosition,
} from './media-session'
import {
  namesChanged,
  type NowPlayingDescription,
  nowPlayingChanged,
  nowPlayingInfo,
  pickNowPlaying,
} from './now-playing-info'

/** What a track's tags say. */
export interface NowPlayingNames extends Pick<
  NowPlayingDescription,
  'author' | 'album' | 'track' | 'chapters'
> {
  title?: string | undefined
}

let external: NowPlayingDescription | null = null
let externalHandler: MediaCommandHandler | null = null
let names: { fileId: string; value: NowPlayingNames | null } | undefined
let artwork: { fileId: string; value: Artwork | undefined } | undefined

let published: { info: NowPlayingInfo; artwork: Artwork | undefined } | undefined
let isExternalShown = false

/** Sets what the media viewer plays in the shell's player, or null. */
export function setExternalNowPlaying(description: NowPlayingDescription | null): void {
  external = description
  publishNowPlaying()
}

/** Sets the handler of commands that arrive while the media viewer's video is shown. */
export function setExternalCommandHandler(handler: MediaCommandHandler | null): void {
  externalHandler = handler
}

/** Sets the names that the controls show while a file is the player's current one. */
export function setNowPlayingNames(fileId: string, value: NowPlayingNames | null): void {
  names = { fileId, value }
  publishNowPlaying()
}

export function setNowPlayingArtwork(fileId: string, value: Artwork | undefined): void {
  artwork = { fileId, value }
  publishNowPlaying()
}

/** Returns the media viewer's handler if the controls show its video. */
export const shownExternalHandler = (): MediaCommandHandler | null =>
  isExternalShown ? externalHandler : null

/** The chapters of the current track (ms). */
export const currentChapters = (): readonly number[] => currentNames()?.chapters ?? []

/** The position that the controls were told last. */
export const publishedPositionMs = (): number => published?.info.positionMs ?? 0

/** Tells the system's media controls what plays, if that has changed. */
export function publishNowPlaying(): void {
  const chosen = pickNowPlaying(external, audioNowPlaying())
  isExternalShown = chosen !== undefined && chosen === external
  const info = chosen && nowPlayingInfo(chosen)
  const previous = published
  if (!info) {
    published = undefined
    if (previous) clear()
    return
  }
  const isNewPicture = !sameArtwork(previous?.artwork, chosen.artwork)
  if (!isNewPicture && !nowPlayingChanged(previous?.info, info)) return
  published = { info, artwork: chosen.artwork }
  if (hasShellPlayer()) {
    if (isNewPicture) tellShellArtwork(chosen.artwork)
    void runOnShellPlayer(
      (player) => player.session(info),
      '[AudioPlayer] площадка не приняла сеанс',
    )
    return
  }
  const session = mediaSessionOf()
  // New metadata makes the system draw the picture again.
  if (isNewPicture || !previous || namesChanged(previous.info, info))
    applyMediaSession(info, chosen.artwork, session)
  setMediaControlPosition(session, info)
}

function audioNowPlaying(): NowPlayingDescription | undefined {
  const { currentFileId, title, isPlaying, currentTime, duration, playbackRate } = playerState
  if (!currentFileId) return undefined
  const known = currentNames()
  return {
    ...known,
    title: known?.title?.trim() || title,
    playing: isPlaying,
    positionMs: currentTime * 1000,
    durationMs: duration * 1000,
    canSkip: playerState.hasNeighbours,
    rate: playbackRate,
    artwork: artwork?.fileId === currentFileId ? artwork.value : undefined,
  }
}

const currentNames = (): NowPlayingNames | null | undefined =>
  names?.fileId === playerState.currentFileId ? names?.value : undefined

function clear(): void {
  if (hasShellPlayer()) void clearShellSession()
  else applyMediaSession(undefined, undefined, mediaSessionOf())
}

const tellShellArtwork = (picture: Artwork | undefined): void =>
  void runOnShellPlayer(
    (player) => player.sessionArtwork(picture ?? {}),
    '[Звук] площадка не приняла обложку',
  )
