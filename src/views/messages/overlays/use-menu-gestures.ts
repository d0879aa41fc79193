import type { Ref } from 'vue'
import type { Point } from '../../menus/placement'
import { useLongPress } from '../../menus/use-long-press'
import { occursIn } from '../parts/reply-text'
import type { MenuRequest } from './message-overlay'

/** Returns the event handlers with which a row asks for its menu: by mouse, touch or keyboard. */
export function useMenuGestures(
  row: Readonly<Ref<HTMLElement | null>>,
  open: (request: MenuRequest) => void,
) {
  /** Saved when a press starts, because the press itself clears or changes the text selection. */
  let selectionAtPress: string | undefined

  const bubble = () => row.value?.querySelector<HTMLElement>('.speech')
  const bubbleBox = () => bubble()?.getBoundingClientRect()

  /**
   * Returns the selected text if all of it lies in the bubble. Compares texts, because a triple click
   * selects up to the start of the element that follows.
   */
  function currentSelection(): string {
    const [selection, element] = [getSelection(), bubble()]
    const text = String(selection ?? '').trim()
    const isInside =
      text && element && selection?.containsNode(element, true) && occursIn(element.innerText, text)
    return isInside ? text : ''
  }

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
