import { nextTick, onMounted, type Ref, watch } from 'vue'
import type { MessageInputProps } from '../component-types'

interface FocusedField {
  focus: () => void
  focusEnd: () => void
}

/** Whether focusing would open an on-screen keyboard, which should only follow a user's action. */
const opensKeyboard = (): boolean => matchMedia('(pointer: coarse)').matches

/** Focuses the composer when the user starts replying to or editing a message. */
export function useComposerFocus(
  field: Readonly<Ref<FocusedField | null>>,
  chat: Readonly<Ref<string>>,
  targets: Pick<MessageInputProps, 'editing' | 'replyTo'>,
) {
  const focusEnd = (): Promise<void> => nextTick(() => field.value?.focusEnd())

  watch(
    [chat, () => targets.editing?.messageId, () => targets.replyTo?.messageId],
    ([now, edited, answered], [before]) => {
      const isBegunHere = now === before
      if (edited ? isBegunHere || !opensKeyboard() : answered && isBegunHere) void focusEnd()
    },
  )
  onMounted(() => {
    if (targets.editing && !opensKeyboard()) void focusEnd()
  })

  return {
    /** Focuses the field, unless that would open an on-screen keyboard. */
    focus(): void {
      if (!opensKeyboard()) field.value?.focus()
    },
  }
}
