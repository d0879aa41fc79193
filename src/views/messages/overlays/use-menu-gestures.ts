import type { Ref } from 'vue'
import { isTouchDevice } from '@/platform/is-touch-device'
import type { Point } from '../../menus/placement'
import { useLongPress } from '../../menus/use-long-press'
import type { MenuRequest } from './message-overlay'

const currentSelection = (): string => String(getSelection() ?? '')

/** Returns the event handlers with which a row asks for its menu: by mouse, touch or keyboard. */
export function useMenuGestures(
  row: Readonly<Ref<HTMLElement | null>>,
  open: (request: MenuRequest) => void,
) {
  /** Saved when a press starts, because the press itself clears or changes the text selection. */
  let selectionAtPress: string | undefined

  const bubbleBox = () => row.value?.querySelector('.speech')?.getBoundingClientRect()

  function openAt(position: Point, target: EventTarget | null, avoid?: DOMRect): void {
    const pressed = target instanceof Element ? target : undefined
    const link = pressed?.closest('a')?.href
    const fileId = pressed?.closest<HTMLElement>('[data-file-id]')?.dataset.fileId
    open({ position, avoid, link, fileId, selectedText: selectionAtPress ?? currentSelection() })
    selectionAtPress = undefined
  }

  return {
    onPointerDown({ button, pointerType }: PointerEvent): void {
      selectionAtPress = button === 2 || pointerType === 'touch' ? currentSelection() : undefined
    },
    onTouchStart: useLongPress((at, target) => openAt(at, target, bubbleBox())),
    onContextMenu(event: MouseEvent): void {
      event.preventDefault()
      // Some phones also report a long press as this event.
      const avoid = isTouchDevice() ? bubbleBox() : undefined
      openAt({ x: event.clientX, y: event.clientY }, event.target, avoid)
    },
    onEnter(event: KeyboardEvent): void {
      // The menu is about to take the focus, and this key press must not activate its first item.
      event.preventDefault()
      selectionAtPress = undefined
      const box = bubbleBox()
      if (box) openAt({ x: box.left, y: box.bottom }, row.value, box)
    },
  }
}
