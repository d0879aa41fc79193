import { readonly, shallowRef } from 'vue'

const expanded = shallowRef(false)

/** Whether the running call fills the screen. Shared by the stage and the chats' call panels. */
export const callStageView = {
  expanded: readonly(expanded),
  expand: () => void (expanded.value = true),
  collapse: () => void (expanded.value = false),
  toggle: () => void (expanded.value = !expanded.value),
}
