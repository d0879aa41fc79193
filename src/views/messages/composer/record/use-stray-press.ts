import { useEventListener } from '@vueuse/core'
import { isSecondHalf } from '@/shell/double-press'

/**
 * Returns a function that recognises the second press of a double click whose first one hit another
 * button. The record button takes the place of "Send", and would take that press for its own.
 */
export function useStrayPress(): (press: PointerEvent) => boolean {
  let last: MouseEvent | undefined
  useEventListener(document, 'click', (click) => (last = click), { capture: true })

  return (press) => {
    if (!last || !isSecondHalf(press, last)) return false
    const { currentTarget } = press
    const { target } = last
    return !(
      currentTarget instanceof Node &&
      target instanceof Node &&
      currentTarget.contains(target)
    )
  }
}
