import { useEventListener } from '@vueuse/core'
import type { Ref } from 'vue'
import { isSecondHalf } from '../double-press'
import { confirmDialog } from './dialog-queue'

/**
 * Ignores the second half of a double press whose first half has opened or closed a dialog or a menu. It
 * would hit what has just appeared there: the backdrop, which closes the dialog again, or a button that
 * nobody can have seen yet. Before the dialog covers the button, it would ask the same question again, so
 * the last button pressed does nothing while a question waits.
 */
export function ignoreDoublePress(question: Readonly<Ref<unknown>> = confirmDialog.currentDialog) {
  let last: { press: MouseEvent; pressed: Element | undefined; layer: Element | null } | undefined
  const follow = (press: MouseEvent) => {
    const target = press.target instanceof Element ? press.target : undefined
    const pressed = target?.closest('button, ion-item, a, [role]') ?? target
    const layer = target?.closest('ion-modal, [data-popup]') ?? null
    const asksAgain =
      question.value && pressed && pressed === last?.pressed && !target?.closest('.confirm-dialog')
    const isStray = last && layer !== last.layer && isSecondHalf(press, last.press)
    last = { press, pressed, layer }
    if (!asksAgain && !isStray) return
    press.preventDefault()
    press.stopImmediatePropagation()
  }
  useEventListener(window, 'click', follow, { capture: true })
}
