import { nextTick, onMounted, type Ref, watch } from 'vue'
import type { MessageInputInputs } from '../contracts'

interface FocusedField {
  focus: () => void
  focusEnd: () => void
}

/** The focus opens a keyboard on the screen. Only the person does that. */
const opensKeyboard = (): boolean => matchMedia('(pointer: coarse)').matches

/** Leads the focus to the field when a person begins to answer or to correct a message. */
export function useComposerFocus(
  field: Readonly<Ref<FocusedField | null>>,
  chat: Readonly<Ref<string>>,
  targets: Pick<MessageInputInputs, 'editing' | 'replyTo'>,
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
    /** Unless it would open a keyboard on the screen. */
    focus(): void {
      if (!opensKeyboard()) field.value?.focus()
    },
  }
}
