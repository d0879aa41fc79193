import { onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { logError } from '@/base/errors'
import type { PlayRefusal } from '@/media/player/types'
import { showPlayRefusal } from '@/media/player/report-failure'
import { songTrack } from '@/media/player/tracks'
import { useAudioPlayer } from '@/media/player/use-audio-player'
import { whenMicrophoneOpens } from '@/media/sound/when-microphone-opens'
import { clearFileAsked, isFileAsked, markFileAsked } from '@/stores/files/asked-files'
import type { ShownFile } from '../files/shown-file'

export interface TrackPlayback {
  /** The user has pressed play, and the file is still being downloaded. */
  isWaiting: Readonly<Ref<boolean>>
  isStarting: Readonly<Ref<boolean>>
  /** Plays or pauses the track. A track that is not on this device plays once it has arrived. */
  toggle: () => void
}

/** The play button of an audio file. */
export function useTrackPlayback(
  file: () => ShownFile,
  { chatId, duration }: { chatId: string; duration: () => number | undefined },
  requestDownload: () => void,
): TrackPlayback {
  const player = useAudioPlayer()
  const isWaiting = shallowRef(false)
  const isStarting = shallowRef(false)
  let isOver = false
  /**
   * The file that the user asked for while it was downloading automatically. No manual download clears its mark,
   * so this button does.
   */
  let askedId: string | undefined
  onScopeDispose(() => {
    isOver = true
    stopAsking()
  })

  function stopAsking(): void {
    if (askedId) clearFileAsked(askedId)
    askedId = undefined
  }

  function onAnswer(why: PlayRefusal | undefined): void {
    if (why === 'no-bytes' && isWaiting.value) return
    isWaiting.value = false
    if (why) showPlayRefusal(why)
  }

  async function start(): Promise<void> {
    isStarting.value = true
    try {
      const { isComplete } = file()
      const track = { ...file(), chatId, duration: duration() }
      const answer = await player.toggleFile(songTrack(track, { mayDownload: isComplete }))
      onAnswer(answer?.road === 'refuse' ? answer.why : undefined)
    } catch (error) {
      logError('[FileMessage] A track did not start:')(error)
    }
    isStarting.value = false
  }

  whenMicrophoneOpens(() => (isWaiting.value = false))
  // What the user starts meanwhile must not be replaced once the download is complete.
  watch(
    () => player.playStarts,
    () => {
      if (!player.isActiveFile(file().id)) isWaiting.value = false
    },
  )
  watch(
    () => file().isComplete,
    (isComplete) => {
      // If the file is cleaned up later, nobody looks for it.
      if (isComplete) clearFileAsked(file().id)
      if (!isComplete || !isWaiting.value || isOver) return
      isWaiting.value = false
      void start()
    },
  )

  watch(
    () => file().isPartial || file().isStalled || file().isComplete,
    (isComing) => {
      // The download has failed, or the user has cancelled it.
      if (isComing) return
      isWaiting.value = false
      stopAsking()
    },
  )

  return {
    isWaiting,
    isStarting,
    toggle() {
      const { id, isComplete, isPartial, isUsable } = file()
      if (!isUsable) return
      if (isWaiting.value && !isComplete) return void (isWaiting.value = false)
      if (!isComplete) {
        if (isPartial && !isFileAsked(id)) askedId = id
        markFileAsked(id)
        isWaiting.value = true
        if (!isPartial) requestDownload()
      }
      void start()
    },
  }
}
