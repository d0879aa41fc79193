import { useEventListener } from '@vueuse/core'

const DOUBLE_CLICK_MS = 400
const SAME_PLACE_PX = 20

/**
 * Returns a function that recognises the second press of a double click whose first one hit another
 * button. The record button takes the place of "Send", and would take that press for its own.
 */
export function useStrayPress(): (press: PointerEvent) => boolean {
  let last: MouseEvent | undefined
  useEventListener(document, 'click', (click) => (last = click), { capture: true })

  return ({ currentTarget, timeStamp, clientX, clientY }) => {
    if (!last || timeStamp - last.timeStamp > DOUBLE_CLICK_MS) return false
    if (Math.hypot(clientX - last.clientX, clientY - last.clientY) > SAME_PLACE_PX) return false
    const { target } = last
    return !(
      currentTarget instanceof Node &&
      target instanceof Node &&
      currentTarget.contains(target)
    )
  }
}
