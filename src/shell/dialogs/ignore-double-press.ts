import { useEventListener } from '@vueuse/core'
import type { Ref } from 'vue'
import { confirmDialog } from './dialog-queue'

/**
 * While a question waits for its answer, ignores another press of the button that was pressed last. It
 * is the second half of a double press, which comes before the dialog covers the button, and would ask
 * the same question again.
 */
export function ignoreDoublePress(question: Readonly<Ref<unknown>> = confirmDialog.currentDialog) {
  let lastPressed: Element | undefined
  const follow = (event: MouseEvent) => {
    const target = event.target instanceof Element ? event.target : undefined
    const pressed = target?.closest('button, ion-item, a, [role]') ?? target
    const isRepeated = pressed !== undefined && pressed === lastPressed
    lastPressed = pressed
    if (!question.value || !isRepeated || target?.closest('.confirm-dialog')) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  useEventListener(window, 'click', follow, { capture: true })
}
