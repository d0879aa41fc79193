/*
 * Tests the width logic without any DOM: pointer positions and window widths are plain numbers,
 * and `saved` is a ref that `persist` writes to, as a settings store would.
 */
import { expect, it, vi } from 'vitest'
import { shallowRef } from 'vue'
import { useSidebarWidth } from './use-sidebar-width'

function sidebar(viewport: number, savedWidth?: number) {
  const saved = shallowRef(savedWidth)
  const persist = vi.fn(async (width: number | undefined) => void (saved.value = width))
  return { persist, ...useSidebarWidth({ saved, persist, viewportWidth: () => viewport }) }
}

it.each([
  { viewport: 1200, to: 100, width: 240 },
  { viewport: 1200, to: 900, width: 600 },
  { viewport: 2000, to: 900, width: 640 },
  { viewport: 400, to: 300, width: 200 },
])('saves $width px for a drag to $to px in a window of $viewport px', async (expected) => {
  // Starting at width 320 and position 320 makes the pointer's position equal to the wanted width.
  // In a window of 1200 px, 900 is cut to half the window, 600. At 400 px that half, 200, wins
  // even over the minimum of 240.
  const column = sidebar(expected.viewport)
  column.beginDrag(320, 320)
  column.dragTo(expected.to)
  await column.endDrag()
  expect(column.persist.mock.calls).toEqual([[expected.width]])
  expect(column.width.value).toBe(expected.width)
})

it('clamps a saved width to a narrower window without overwriting it', () => {
  const column = sidebar(1000, 640)
  expect(column.width.value).toBe(500)
  expect(column.persist).not.toHaveBeenCalled()
})

it('falls back to the saved width when saving fails', async () => {
  const column = sidebar(1200, 300)
  // The rejecting mock never writes to `saved`, so 300 remains after the drag to 350.
  column.persist.mockRejectedValue(new Error('disk full'))
  column.beginDrag(300, 0)
  column.dragTo(50)
  await expect(column.endDrag()).rejects.toThrow('disk full')
  expect(column.width.value).toBe(300)
  expect(column.dragging.value).toBe(false)
})
