import { mediaPositionStore } from '@/files/media-position-store'
import type { LoadedTrack } from './loaded-track'
import { playerState } from './player-state'

export const POSITION_SAVE_MS = 5000

let timer: ReturnType<typeof setInterval> | undefined
/** When the position was last considered, in milliseconds. */
let savedAt = 0

/** Returns the seconds at which a track goes on, or undefined to start from the beginning. */
export const loadPlayerPosition = (fileId: string): Promise<number | undefined> =>
  mediaPositionStore.load(fileId).catch((error: unknown) => {
    console.warn('[Запись] место не прочитано: запись начнётся сначала', error)
    return undefined
  })

/**
 * Remembers where the current track is, or that it has ended. A place that has not changed is left
 * alone, because another device may have played on from there.
 */
export function savePlayerPosition(track: LoadedTrack | undefined, byUser = false): void {
  savedAt = Date.now()
  if (!track) return
  const length = playerState.duration || (track.duration ?? 0)
  const position = track.hasEnded ? length : playerState.currentTime
  if (track.savedTime === position || (track.hasEnded && !length)) return
  track.savedTime = position
  const kind = track.kind === 'voice' ? 'voice' : 'audio'
  mediaPositionStore
    .save(track.fileId, position, length, Date.now(), kind, byUser)
    .catch((error: unknown) =>
      console.warn('[Запись] место не запомнено: следующий заход начнётся с прежнего', error),
    )
}

/**
 * Saves the position if that is due. A shell plays on while the page's timers sleep, but its reports
 * still arrive.
 */
export function savePositionInTime(track: LoadedTrack): void {
  if (playerState.isPlaying && Date.now() - savedAt >= POSITION_SAVE_MS) savePlayerPosition(track)
}

/** Saves the position every few seconds while a track plays. */
export function startPositionSaves(currentTrack: () => LoadedTrack | undefined): void {
  savedAt = Date.now()
  timer ??= setInterval(() => {
    if (playerState.isPlaying) savePlayerPosition(currentTrack())
  }, POSITION_SAVE_MS)
}

export function stopPositionSaves(): void {
  clearInterval(timer)
  timer = undefined
}
