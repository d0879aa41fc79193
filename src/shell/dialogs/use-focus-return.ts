import { useEventListener } from '@vueuse/core'

/**
 * After a dialog, returns the focus to where it was, without scrolling there. Ionic would scroll: a
 * timeline would leave the newest messages for the row whose menu was used last.
 */
export function useFocusReturn(): void {
  const focusedBefore = new WeakMap<EventTarget, HTMLElement>()
  let blurred: EventTarget | null = null
  useEventListener(document, 'focusin', () => (blurred = null))
  useEventListener(document, 'focusout', ({ target }) => (blurred = target))

  // Just before this event, Ionic takes the focus away from the element that it will return it to.
  useEventListener(document, 'ionModalWillPresent', ({ target }: Event) => {
    if (target && blurred instanceof HTMLElement) focusedBefore.set(target, blurred)
  })
  // Until the event is over, Ionic keeps the focus inside the dialog. Then it looks whether
  // something else has the focus, and we must be first: hence the microtask and the capture phase.
  useEventListener(
    document,
    'ionModalDidDismiss',
    ({ target }: Event) =>
      queueMicrotask(() => {
        const element = target && focusedBefore.get(target)
        if (document.activeElement === document.body) element?.focus({ preventScroll: true })
      }),
    { capture: true },
  )
}
