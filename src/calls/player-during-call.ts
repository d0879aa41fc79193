import { readonly, shallowRef } from 'vue'

export type PlayerDuringCallMode = 'pause' | 'duck'

const mode = shallowRef<PlayerDuringCallMode>('pause')

/** What a call does to the media player: pause it, or lower its volume. */
export const playerDuringCallMode = readonly(mode)

export function setPlayerDuringCall(wanted: PlayerDuringCallMode): void {
  mode.value = wanted
}
