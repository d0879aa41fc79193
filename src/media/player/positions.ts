import { mediaPositionStore } from '@/files/media-position-store'
import type { LoadedTrack } from './loaded-track'
import { playerState } from './player-state'

export const POSITION_SAVE_MS = 5000

let timer: ReturnType<typeof setInterval> | undefined

/** Returns the seconds at which a track goes on, or undefined to start from the beginning. */
export const loadPlayerPosition = (fileId: string): Promise<number | undefined> =>
  mediaPositionStore.load(fileId).catch((error: unknown) => {
    console.warn('[Запись] место не прочитано: запись начнётся сначала', error)
    return undefined
  })

/**
 * Remembers where the current track is. A place that has not changed is left alone, because another
 * device may have played on from there, and so is the end of a track that has ended.
 */
export function savePlayerPosition(track: LoadedTrack | undefined, byUser = false): void {
  const { currentTime, duration } = playerState
  if (!track || track.hasEnded || track.savedTime === currentTime) return
  track.savedTime = currentTime
  save(track, currentTime, duration || track.fallbackDuration, byUser).catch((error: unknown) => {
    console.warn('[Запись] место не запомнено: следующий заход начнётся с прежнего', error)
  })
}

export function savePlayerEndPosition(track: LoadedTrack): void {
  const length = playerState.duration || track.fallbackDuration
  if (length <= 0) return
  save(track, length, length, false).catch((error: unknown) => {
    console.warn(
      '[Запись] конец записи не запомнен: следующий заход начнётся с прежнего места',
      error,
    )
  })
}

/** Saves the position every few seconds while a track plays. */
export function startPositionSaves(currentTrack: () => LoadedTrack | undefined): void {
  timer ??= setInterval(() => {
    if (playerState.isPlaying) savePlayerPosition(currentTrack())
  }, POSITION_SAVE_MS)
}

export function stopPositionSaves(): void {
  clearInterval(timer)
  timer = undefined
}

const save = (track: LoadedTrack, position: number, duration: number, byUser: boolean) =>
  mediaPositionStore.save(
    track.fileId,
    position,
    duration,
    Date.now(),
    track.options.kind === 'voice' ? 'voice' : 'audio',
    byUser,
  )
