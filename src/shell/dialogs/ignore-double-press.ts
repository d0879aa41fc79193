import { useEventListener } from '@vueuse/core'
import type { Ref } from 'vue'
import { isByKeyboard, isSecondHalf } from '../double-press'
import { confirmDialog } from './dialog-queue'

/** What covers the page around an open dialog or menu. A press there closes it. */
const BACKDROP = 'ion-backdrop, [data-popup]'
const DIALOG_OR_MENU = 'ion-modal, [role="dialog"]'

/** In pixels. A press further away, right after a dialog has closed, is meant for another button. */
const SAME_POINT_RANGE = 8

type Place = 'backdrop' | 'dialog' | 'page'

function placeOf(press: MouseEvent): Place {
  // A dialog's backdrop is inside its shadow root, where `target` does not lead.
  const [hit] = press.composedPath()
  if (!(hit instanceof Element)) return 'page'
  if (hit.matches(BACKDROP)) return 'backdrop'
  return press.target instanceof Element && press.target.closest(DIALOG_OR_MENU) ? 'dialog' : 'page'
}

/**
 * Ignores the second half of a double press whose first half has opened or closed a dialog or a menu. It would
 * hit the backdrop, and close at once what has just opened, or go through to the page and act on what is there.
 * Before the dialog covers the button, it would ask the same question again, so the last button pressed does
 * nothing while a question waits.
 */
export function ignoreDoublePress(question: Readonly<Ref<unknown>> = confirmDialog.currentDialog) {
  let last: { press: MouseEvent; pressed: Element | undefined; place: Place } | undefined
  const follow = (press: MouseEvent) => {
    const target = press.target instanceof Element ? press.target : undefined
    const pressed = target?.closest('button, ion-item, a, [role]') ?? target
    const asksAgain =
      question.value && pressed && pressed === last?.pressed && !target?.closest('.confirm-dialog')
    const place = placeOf(press)
    const hasOpened = place === 'backdrop' && last?.place !== 'backdrop'
    const hasClosed = place === 'page' && last?.place === 'dialog' && !isByKeyboard(press)
    // The browser itself counts only quick double presses.
    const range = hasClosed && press.detail === 1 ? SAME_POINT_RANGE : undefined
    const isStray = last && (hasOpened || hasClosed) && isSecondHalf(press, last.press, range)
    if (!isStray) last = { press, pressed, place }
    if (!asksAgain && !isStray) return
    press.preventDefault()
    press.stopImmediatePropagation()
  }
  useEventListener(window, 'click', follow, { capture: true })
}
