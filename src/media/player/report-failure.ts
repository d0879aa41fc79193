import { logError } from '@/base/errors'
import { translate } from '@/locales'
import { showToast } from '@/shell/dialogs/toast'
import type { PlaybackFailure, PlayRefusal } from './types'

/** Tells the user why a track does not start. */
export const showPlayRefusal = (why: PlayRefusal): void => show(`audio.cannot_play.${why}`)

/** Tells the user why a playing track stopped. */
export const reportPlaybackFailure = (code: PlaybackFailure): void => show(`audio.failed.${code}`)

const show = (key: string): void =>
  void showToast({ message: translate(key), duration: 3000, color: 'medium' }).catch(
    logError('[Запись] отказ не показан человеку:'),
  )
