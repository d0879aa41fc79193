/** Makes a mostly vertical wheel turn over a sideways-scrolling box scroll the list around it. */
export function passWheelThrough(event: WheelEvent): void {
  const { currentTarget: box, deltaX, deltaY, ctrlKey, shiftKey } = event
  // With these keys, the browser zooms or scrolls sideways.
  if (ctrlKey || shiftKey || Math.abs(deltaY) <= Math.abs(deltaX)) return
  if (!(box instanceof Element)) return
  let outer = box.parentElement
  while (outer && !scrollsVertically(outer)) outer = outer.parentElement
  if (!outer) return
  event.preventDefault()
  box.scrollLeft += deltaX
  outer.scrollBy({ top: deltaY, behavior: 'instant' })
}

const scrollsVertically = (element: Element): boolean =>
  /auto|scroll/.test(getComputedStyle(element).overflowY) &&
  element.scrollHeight > element.clientHeight + 1
