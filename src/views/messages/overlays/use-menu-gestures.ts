import type { Ref } from 'vue'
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

  function openAt(position: Point, target: EventTarget | null): void {
    const pressed = target instanceof Element ? target : undefined
    const link = pressed?.closest('a')?.href
    const fileId = pressed?.closest<HTMLElement>('[data-file-id]')?.dataset.fileId
    const selectedText = selectionAtPress ?? currentSelection()
    open({ position, avoid: bubbleBox(), link, fileId, selectedText })
    selectionAtPress = undefined
  }

  return {
    onPointerDown({ button, pointerType }: PointerEvent): void {
      selectionAtPress = button === 2 || pointerType === 'touch' ? currentSelection() : undefined
    },
    onTouchStart: useLongPress(openAt),
    onContextMenu(event: MouseEvent): void {
      event.preventDefault()
      openAt({ x: event.clientX, y: event.clientY }, event.target)
    },
    onEnter(event: KeyboardEvent): void {
      // The menu is about to take the focus, and this key press must not activate its first item.
      event.preventDefault()
      selectionAtPress = undefined
      const box = bubbleBox()
      if (box) openAt({ x: box.left, y: box.bottom }, row.value)
    },
  }
}
