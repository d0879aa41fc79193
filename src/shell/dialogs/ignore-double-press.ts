import { useEventListener } from '@vueuse/core'
import type { Ref } from 'vue'
import { isSecondHalf } from '../double-press'
import { confirmDialog } from './dialog-queue'

/**
 * Ignores the second half of a double press whose first half has opened a dialog or a menu. Before that
 * covers the button, it would ask the same question again, so the last button pressed does nothing while
 * a question waits. Later, it would hit the backdrop and close what has just opened, or hit a button of
 * the new dialog, which nobody can have read yet.
 */
export function ignoreDoublePress(question: Readonly<Ref<unknown>> = confirmDialog.currentDialog) {
  let last: { press: MouseEvent; pressed: Element | undefined; dialog: Element | null } | undefined
  const follow = (press: MouseEvent) => {
    const target = press.target instanceof Element ? press.target : undefined
    const pressed = target?.closest('button, ion-item, a, [role]') ?? target
    const dialog = target?.closest('ion-modal') ?? null
    const asksAgain =
      question.value && pressed && pressed === last?.pressed && !target?.closest('.confirm-dialog')
    const isBesideMenu = target?.matches('[data-menu-backdrop]')
    const isOnOpened = isBesideMenu || (dialog && dialog !== last?.dialog)
    const isStray = isOnOpened && last && isSecondHalf(press, last.press)
    last = { press, pressed, dialog }
    if (!asksAgain && !isStray) return
    press.preventDefault()
    press.stopImmediatePropagation()
  }
  useEventListener(window, 'click', follow, { capture: true })
}
