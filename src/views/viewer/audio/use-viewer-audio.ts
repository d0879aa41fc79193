import { logError } from '@/base/errors'
import { showPlayRefusal } from '@/media/player/report-failure'
import { useAudioPlayer } from '@/media/player/use-audio-player'
import type { ViewerContext } from '../types'

/** Starts the current audio file in the app's player, where it plays on after the viewer closes. */
export function useViewerAudio({ inputs, current }: Pick<ViewerContext, 'inputs' | 'current'>) {
  const player = useAudioPlayer()

  async function start(): Promise<void> {
    const item = current.value
    if (!item) return
    const { fileId, fileName: name, mime, duration } = item
    const acquire = async () => {
      const lease = await inputs.acquireTrack?.(fileId)
      return lease && { ...lease, mime, name }
    }
    const answer = await player.startFile(fileId, acquire, duration, showPlayRefusal)
    if (answer?.road === 'refuse') showPlayRefusal(answer.why)
  }

  return { start: () => void start().catch(logError('[Просмотрщик] запись не включилась:')) }
}
