import { nextTick, onMounted, type Ref, watch } from 'vue'
import { isTouchDevice } from '@/platform/window/is-touch-device'
import { focusIfIdle } from '@/shell/autofocus'
import type { MessageInputProps } from '../component-types'

interface FocusedField {
  focus: () => void
  focusEnd: () => void
}

/** Focuses the composer when it appears, and when the user starts a reply or an edit. */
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
      if (edited ? isBegunHere || !isTouchDevice() : answered && isBegunHere) void focusEnd()
    },
  )
  watch(field, (shown) => shown && focusIfIdle(shown), { flush: 'post' })
  onMounted(() => {
    if (targets.editing && !isTouchDevice()) void focusEnd()
  })

  return {
    /** Focuses the field, unless that would open an on-screen keyboard. */
    focus(): void {
      if (!isTouchDevice()) field.value?.focus()
    },
  }
}
