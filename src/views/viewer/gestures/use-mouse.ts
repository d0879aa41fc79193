/*
 * Turns wheel steps into zooms about the pointer, and mouse drags into moves of a zoomed picture.
 * A press records the view and its bounds, and listeners on the document then work out each move
 * from that start until the button is released. Whether the pointer really moved is remembered
 * past the release, so that the click which follows can be told from a plain one.
 */
import { useEventListener } from '@vueuse/core'
import { onScopeDispose } from 'vue'
import { clampPan, LIGHTBOX_WHEEL_STEP } from '../zoom/zoom-rules'
import { CONTROLS, type GestureDeps } from './use-touch'

export const DRAG_THRESHOLD_PX = 3

/** Zooms by the wheel, and moves a zoomed picture by dragging it. */
export function useMouse({ content, zoom, canZoom }: GestureDeps) {
  let drag: AbortController | undefined
  let hasDragged = false
  onScopeDispose(() => drag?.abort())

  function onPress(press: MouseEvent): void {
    hasDragged = false
    const isOnControls = press.target instanceof Element && press.target.closest(CONTROLS)
    // A document keeps the press, so that its text can be selected.
    if (press.button !== 0 || isOnControls || !canZoom()) return
    press.preventDefault()
    if (!zoom.isZoomed.value) return
    const [view, bounds] = [zoom.view.value, zoom.measure()]
    drag?.abort()
    // Aborting this one controller ends the drag: it removes both document listeners and the
    // dragging class.
    drag = new AbortController()
    const { signal } = drag
    const onMove = ({ clientX, clientY }: MouseEvent): void => {
      const [dx, dy] = [clientX - press.clientX, clientY - press.clientY]
      // Once reached, the threshold stays passed, even if the pointer returns to its start. A
      // shake of 2 pixels remains a click.
      hasDragged ||= Math.max(Math.abs(dx), Math.abs(dy)) >= DRAG_THRESHOLD_PX
      if (!hasDragged) return
      content.value?.classList.add('lightbox-content-dragging')
      zoom.set(clampPan({ scale: view.scale, x: view.x + dx, y: view.y + dy }, bounds), false)
    }
    signal.addEventListener('abort', () =>
      content.value?.classList.remove('lightbox-content-dragging'),
    )
    document.addEventListener('mousemove', onMove, { signal })
    document.addEventListener('mouseup', () => drag?.abort(), { signal })
  }

  function onWheel(event: WheelEvent): void {
    if (!canZoom()) {
      // The browser would zoom the whole page.
      if (event.ctrlKey) event.preventDefault()
      return
    }
    event.preventDefault()
    const { left, top, width, height } = content.value!.getBoundingClientRect()
    // Measured from the centre of the content: in a content 400 wide, a pointer 300 from its left
    // edge has x 100.
    const pointer = { x: event.clientX - left - width / 2, y: event.clientY - top - height / 2 }
    // Only the direction counts, not the size of the delta. A purely sideways wheel has deltaY 0
    // and zooms nothing.
    if (event.deltaY) zoom.zoomBy(-Math.sign(event.deltaY) * LIGHTBOX_WHEEL_STEP, pointer)
  }

  useEventListener(content, 'mousedown', onPress)
  useEventListener(content, 'wheel', onWheel, { passive: false })

  return {
    takeDragClick(): boolean {
      const wasDragged = hasDragged
      hasDragged = false
      return wasDragged
    },
  }
}
