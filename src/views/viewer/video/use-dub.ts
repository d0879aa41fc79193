/*
 * Plays a separate audio file alongside a video on the page. A watcher on the wanted track borrows
 * its URL and publishes it, the audio element appears with it, and the two are then kept in step.
 * The returned URL tells the caller when the video has to be muted; `stop` clears it and gives the
 * loan back. Switching, failure and unmounting all end in `stop`.
 */
import { useEventListener } from '@vueuse/core'
import { nextTick, onBeforeUnmount, type Ref, shallowRef, watch } from 'vue'
import { CallAudio } from '@/calls/call-audio'
import {
  applyElementVolume,
  applyPlayerSink,
  closeElementGain,
  wakeElementGain,
} from '@/media/sound/element-gain'
import { mediaVolume } from '@/media/sound/media-volume'
import type { PartTrack } from '@/media/tracks/track-options'
import { type DubSync, syncDubTrack } from '@/media/video/sync-dub-track'
import type { PageVideoShowing, ViewerInputs } from '../types'

interface DubDeps {
  video: Readonly<Ref<HTMLVideoElement | null>>
  /** It exists while there is a URL. */
  dub: Readonly<Ref<HTMLAudioElement | null>>
  showing: PageVideoShowing
  wanted: () => PartTrack | undefined
  inputs: Pick<ViewerInputs, 'resolveUrl' | 'releaseUrl'>
  /** The dub cannot be decoded, and the video's own sound is back. */
  onFailed: () => void
}

/** Plays another sound with a video on the page, which has to be muted while there is a URL. */
export function useDub({ video, dub, showing, wanted, inputs, onFailed }: DubDeps) {
  const url = shallowRef<string>()
  let sync: DubSync | undefined
  let isOver = false

  async function play(id: string): Promise<void> {
    const borrowed = await inputs.resolveUrl?.(id).catch((error: unknown) => {
      console.warn('[Дубляж] дорожка не подготовлена: играет свой звук ролика', error)
    })
    if (!borrowed) return
    // The wish may have changed or the component gone during the fetch. The URL is not recorded
    // yet, so `stop` could not release it.
    if (isOver || wanted()?.id !== id) return inputs.releaseUrl?.(id)
    // The previous dub goes before the new id is stored, because `stop` releases whatever id it
    // finds there.
    stop()
    showing.parts.audio = id
    url.value = borrowed
    // The audio element is rendered as a result of the URL, so it can be used from the next tick.
    await nextTick()
    // A stop or a newer dub may have come in during the tick and has then released this URL
    // already.
    if (url.value !== borrowed || !video.value || !dub.value) return
    applyElementVolume(dub.value, mediaVolume.value)
    wakeElementGain(dub.value)
    void applyPlayerSink(dub.value)
    sync = syncDubTrack(video.value, dub.value, { onBlocked: () => (showing.isPaused = true) })
    sync.start()
  }

  function stop(): void {
    sync?.stop()
    sync = undefined
    url.value = undefined
    if (dub.value) {
      // An element that has left the page would play on.
      dub.value.pause()
      closeElementGain(dub.value)
    }
    // Read before it is cleared, so a repeated `stop` finds no id and releases nothing twice.
    const { audio } = showing.parts
    showing.parts.audio = undefined
    if (audio) inputs.releaseUrl?.(audio)
  }

  watch(
    () => wanted()?.id,
    (id) => {
      if (!id) stop()
      else if (id !== showing.parts.audio) void play(id)
    },
    { immediate: true },
  )
  watch(CallAudio.effectivePlayerOutput, () => dub.value && void applyPlayerSink(dub.value))
  useEventListener(dub, 'error', () => {
    // Clears the URL first, so that the video's own sound is allowed again when `onFailed` runs.
    stop()
    onFailed()
  })
  onBeforeUnmount(() => {
    // Set before stopping, so that a URL still being fetched is returned as soon as it arrives.
    isOver = true
    stop()
  })
  return url
}
