import type { Artwork, NowPlayingInfo } from '../shell/types'
import { artworkDataUrl } from './artwork'

/** Handles a command of the system's media controls. */
export type MediaCommandHandler = (command: string, seekMs?: number) => void

/** Returns the browser's media controls, or undefined if it has none. */
export const mediaSessionOf = (): MediaSession | undefined => globalThis.navigator?.mediaSession

/** Shows a track's names and picture, or clears the controls. */
export function applyMediaSession(
  info: NowPlayingInfo | undefined,
  artwork: Artwork | undefined,
  session: MediaSession | undefined,
): void {
  if (!session) return
  if (!info) {
    session.metadata = null
    session.playbackState = 'none'
    return clearPositionState(session)
  }
  const { title, author = '', album = '' } = info
  const src = artworkDataUrl(artwork)
  const fields = { title, artist: author, album, ...(src && { artwork: [{ src }] }) }
  session.metadata = new MediaMetadata(fields)
}

/** Shows whether the track plays, and where it is. */
export function setMediaControlPosition(
  session: MediaSession | undefined,
  { playing, durationMs = 0, positionMs, rate }: NowPlayingInfo,
): void {
  if (!session) return
  session.playbackState = playing ? 'playing' : 'paused'
  if (durationMs <= 0) return clearPositionState(session)
  const duration = durationMs / 1000
  const position = Math.min(Math.max(positionMs / 1000, 0), duration)
  try {
    session.setPositionState?.({ duration, position, playbackRate: rate })
  } catch (error) {
    console.warn('[Виджет] система не приняла место', error)
  }
}

function clearPositionState(session: MediaSession): void {
  try {
    session.setPositionState?.()
  } catch {}
}

const COMMANDS = {
  play: 'play',
  pause: 'pause',
  stop: 'stop',
  previoustrack: 'previous',
  nexttrack: 'next',
  seekto: 'seek',
} as const

/** Lets a handler serve the buttons of the controls, or with null removes them. */
export function setMediaControlActions(
  handler: MediaCommandHandler | null,
  session: MediaSession | undefined,
): void {
  for (const [action, command] of Object.entries(COMMANDS) as [MediaSessionAction, string][]) {
    try {
      session?.setActionHandler(
        action,
        handler &&
          (({ seekTime }) =>
            command === 'seek'
              ? handler(command, Math.max(0, Math.round((seekTime ?? 0) * 1000)))
              : handler(command)),
      )
    } catch {
      // Browsers reject the actions that they do not know.
    }
  }
}
