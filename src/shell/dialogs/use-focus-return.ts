import { useEventListener } from '@vueuse/core'

/**
 * After a dialog, returns the focus to where it was, without scrolling there. Ionic would scroll: a
 * timeline would leave the newest messages for the row whose menu was used last.
 */
export function useFocusReturn(): void {
  /**
   * The element that had the focus before each dialog. If that is in another dialog, which may close
   * as this one opens, the elements from before that one follow.
   */
  const focusedBefore = new WeakMap<EventTarget, readonly HTMLElement[]>()
  let blurred: EventTarget | null = null
  useEventListener(document, 'focusin', () => (blurred = null))
  useEventListener(document, 'focusout', ({ target }) => (blurred = target))

  // Just before this event, Ionic takes the focus away from the element that it will return it to.
  useEventListener(document, 'ionModalWillPresent', ({ target }: Event) => {
    if (!target || !(blurred instanceof HTMLElement)) return
    const outer = blurred.closest('ion-modal')
    focusedBefore.set(target, [blurred, ...((outer && focusedBefore.get(outer)) ?? [])])
  })
  // Until the event is over, Ionic keeps the focus inside the dialog. Then it looks whether
  // something else has the focus, and we must be first: hence the microtask and the capture phase.
  useEventListener(
    document,
    'ionModalDidDismiss',
    ({ target }: Event) =>
      queueMicrotask(() => {
        if (!target || document.activeElement !== document.body) return
        const element = focusedBefore.get(target)?.find((before) => before.checkVisibility())
        element?.focus({ preventScroll: true })
      }),
    { capture: true },
  )
}
