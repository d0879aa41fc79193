import { logError } from '@/base/errors'
import { translate } from '@/locales'
import { reasonWords } from '@/locales/refusal-words'
import { showPlayRefusal } from '@/media/player/report-failure'
import { songTrack } from '@/media/player/tracks'
import { useAudioPlayer } from '@/media/player/use-audio-player'
import { showToast } from '@/shell/dialogs/toast'
import type { ViewerContext } from '../types'

/** Plays the current audio file in the app's player, which goes on after the viewer has closed. */
export function useViewerAudio({ inputs, current }: Pick<ViewerContext, 'inputs' | 'current'>) {
  const player = useAudioPlayer()

  async function run(operation: 'startFile' | 'toggleFile'): Promise<void> {
    const item = current.value
    if (!item) return
    const { fileId: id, fileName: name, mime, duration } = item
    const answer = await player[operation](
      songTrack({ id, chatId: inputs.chatId, name, mime, duration }),
    )
    if (answer?.road === 'refuse') showPlayRefusal(answer.why)
  }

  async function playFrom(ms: number): Promise<void> {
    const fileId = current.value?.fileId ?? ''
    if (!player.isActiveFile(fileId)) await run('startFile')
    // The start may have been refused, or something else started meanwhile.
    if (player.isActiveFile(fileId)) player.playFrom(ms)
  }

  return {
    start: () => void run('startFile').catch(report),
    /** Plays from a position in milliseconds, and starts the file first if it is not playing. */
    playFrom: (ms: number) => void playFrom(ms).catch(report),
    toggle: () => void run('toggleFile').catch(report),
  }
}

function report(error: unknown): void {
  console.error('[Просмотрщик] запись не включилась:', error)
  showToast({
    message: translate('voice.play_failed', { reason: reasonWords(error, translate) }),
    duration: 4000,
    color: 'danger',
  }).catch(logError('[Просмотрщик] отказ записи не показан человеку:'))
}
