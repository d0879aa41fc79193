/*
 * Listens for drag events on the whole window instead of on each list item, and finds the drop
 * target from the event. While a drag moves, `targetOf` picks the element and `mark` moves the
 * attribute to it; a drop looks the target up once more and hands the messages to `onDrop`.
 */
import { useEventListener } from '@vueuse/core'
import { watch } from 'vue'
import { type DraggedMessages, messageDrag } from '@/stores/message-drag'

/**
 * Accepts dragged messages on every element whose `data-drop-chat` attribute names another chat to which they
 * may go. The element under the pointer gets `data-drop-target`, without rendering its list again.
 */
export function useMessageDrop(
  onDrop: (messages: DraggedMessages, chatId: string) => unknown,
  mayGoTo: (chatId: string) => boolean,
): void {
  let marked: HTMLElement | undefined

  function targetOf({ target, dataTransfer }: DragEvent): HTMLElement | undefined {
    if (!(target instanceof Element)) return undefined
    const element = target.closest<HTMLElement>('[data-drop-chat]')
    const chatId = element?.dataset.dropChat ?? ''
    return element && messageDrag.canDropOn(dataTransfer, chatId) && mayGoTo(chatId)
      ? element
      : undefined
  }

  function mark(element?: HTMLElement): void {
    // `dragover` fires continually, so an unchanged target must not touch the DOM.
    if (element === marked) return
    marked?.removeAttribute('data-drop-target')
    element?.setAttribute('data-drop-target', '')
    marked = element
  }

  useEventListener(['dragenter', 'dragover'], (event) => {
    mark(targetOf(event))
    if (!marked || !event.dataTransfer) return
    // Browsers refuse a drop unless this event is cancelled.
    event.preventDefault()
    event.dataTransfer.dropEffect = 'copy'
  })
  // Without a `relatedTarget` the pointer has left the page, and no `dragenter` will follow to
  // move the mark.
  useEventListener('dragleave', ({ relatedTarget }) => relatedTarget || mark())
  useEventListener('drop', (event) => {
    const chatId = targetOf(event)?.dataset.dropChat
    const messages = messageDrag.current.value
    if (!chatId || !messages) return
    event.preventDefault()
    messageDrag.end()
    onDrop(messages, chatId)
  })
  watch(messageDrag.current, () => mark())
}
