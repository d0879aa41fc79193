/*
 * Previews the selected incoming or outgoing ringtone and tracks which side is sounding. Starts
 * and stops raise one counter, and a start that no longer holds the latest number neither plays
 * nor touches the state. The player and the catalog are imported only when needed.
 */
import { onBeforeUnmount, shallowRef } from 'vue'
import { ringtoneState } from '@/calls/ringtones/ringtone-state'

export type RingtoneSide = 'incoming' | 'outgoing'

const loadPlayer = () => import('@/calls/sound/player')
const loadCatalog = () => import('@/calls/sound/catalog')

/** Plays one ringtone at a time, until the component is gone. */
export function useRingtonePreview(selectedId: (side: RingtoneSide) => string) {
  /** The side that plays now. */
  const playing = shallowRef<RingtoneSide>()
  let latest = 0

  async function stop(): Promise<void> {
    // Makes a start that is still loading its modules give up before it plays.
    latest++
    if (!playing.value) return
    playing.value = undefined
    const { stopPreview } = await loadPlayer()
    stopPreview()
  }

  async function start(side: RingtoneSide): Promise<void> {
    const started = ++latest
    playing.value = side
    // A preview that ends late must not clear the side that a newer start has set.
    const onDone = () => {
      if (latest === started) playing.value = undefined
    }
    try {
      const [player, catalog] = await Promise.all([loadPlayer(), loadCatalog()])
      if (latest !== started) return
      const id = selectedId(side)
      if (side === 'outgoing') player.previewMelody(catalog.outgoingById(id), onDone)
      else if (ringtoneState.sound) player.previewSound(ringtoneState.sound, onDone)
      else player.previewMelody(catalog.incomingById(id), onDone)
    } catch (error) {
      onDone()
      throw error
    }
  }

  onBeforeUnmount(stop)

  return {
    playing,
    start,
    stop,
    toggle: (side: RingtoneSide) => (playing.value === side ? stop() : start(side)),
  }
}
