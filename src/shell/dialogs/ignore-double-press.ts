import { useEventListener } from '@vueuse/core'
import type { Ref } from 'vue'
import { isByKeyboard, isSecondHalf } from '../double-press'
import { confirmDialog } from './dialog-queue'

const DIALOG_OR_MENU = 'ion-modal.show-modal:not(.overlay-hidden), [data-popup]'

/**
 * Ignores the second half of a double press whose first half has opened a dialog or a menu. It would hit
 * the backdrop, which closes the dialog again, or a button that nobody can have seen yet. Before the dialog
 * covers the button, it would ask the same question again, so the last button pressed does nothing while a
 * question waits.
 */
export function ignoreDoublePress(question: Readonly<Ref<unknown>> = confirmDialog.currentDialog) {
  let last: { press: MouseEvent; pressed: Element | undefined; open: Element[] } | undefined
  const follow = (press: MouseEvent) => {
    const target = press.target instanceof Element ? press.target : undefined
    const pressed = target?.closest('button, ion-item, a, [role]') ?? target
    const hit = !isByKeyboard(press) && target?.closest(DIALOG_OR_MENU)
    const asksAgain =
      question.value && pressed && pressed === last?.pressed && !target?.closest('.confirm-dialog')
    const isStray = hit && last && !last.open.includes(hit) && isSecondHalf(press, last.press)
    if (!isStray) last = { press, pressed, open: [...document.querySelectorAll(DIALOG_OR_MENU)] }
    if (!asksAgain && !isStray) return
    press.preventDefault()
    press.stopImmediatePropagation()
  }
  useEventListener(window, 'click', follow, { capture: true })
}
