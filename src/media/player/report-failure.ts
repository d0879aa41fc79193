import { logError } from '@/base/errors'
import { translate } from '@/locales'
import { showToast } from '@/shell/dialogs/toast'
import type { PlaybackFailure, PlayRefusal } from './types'

/** Tells the user why a track does not start. */
export const showPlayRefusal = (why: PlayRefusal): void => show(`audio.cannot_play.${why}`)

let report = showPlaybackFailure
function showPlaybackFailure(code: PlaybackFailure, _fileId: string): void {
  show(`audio.failed.${code}`)
}

/** Replaces the toast that tells the user that a playing track failed. Null restores it. */
export function setPlaybackFailureReporter(reporter: typeof report | null): void {
  report = reporter ?? showPlaybackFailure
}

export const reportPlaybackFailure = (code: PlaybackFailure, fileId: string): void =>
  report(code, fileId)

const show = (key: string): void =>
  void showToast({ message: translate(key), duration: 3000, color: 'medium' }).catch(
    logError('[Запись] отказ не показан человеку:'),
  )
