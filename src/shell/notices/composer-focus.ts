import { readonly, shallowRef } from 'vue'

const isFocused = shallowRef(false)

/** Whether the user is writing a message, during which the notice cards are hidden. */
export const composerFocus = {
  state: readonly(isFocused),
  set: (focused: boolean): void => void (isFocused.value = focused),
}
