import { useEventListener } from '@vueuse/core'
import { isOverlayOpen } from '@/shell/navigation/overlays'

interface OutsideTypingDeps {
  /** Returns the composer's field, or undefined while the composer takes no text. */
  textarea: () => HTMLElement | null | undefined
  hasText: () => boolean
  append: (text: string) => void
}

const PRESSED_WITH_SPACE = 'button, summary, [role=button], [role=checkbox], [role=switch]'

/** Adds characters that are typed, and text that is pasted, outside any field to the draft. */
export function useOutsideTyping({ textarea, hasText, append }: OutsideTypingDeps): void {
  function capture(event: Event, text: string): void {
    if (!isForComposer(event, textarea())) return
    event.preventDefault()
    append(text)
  }

  useEventListener(document, 'keydown', (event) => {
    const { key, ctrlKey, altKey, metaKey, target } = event
    if (!/^.$/u.test(key) || ctrlKey || altKey || metaKey) return
    const isOnButton = target instanceof Element && target.closest(PRESSED_WITH_SPACE)
    if (key !== ' ' || (hasText() && !isOnButton)) capture(event, key)
  })

  useEventListener(document, 'paste', (event) => {
    const text = event.clipboardData?.getData('text/plain')
    if (text) capture(event, text.replace(/\r\n?/g, '\n'))
  })
}

/** Whether a key or paste is meant for the composer's field although that lacks the focus. */
export const isForComposer = (event: Event, field: HTMLElement | null | undefined): boolean =>
  !event.defaultPrevented &&
  !isEditable(event.composedPath()[0]) &&
  !isOverlayOpen() &&
  isOnScreen(field)

const isEditable = (target: EventTarget | undefined): boolean =>
  target instanceof HTMLElement &&
  (target.isContentEditable || target.matches('input, textarea, select'))

/** Whether the centre of a field is visible, and not covered by a dialog, a page or the chat list. */
function isOnScreen(field: HTMLElement | null | undefined): boolean {
  if (!field) return false
  const { x, y, width, height } = field.getBoundingClientRect()
  return document.elementFromPoint(x + width / 2, y + height / 2) === field
}
