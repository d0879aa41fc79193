import { useEventListener } from '@vueuse/core'
import { nextTick, onScopeDispose, watch } from 'vue'
import { onBroughtToFront, personIsLooking } from '@/platform/window/window-visibility'
import { orderKeyOf } from '@/storage/messages/order'
import { requestTimeJump } from '@/stores/jump-requests'
import { screenState } from '@/stores/screen-state'
import { unreadAboveView } from '../rules/initial-position'
import { takesReceipt } from '../rules/unread-target'
import { rowVisibleShare, SEEN_SHARE } from '../rules/visibility'
import { NEAR_BOTTOM, type ScrollAnchor } from './scrolling/use-scroll-anchor'
import type { Timeline } from './use-timeline'
import type { useInitialScroll } from './scrolling/use-initial-scroll'
import { findRow, topRowPosition } from './row-elements'
import { useOnScreen } from './use-on-screen'

/** Debounce delay after the last scroll event. */
const REST_MS = 150

type Zone = 'у низа' | 'в полосе' | 'выше'

/** Advances the chat's read position when the user can actually see the newest row. */
export function useMarkRead(
  timeline: Timeline,
  anchor: ScrollAnchor,
  opening: ReturnType<typeof useInitialScroll>,
) {
  const { chatId, inputs, store, scroller, content, list, rows, ownIds } = timeline
  const { hasOlder, hasNewer, dividerIndex, placementDone } = timeline
  const { isNearBottom } = anchor
  const { chatViewLanes, readCursors } = screenState()
  const isOnScreen = useOnScreen(timeline)
  const lane = chatViewLanes.claimLane()
  chatViewLanes.setFirstVisibleGetter(
    lane,
    () => topRowPosition(scroller.value, content.value)?.messageId,
  )
  /** The reasons for not marking as read that have already been logged. */
  const logged = new Set<string>()
  let rest: ReturnType<typeof setTimeout> | undefined
  let frame = 0

  watch(
    [anchor.isAtNewest, isOnScreen],
    ([nearBottom, onScreen]) => chatViewLanes.setLane(lane, chatId, { nearBottom, onScreen }),
    { immediate: true, flush: 'sync' },
  )
  onScopeDispose(() => {
    clearTimeout(rest)
    cancelAnimationFrame(frame)
    chatViewLanes.releaseLane(lane)
  })

  /** Near the bottom, all but the newest row's upper edge can still be hidden. */
  function isLastRowInView(): boolean {
    const last = findRow(content.value, rows.value.at(-1)?.id ?? '')
    if (!last || !scroller.value) return false
    const viewport = scroller.value.getBoundingClientRect()
    const { top, bottom, height: elementHeight } = last.getBoundingClientRect()
    const intersectionHeight = Math.min(bottom, viewport.bottom) - Math.max(top, viewport.top)
    const heights = { elementHeight, rootHeight: viewport.height, intersectionHeight }
    return rowVisibleShare(heights) >= SEEN_SHARE
  }

  /** Returns why the newest row can't be marked as read (for the log), or undefined if it can. */
  function obstacle(): string | undefined {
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
    if (anchor.offset() >= -NEAR_BOTTOM) return 'у низа'
    return isNearBottom.value ? 'в полосе' : 'выше'
  }

  /** Messages that have been in view. */
  const seen = new Set<string>()
  /** The first late message that waited above the view when the user last read below it. */
  let leftAbove: string | undefined

  /** Messages that cannot be seen, such as unreadable ones. The timeline may have left them since. */
  const unseeable = new Set<string>()

  /** Returns the ids of the messages that have come late, without those that cannot be seen. */
  function lateIds(): string[] {
    const { late } = readCursors.getCursor(chatId) ?? {}
    if (!late) return []
    for (const row of list.value) {
      const isSeeable = takesReceipt(row, ownIds.value) && timeline.indexOf(row.id) >= 0
      unseeable[isSeeable ? 'delete' : 'add'](row.id)
    }
    const seeable = late.filter(({ id }) => !unseeable.has(id))
    return seeable.toSorted((a, b) => a.pos - b.pos).map(({ id }) => id)
  }

  /**
   * Marks as read up to an order key. Messages that came late may have taken their place far above the
   * view. Until the user has been at the first of them, only those count as read that were in view.
   */
  function markReadUpTo(key: number, source: string): void {
    const late = lateIds()
    const [first] = late
    leftAbove = first !== undefined && !seen.has(first) ? first : undefined
    const lateRead = leftAbove === undefined ? undefined : late.filter((id) => seen.has(id))
    store.markReadUpTo(chatId, key, source, lateRead)
  }

  /** Must be called when a message comes into view, and again once it `isRead`, if that is later. */
  function noteSeen(messageId: string, isRead: boolean): void {
    seen.add(messageId)
    const late = lateIds()
    if (!isRead || !late.includes(messageId)) return
    // The user has gone up to the first of them, and reads on from there.
    if (seen.has(late[0]!) && !seen.has(late.at(-1)!)) return
    markReadUpTo(readCursors.lateMessages(chatId)!.to, 'строка в кадре')
  }

  let lastZone: Zone | undefined
  function markNewest(): void {
    const present = zone()
    if (lastZone === 'выше' && present !== 'выше') logged.clear()
    lastZone = present
    const reason = obstacle()
    if (!reason) {
      logged.clear()
      // Use `list` rather than `rows`, so that hidden rows are marked as read too.
      return markReadUpTo(orderKeyOf(list.value.at(-1)!), 'низ ленты')
    }
    const key = `${reason}, ${present}`
    if (logged.has(key)) return
    logged.add(key)
    console.info(
      `[Лента] отметка у низа не поставлена (${key}, ${Math.round(anchor.offset())}, ${lane}, ${chatId})`,
    )
  }

  /**
   * Marks the newest row as read after the next frame, which is also when its receipt goes out. The user
   * may leave the chat before they have seen it.
   */
  function markOncePainted(): void {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      clearTimeout(rest)
      rest = setTimeout(markNewest)
    })
  }

  /** Returns the order key of the first unread message that came late, if its row is not loaded. */
  function lateAboveRows(mark: number): number | undefined {
    const [oldest] = rows.value
    const { from = 0 } = readCursors.lateMessages(chatId) ?? {}
    return oldest && hasOlder.value && mark < from && from < orderKeyOf(oldest) ? from : undefined
  }

  /**
   * Called when the user returns. Scrolls to unread messages above the view, or else marks the
   * newest row as read.
   */
  async function onUserReturned(): Promise<void> {
    if (!placementDone.value || !isOnScreen.value || chatViewLanes.isCovered()) return
    const top = topRowPosition(scroller.value, content.value)
    const topIndex = timeline.indexOf(top?.messageId)
    // Late messages interrupt nobody who has read on below them: "Jump to unread" leads there.
    const isLeft = timeline.indexOf(leftAbove) >= 0 && leftAbove === lateIds()[0]
    const mark = isLeft ? readCursors.position(chatId) : store.readMarkFor(chatId)
    const late = lateAboveRows(mark)
    if (!late && !unreadAboveView(rows.value, mark, topIndex, ownIds.value))
      return markOncePainted()
    // Until the view has scrolled up, the newest row is still in it.
    anchor.leaveBottom()
    store.reopenChat(chatId)
    if (late) return void requestTimeJump(chatId, late)
    await nextTick()
    if (dividerIndex.value >= 0) await opening.toDivider()
  }

  watch(
    () =>
      [
        isOnScreen.value && !chatViewLanes.isCovered(),
        placementDone.value,
        isNearBottom.value,
        list.value.at(-1)?.id,
        list.value.length,
        readCursors.getOpenedAt(chatId),
        readCursors.getVersion(chatId),
      ] as const,
    ([isShown], [wasShown]) => {
      if (isShown && !wasShown) void onUserReturned()
      else markOncePainted()
    },
    { flush: 'post' },
  )
  useEventListener(document, 'visibilitychange', () => {
    if (document.visibilityState === 'visible') void onUserReturned()
  })
  useEventListener(window, 'focus', () => void onUserReturned())
  onScopeDispose(onBroughtToFront(() => void onUserReturned()))

  anchor.onScroll(() => {
    clearTimeout(rest)
    if (isNearBottom.value) rest = setTimeout(markNewest, REST_MS)
  })

  return { isOnScreen, markReadUpTo, noteSeen }
}
