import { shallowRef } from 'vue'

/** The card in which the user has just started a track, until the mini player has made room for it. */
export const startedCard = shallowRef<HTMLElement | null>(null)
