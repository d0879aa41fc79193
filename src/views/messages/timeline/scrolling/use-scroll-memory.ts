import { useEventListener } from '@vueuse/core'
import { onBeforeUnmount, watch } from 'vue'
import { mayRecordScrollMemory, saveScrollMemory } from '../../rules/scroll-memory'
import type { ScrollAnchor } from './use-scroll-anchor'
import type { Timeline } from '../use-timeline'
import type { useTimelineJumps } from './use-timeline-jumps'
import type { useMarkRead } from '../use-mark-read'

/** Debounce delay after the last scroll event. */
const REST_MS = 150

/** Saves the chat's scroll position after scrolling and when the user leaves. */
export function useScrollMemory(
  { chatId, scroller, rows, placementDone }: Timeline,
  { isAtNewest, onScroll }: ScrollAnchor,
  { positionToRemember }: ReturnType<typeof useTimelineJumps>,
  { isOnScreen }: ReturnType<typeof useMarkRead>,
) {
  let timer: ReturnType<typeof setTimeout> | undefined
  /**
   * Whether the timeline was visible when it last scrolled. That position is saved even if it is
   * covered by now.
   */
  let wasOnScreen = false
  /** The position after the last scroll event or change of rows. */
  let lastPosition: ReturnType<typeof positionToRemember>

  function notePosition(): void {
    if (scroller.value?.clientHeight) lastPosition = positionToRemember()
  }

  function schedule(): void {
    clearTimeout(timer)
    wasOnScreen = isOnScreen.value
    timer = setTimeout(() => write('прокрутка', isOnScreen.value), REST_MS)
  }

  function flush(reason: string): void {
    if (timer !== undefined) write(reason, wasOnScreen)
  }

  function write(reason: string, onScreen: boolean, position = positionToRemember()): void {
    clearTimeout(timer)
    timer = undefined
    const label = `[MessageList] память позиции ${chatId}`
    if (!mayRecordScrollMemory({ chatId, placementDone: placementDone.value, onScreen }))
      return console.info(
        `${label}: не записано: лента не на экране или не расставлена — ${reason}`,
      )
    saveScrollMemory(chatId, position)
    const place = position
      ? `запомнена ${position.messageId} смещение ${position.offset}`
      : 'стёрта (у низа)'
    console.info(`${label}: ${place} — ${reason}`)
  }

  onScroll(() => {
    notePosition()
    schedule()
  })
  // A chat that opens at its end need not scroll, but forgets where it was left before.
  watch(
    [rows, placementDone],
    () => {
      notePosition()
      if (placementDone.value && isAtNewest.value) schedule()
    },
    { flush: 'post' },
  )
  useEventListener(window, 'pagehide', () => flush('уход со страницы'))
  useEventListener(document, 'visibilitychange', () => {
    if (document.visibilityState === 'hidden') flush('страница скрыта')
  })
  // Save while the rows still exist. The chat list may already cover the view, so don't use
  // `isOnScreen`. The header and the composer may already be those of the next screen. If they differ in
  // height, the view has moved, so don't measure it again.
  onBeforeUnmount(() => {
    const position = isAtNewest.value ? undefined : lastPosition
    write('уход из чата', Boolean(scroller.value?.clientHeight), position)
  })
}
