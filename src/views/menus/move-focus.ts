const STEPS = new Map([
  ['ArrowDown', 1],
  ['ArrowRight', 1],
  ['ArrowUp', -1],
  ['ArrowLeft', -1],
])

/**
 * Moves the focus among a popup's buttons for Tab and the arrow keys, wrapping at the ends. Returns
 * whether the key was used.
 */
export function moveFocus(popup: HTMLElement, { key, shiftKey }: KeyboardEvent): boolean {
  const step = key === 'Tab' ? (shiftKey ? -1 : 1) : STEPS.get(key)
  const buttons = [...popup.querySelectorAll<HTMLElement>('button:enabled')]
  // Without buttons, the arrow keys are left to scroll the popup.
  if (!step || !buttons.length) return key === 'Tab'

  const ordered = step < 0 ? buttons.toReversed() : buttons
  const at = ordered.findIndex((button) => button === document.activeElement)
  const following = [...ordered.slice(at + 1), ...ordered.slice(0, at + 1)]
  const current = ordered[at]
  const isVertical = key === 'ArrowUp' || key === 'ArrowDown'
  const inNextLine = () =>
    current
      ? nearestInNextLine(current, following)
      : following.find(({ role }) => role?.startsWith('menuitem'))
  const next = (isVertical && inNextLine()) || following[0]
  next?.focus()
  return true
}

function nearestInNextLine(
  current: HTMLElement,
  following: HTMLElement[],
): HTMLElement | undefined {
  const { top, left } = current.getBoundingClientRect()
  const boxes = following.map((button) => ({ button, box: button.getBoundingClientRect() }))
  const lineTop = boxes.find(({ box }) => box.top !== top)?.box.top
  return boxes
    .filter(({ box }) => box.top === lineTop)
    .sort((a, b) => Math.abs(a.box.left - left) - Math.abs(b.box.left - left))[0]?.button
}
