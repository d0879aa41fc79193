import { createAnimation } from '@ionic/vue'

/** Grows out of the middle. The kit's own way, across the whole screen, is for pages. */
export function appear(modal: HTMLElement) {
  const part = (selector: string) => modal.shadowRoot?.querySelector(selector) ?? modal
  const backdrop = createAnimation()
    .addElement(part('ion-backdrop'))
    .fromTo('opacity', 0.01, 'var(--backdrop-opacity)')
  const wrapper = createAnimation()
    .addElement(part('.modal-wrapper'))
    .fromTo('opacity', 0.01, 1)
    .fromTo('transform', 'scale(0.96)', 'scale(1)')
  return createAnimation()
    .addElement(modal)
    .easing('cubic-bezier(0.2, 0, 0, 1)')
    .duration(180)
    .addAnimation([backdrop, wrapper])
}

/** While a dialog holds the focus, the kit takes it back from all other fields. */
const FREE_FOCUS = 'ion-disable-focus-trap'

/** From the first moment on, the person may write elsewhere. */
export const disappear = (modal: HTMLElement) =>
  appear(modal)
    .duration(120)
    .direction('reverse')
    .beforeAddClass(FREE_FOCUS)
    // The kit first tells that the dialog has gone, and then hides it.
    .onFinish(() => setTimeout(() => modal.classList.remove(FREE_FOCUS)))
