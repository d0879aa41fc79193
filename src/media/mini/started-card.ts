import { shallowRef } from 'vue'

/**
 * The card of the song that the user has just started. If the mini player covers it, the player moves
 * away. Null once the player has been placed.
 */
export const startedCard = shallowRef<HTMLElement | null>(null)
