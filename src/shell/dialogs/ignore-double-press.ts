import { useEventListener } from '@vueuse/core'
import type { Ref } from 'vue'
import { isSecondHalf } from '../double-press'
import { confirmDialog } from './dialog-queue'

/** What covers the page around an open dialog or menu. A press there closes it. */
const BACKDROP = 'ion-backdrop, [data-popup]'

/**
 * Ignores the second half of a double press whose first half has opened a dialog or a menu. It would hit
 * the backdrop, and close at once what has just opened. Before the dialog covers the button, it would ask the
 * same question again, so the last button pressed does nothing while a question waits.
 */
export function ignoreDoublePress(question: Readonly<Ref<unknown>> = confirmDialog.currentDialog) {
  let last: { press: MouseEvent; pressed: Element | undefined; closes: boolean } | undefined
  const follow = (press: MouseEvent) => {
    const target = press.target instanceof Element ? press.target : undefined
    const pressed = target?.closest('button, ion-item, a, [role]') ?? target
    const asksAgain =
      question.value && pressed && pressed === last?.pressed && !target?.closest('.confirm-dialog')
    // A dialog's backdrop is inside its shadow root, where `target` does not lead.
    const [hit] = press.composedPath()
    const closes = hit instanceof Element && hit.matches(BACKDROP)
    const closesAtOnce = closes && last && !last.closes && isSecondHalf(press, last.press)
    if (!closesAtOnce) last = { press, pressed, closes }
    if (!asksAgain && !closesAtOnce) return
    press.preventDefault()
    press.stopImmediatePropagation()
  }
  useEventListener(window, 'click', follow, { capture: true })
}
