import { logError } from '@/base/errors'
import { showPlayRefusal } from '@/media/player/report-failure'
import { useAudioPlayer } from '@/media/player/use-audio-player'
import type { ViewerContext } from '../types'

/** Plays the current audio file in the app's player, which goes on after the viewer has closed. */
export function useViewerAudio({ inputs, current }: Pick<ViewerContext, 'inputs' | 'current'>) {
  const player = useAudioPlayer()

  async function run(operation: 'startFile' | 'toggleFile'): Promise<void> {
    const item = current.value
    if (!item) return
    const { fileId, fileName: name, mime, duration } = item
    const acquire = async () => {
      const lease = await inputs.acquireTrack?.(fileId)
      return lease && { ...lease, mime, name }
    }
    const answer = await player[operation](fileId, acquire, duration, showPlayRefusal)
    if (answer?.road === 'refuse') showPlayRefusal(answer.why)
  }

  const logged = logError('[Просмотрщик] запись не включилась:')
  return {
    start: () => void run('startFile').catch(logged),
    toggle: () => void run('toggleFile').catch(logged),
  }
}
