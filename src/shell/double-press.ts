/** The longest pause between the two halves of a double press. Some people are slow at it. */
const DOUBLE_PRESS_MS = 700

/** In pixels. A finger does not hit the same point twice. */
const DOUBLE_PRESS_RANGE = 24

/** Whether a click was made with a key. It has no position, so two of them are no double press. */
export const isByKeyboard = ({ detail }: MouseEvent): boolean => detail === 0

export function isSecondHalf(
  press: MouseEvent,
  first: MouseEvent,
  range = DOUBLE_PRESS_RANGE,
): boolean {
  const distance = Math.hypot(press.clientX - first.clientX, press.clientY - first.clientY)
  return distance <= range && press.timeStamp - first.timeStamp <= DOUBLE_PRESS_MS
}

/**
 * Ignores the second half of a double press. For a button that disappears when it is pressed, or then does
 * the opposite: the second half would hit what was below it, or the next row of a list, or undo the first.
 */
export function ignoreSecondPress(first: MouseEvent): void {
  if (isByKeyboard(first)) return
  const ignore = (event: MouseEvent): void => {
    if (!isSecondHalf(event, first)) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  addEventListener('click', ignore, { capture: true, signal: AbortSignal.timeout(DOUBLE_PRESS_MS) })
}
