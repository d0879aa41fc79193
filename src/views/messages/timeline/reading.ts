/*
 * Tells the store that the chat is read to its end once the newest row has been in view, or logs
 * the first reason why that does not count. Changed rows and a scroll that ends near the bottom
 * lead straight to this marking. A return to the view first looks for unread rows above it and,
 * where there are some, reopens the chat and moves to the divider instead. Meanwhile a claimed
 * lane carries the view's place and state until the scope ends.
 */
import { useEventListener } from '@vueuse/core'
import { nextTick, onScopeDispose, watch } from 'vue'
import { chatState } from '@/chat/state'
import { personIsLooking } from '@/platform/attention'
import { orderKeyOf } from '@/storage/messages/order'
import { unreadAboveView } from '../rules/opening'
import type { useAnchor } from './anchor'
import type { Timeline } from './context'
import type { useOpening } from './opening'
import { rowsInView, topPosition } from './places'
import { useOnScreen } from './screen'

/** After the last scroll (ms). */
const REST_MS = 150

type Zone = 'у низа' | 'в полосе' | 'выше'

/** Tells the store how far the chat is read: only what somebody really had in view. */
export function useReading(
  timeline: Timeline,
  anchor: ReturnType<typeof useAnchor>,
  opening: ReturnType<typeof useOpening>,
) {
  const { chatId, inputs, store, scroller, content, list, rows, ownIds } = timeline
  const { hasNewer, dividerIndex, placementDone } = timeline
  const { isNearBottom } = anchor
  const { chatViewLanes, readCursors } = chatState()
  const isOnScreen = useOnScreen(timeline)
  const lane = chatViewLanes.claimLane()
  chatViewLanes.setPlace(lane, () => topPosition(scroller.value, content.value)?.messageId)
  /** What was said already of why nothing is marked. */
  const told = new Set<string>()
  let rest: ReturnType<typeof setTimeout> | undefined

  // Immediate, so that the lane has its state from the start; sync, so that a change reaches it
  // before the code that made it goes on.
  watch(
    [anchor.isAtNewest, isOnScreen],
    ([nearBottom, onScreen]) => chatViewLanes.setLane(lane, chatId, { nearBottom, onScreen }),
    { immediate: true, flush: 'sync' },
  )
  onScopeDispose(() => {
    // Otherwise a scroll just before leaving would still run markNewest afterwards.
    clearTimeout(rest)
    chatViewLanes.releaseLane(lane)
  })

  // A row that shows in part counts: with the lower edge at 800, a top at 799 is in view, one at
  // 800 is not.
  function isLastRowInView(): boolean {
    const last = content.value?.lastElementChild?.lastElementChild
    return Boolean(
      last && scroller.value && rowsInView(scroller.value, content.value!).includes(last),
    )
  }

  /** Why the newest row does not count as read. */
  function obstacle(): string | undefined {
    // The first check that fails gives the reason, so the order decides what is logged.
    if (!placementDone.value) return 'расстановка не кончена'
    if (!isNearBottom.value) return 'не у низа'
    if (hasNewer.value) return 'ниже окна есть строки'
    if (inputs.assemblyMissing) return 'чат ещё собирается'
    if (document.visibilityState === 'hidden') return 'страница не видна'
    if (!document.hasFocus()) return 'окно без фокуса'
    if (!personIsLooking()) return 'приложение не на переднем плане'
    if (!isOnScreen.value) return 'лента не на экране'
    if (!rows.value.length) return 'в окне ленты нет строк'
    return isLastRowInView() ? undefined : 'последняя строка не в кадре'
  }

  function zone(): Zone {
    // The offset is 0 at the bottom and negative above it: -50 is still 'у низа', -300 depends on
    // isNearBottom.
    if (anchor.offset() >= -80) return 'у низа'
    return isNearBottom.value ? 'в полосе' : 'выше'
  }

  let lastZone: Zone | undefined
  function markNewest(): void {
    const present = zone()
    // Coming down from 'выше' lets each reason be logged afresh; moving between the two lower
    // zones does not.
    if (lastZone === 'выше' && present !== 'выше') told.clear()
    lastZone = present
    const reason = obstacle()
    if (!reason) {
      told.clear()
      // Rows that are not drawn are read with those around them.
      return store.markReadUpTo(chatId, orderKeyOf(list.value.at(-1)!), 'низ ленты')
    }
    const key = `${reason}, ${present}`
    if (told.has(key)) return
    told.add(key)
    console.info(
      `[Лента] отметка у низа не поставлена (${key}, ${Math.round(anchor.offset())}, ${lane}, ${chatId})`,
    )
  }

  /** Somebody is back: what waits unread above the view is shown, else the newest row is read. */
  async function lookAgain(): Promise<void> {
    if (!placementDone.value || !isOnScreen.value || chatViewLanes.isCovered()) return
    const top = topPosition(scroller.value, content.value)
    const topIndex = rows.value.findIndex(({ id }) => id === top?.messageId)
    if (!unreadAboveView(rows.value, store.readMarkFor(chatId), topIndex, ownIds.value))
      return markNewest()
    store.reopenChat(chatId)
    await nextTick()
    // toDivider searches the document for the line, hence the tick before it.
    if (dividerIndex.value >= 0) await opening.toDivider()
  }

  watch(
    () =>
      [
        isOnScreen.value && !chatViewLanes.isCovered(),
        placementDone.value,
        isNearBottom.value,
        rows.value.length,
        readCursors.getOpenedAt(chatId),
      ] as const,
    ([isShown], [wasShown]) => {
      if (isShown && !wasShown) void lookAgain()
      else markNewest()
    },
    { flush: 'post' },
  )
  // Visibility and focus are not reactive: the watch above does not notice them change.
  useEventListener(document, 'visibilitychange', () => {
    if (document.visibilityState === 'visible') void lookAgain()
  })
  useEventListener(window, 'focus', () => void lookAgain())

  return {
    isOnScreen,
    markNewest,
    /** To be called at each scroll. */
    onScroll(): void {
      // Each scroll restarts the wait: after scrolls at 0 and 100 ms, marking comes at 250.
      clearTimeout(rest)
      if (isNearBottom.value) rest = setTimeout(markNewest, REST_MS)
    },
  }
}
