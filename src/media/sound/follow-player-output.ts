import { watch } from 'vue'
import { CallAudio } from '@/calls/call-audio'
import { shellPlayer } from '../shell/shell-player'

let isFollowing = false

/** Keeps the shell's player on the output device that the user chose for the player. */
export function followPlayerOutput(): void {
  const player = shellPlayer()
  if (isFollowing || !player?.output) return
  isFollowing = true
  CallAudio.watchDevices()
  watch(
    () => CallAudio.effectivePlayerOutputName(),
    (name) =>
      player.output?.({ name }).catch((error: unknown) => {
        console.warn('[Проигрыватель] площадка не взяла устройство вывода', name, error)
      }),
    { immediate: true },
  )
}
