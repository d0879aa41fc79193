import { useEventListener } from '@vueuse/core'
import { onBeforeUnmount, watch } from 'vue'
import { mayRecordScrollMemory, saveScrollMemory } from '../rules/memory'
import type { useAnchor } from './anchor'
import type { Timeline } from './context'
import type { useJumps } from './jumps'
import type { useReading } from './reading'

/** After the last scroll (ms). */
const REST_MS = 150

/** Remembers where the person leaves the chat. */
export function useScrollMemory(
  { chatId, scroller, rows, placementDone }: Timeline,
  { isAtNewest }: ReturnType<typeof useAnchor>,
  { positionToRemember }: ReturnType<typeof useJumps>,
  { isOnScreen }: ReturnType<typeof useReading>,
) {
  let timer: ReturnType<typeof setTimeout> | undefined
  /** The view was on screen when it moved: where it is then counts, though it be covered by now. */
  let wasOnScreen = false

  function schedule(): void {
    clearTimeout(timer)
    wasOnScreen = isOnScreen.value
    timer = setTimeout(() => write('прокрутка', isOnScreen.value), REST_MS)
  }

  function flush(reason: string): void {
    if (timer !== undefined) write(reason, wasOnScreen)
  }

  function write(reason: string, onScreen: boolean): void {
    clearTimeout(timer)
    timer = undefined
    const label = `[MessageList] память позиции ${chatId}`
    if (!mayRecordScrollMemory({ chatId, placementDone: placementDone.value, onScreen }))
      return console.info(
        `${label}: не записано: лента не на экране или не расставлена — ${reason}`,
      )
    const position = positionToRemember()
    saveScrollMemory(chatId, position)
    const place = position
      ? `запомнена ${position.messageId} смещение ${position.offset}`
      : 'стёрта (у низа)'
    console.info(`${label}: ${place} — ${reason}`)
  }

  watch(
    rows,
    () => {
      if (placementDone.value && isAtNewest.value) schedule()
    },
    { flush: 'post' },
  )
  useEventListener(window, 'pagehide', () => flush('уход со страницы'))
  useEventListener(document, 'visibilitychange', () => {
    if (document.visibilityState === 'hidden') flush('страница скрыта')
  })
  // Afterwards the rows are gone. The list of chats may lie over the view by now.
  onBeforeUnmount(() => write('уход из чата', Boolean(scroller.value?.clientHeight)))

  return { schedule }
}
