import { useEventListener } from '@vueuse/core'
import type { Ref } from 'vue'
import { rowsInView } from './row-elements'
import type { Timeline } from './use-timeline'

const CONTROLS = 'a[href], button:enabled, [tabindex="0"]'

/**
 * Makes the timeline a single Tab stop. The arrow keys move between rows, and Tab visits only the
 * links and buttons of the focused row.
 *
 * The scroll container comes before all rows in the tab order and `exit` comes after them. Both
 * pass the focus on to a row, and both are the points from which Tab leaves the timeline.
 */
export function useRowFocus(
  { scroller, content }: Pick<Timeline, 'scroller' | 'content'>,
  exit: Readonly<Ref<HTMLElement | null>>,
): void {
  let isLeaving = false

  const slotOf = (target: EventTarget | null) =>
    target instanceof Element ? target.closest('[data-slot]') : null
  const rowIn = (slot: Element | null | undefined) =>
    slot?.querySelector<HTMLElement>('[tabindex="-1"]')
  const slotsInView = () =>
    scroller.value && content.value ? rowsInView(scroller.value, content.value).map(slotOf) : []

  const focusLastInView = () => rowIn(slotsInView().at(-1))?.focus({ preventScroll: true })

  function onEnter({ currentTarget }: FocusEvent): void {
    // A click on the background also focuses the scroll container, and should not pick a row.
    const isByKeyboard = currentTarget instanceof Element && currentTarget.matches(':focus-visible')
    if (isByKeyboard && !isLeaving) focusLastInView()
  }

  function onTab({ target, shiftKey }: KeyboardEvent): void {
    const row = rowIn(slotOf(target))
    const lastStop = row && [row, ...row.querySelectorAll(CONTROLS)].at(-1)
    const firstStops = [row, row?.querySelector(CONTROLS)]
    // The browser continues from whichever element has the focus when this listener returns.
    if (shiftKey && firstStops.some((stop) => stop === target)) leaveFrom(scroller.value)
    if (!shiftKey && (!row || target === lastStop)) leaveFrom(exit.value)
  }

  function leaveFrom(edge: HTMLElement | null): void {
    isLeaving = true
    edge?.focus({ preventScroll: true })
    isLeaving = false
  }

  function onArrow(event: KeyboardEvent): void {
    const slot = slotOf(event.target)
    if (!slot) return
    if (!slotsInView().includes(slot)) {
      event.preventDefault()
      return focusLastInView()
    }
    const row = rowIn(
      event.key === 'ArrowUp' ? slot.previousElementSibling : slot.nextElementSibling,
    )
    // Past the first or last loaded row the key scrolls as usual, which loads more rows.
    if (!row) return
    event.preventDefault()
    row.focus({ preventScroll: true })
    row.scrollIntoView({ block: 'nearest' })
  }

  useEventListener(scroller, 'focus', onEnter)
  useEventListener(exit, 'focus', onEnter)
  useEventListener(scroller, 'keydown', (event) => {
    if (event.key === 'Tab') onTab(event)
    else if (event.key === 'ArrowUp' || event.key === 'ArrowDown') onArrow(event)
  })
}
