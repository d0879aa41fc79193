import { createAnimation } from '@ionic/vue'

/**
 * Fades and scales a dialog in. Ionic's default slides across the whole screen, which suits only
 * pages.
 */
export function dialogEnterAnimation(modal: HTMLElement) {
  const part = (selector: string) => modal.shadowRoot?.querySelector(selector) ?? modal
  const backdrop = createAnimation()
    .addElement(part('ion-backdrop'))
    .fromTo('opacity', 0.01, 'var(--backdrop-opacity)')
  const wrapper = createAnimation()
    .addElement(part('.modal-wrapper'))
    .fromTo('opacity', 0.01, 1)
    .fromTo('transform', 'drawer' in modal.dataset ? 'translateX(48px)' : 'scale(0.96)', 'none')
  return createAnimation()
    .addElement(modal)
    .easing('cubic-bezier(0.2, 0, 0, 1)')
    .duration(180)
    .addAnimation([backdrop, wrapper])
}

/** Class that turns off Ionic's focus trap, which otherwise pulls focus back into the dialog. */
const FREE_FOCUS = 'ion-disable-focus-trap'

/**
 * The closing animation. Releases focus at its start, so the user can type elsewhere immediately.
 */
export const dialogLeaveAnimation = (modal: HTMLElement) =>
  dialogEnterAnimation(modal)
    .duration(120)
    .direction('reverse')
    .beforeAddClass(FREE_FOCUS)
    // Deferred, because Ionic reports the dismissal before it hides the dialog.
    .onFinish(() => setTimeout(() => modal.classList.remove(FREE_FOCUS)))
