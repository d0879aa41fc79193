import { shallowRef } from 'vue'

// Loaded with the composer, so it must not pull in the sticker picker.

const requested = shallowRef('')

/** Asks the composer to open the sticker picker at a pack. */
export const requestPackView = (packChatId: string): void => void (requested.value = packChatId)

/** Returns the pack that the picker should open at, or an empty string. Reactive. */
export const packViewRequested = (): string => requested.value

export function takePackView(): string {
  const packChatId = requested.value
  requested.value = ''
  return packChatId
}
