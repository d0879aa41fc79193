import { useEventListener } from '@vueuse/core'
import { computed, nextTick, onScopeDispose, watch } from 'vue'
import { onBroughtToFront, personIsLooking } from '@/platform/window/window-visibility'
import { orderKeyOf } from '@/storage/messages/order'
import { latestOrderKey } from '@/storage/messages/relay-clock'
import type { LateMessage } from '@/storage/schema'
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

const NONE: readonly LateMessage[] = []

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

  /** Returns the index of the first row in view, or -1. */
  const topRowIndex = (): number =>
    timeline.indexOf(topRowPosition(scroller.value, content.value)?.messageId)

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

  /**
   * Messages that have been in view and, once the first late message was, the other late ones. They count
   * as read when the user has read that far.
   */
  const passed = new Set<string>()
  // What comes into the view at the end of the chat may be pushed out by newer messages before it is drawn, or
  // before it is known to be late. Only the last that fit into the view count as passed: after an outage, many more
  // can come at once, and nobody has seen those.
  watch(
    rows,
    (now, before) => {
      if (!placementDone.value || !anchor.isAtNewest.value || !isOnScreen.value) return
      if (chatViewLanes.isCovered() || !personIsLooking()) return
      // The page still shows the rows before the change.
      const top = topRowIndex()
      if (top < 0) return
      const shownCount = before.length - before.findIndex(({ id }) => id === now[top]!.id)
      const others = now.slice(top).filter((row) => !ownIds.value.has(row.senderAvatarId))
      for (const { id } of others.slice(-shownCount)) passed.add(id)
    },
    { flush: 'pre' },
  )
  /** The first late message that waited above the view when the user last read below it. */
  let leftAbove: string | undefined
  // The list shows that something is unread. A user who opens the chat again from there wants to see it.
  watch(
    () => readCursors.getOpenedAt(chatId),
    () => (leftAbove = undefined),
    { flush: 'sync' },
  )

  /** Messages that cannot be seen, such as unreadable ones. The timeline may have left them since. */
  const unseeable = new Set<string>()

  /** The messages that have come late, oldest first, without those that cannot be seen. */
  const late = computed<readonly LateMessage[]>(() => {
    // The cursor is not reactive itself.
    readCursors.getVersion(chatId)
    const stored = readCursors.getCursor(chatId)?.late
    if (!stored) return NONE
    for (const row of list.value) {
      const isSeeable = takesReceipt(row, ownIds.value) && timeline.indexOf(row.id) >= 0
      unseeable[isSeeable ? 'delete' : 'add'](row.id)
    }
    return stored.filter(({ id }) => !unseeable.has(id)).toSorted((a, b) => a.pos - b.pos)
  })

  /**
   * Marks as read up to an order key. Messages that came late may have taken their place far above the
   * view. Until the user has been at the first of them, only those count as read that were in view.
   */
  function markReadUpTo(key: number, source: string): void {
    const above = late.value.filter(({ pos }) => pos <= key)
    const read = above.filter(({ id }) => passed.has(id))
    leftAbove = above.find(({ id }) => !passed.has(id))?.id
    // Those that cannot be seen count as read with the last of the others. Others may come late before the
    // mark is stored, and stay unread.
    const stored = readCursors.getCursor(chatId)?.late ?? NONE
    const lateRead = read.length < late.value.length ? read : stored
    store.markReadUpTo(
      chatId,
      key,
      source,
      lateRead.map(({ id }) => id),
    )
  }

  /**
   * Must be called with the messages in view. Those that came late count as read, except for any that are
   * still highlighted.
   */
  function noteSeen(
    messageIds: readonly string[],
    isHighlighted: (messageId: string) => boolean,
  ): void {
    for (const id of messageIds) passed.add(id)
    const seen = late.value.filter(({ id }) => messageIds.includes(id))
    if (seen.length && seen[0] === late.value[0]) for (const { id } of late.value) passed.add(id)
    const last = seen.findLast(({ id }) => !isHighlighted(id))
    if (last) markReadUpTo(last.pos, 'строка в кадре')
  }

  let lastZone: Zone | undefined
  function markNewest(): void {
    const present = zone()
    if (lastZone === 'выше' && present !== 'выше') logged.clear()
    lastZone = present
    const reason = obstacle()
    if (!reason) {
      logged.clear()
      // Use `list` rather than `rows`, so that hidden rows are marked as read too. A row from the future
      // cannot be: the present would count instead, and each new mark would lead to the next one.
      // The answer to such a row stands below it, so the last of the others need not be the newest.
      const latest = latestOrderKey(chatId)
      const keys = list.value.map(orderKeyOf).filter((key) => key <= latest)
      // "Jump to unread" does not lead to a late message of which a part is in view.
      const topIndex = topRowIndex()
      for (const { id } of late.value) if (timeline.indexOf(id) >= topIndex) passed.add(id)
      if (keys.length) markReadUpTo(Math.max(...keys), 'низ ленты')
      return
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

  /** Returns the first message that came late, if it lies above the loaded rows. */
  function lateAboveRows(): LateMessage | undefined {
    const [[oldest], [first]] = [rows.value, late.value]
    return oldest && first && hasOlder.value && first.pos < orderKeyOf(oldest) ? first : undefined
  }

  /** Whether the user comes back by sending something, and so wants to see that at the end of the chat. */
  let hasJustSent = false
  function noteSending(): void {
    hasJustSent = true
    void nextTick(() => (hasJustSent = false))
  }

  /** The newest row when the chat was opened, if the menu from which that was done still covers it. */
  let openedUnderMenu: string | undefined
  /** The visit in which the timeline was covered. Choosing the chat again in the list begins another one. */
  let coveredVisit: number | undefined

  /**
   * Called when the user returns. Scrolls to unread messages above the view, or else marks the
   * newest row as read.
   */
  async function onUserReturned(): Promise<void> {
    if (!placementDone.value || !isOnScreen.value || chatViewLanes.isCovered()) return
    const hasJustOpened = openedUnderMenu !== undefined && openedUnderMenu === list.value.at(-1)?.id
    openedUnderMenu = undefined
    const isChosenAgain = coveredVisit !== undefined && coveredVisit !== store.visitOf(chatId)
    coveredVisit = undefined
    if (hasJustSent || hasJustOpened) return markOncePainted()
    const topIndex = topRowIndex()
    // Late messages interrupt nobody who has read on below them: "Jump to unread" leads there.
    const isLeft = timeline.indexOf(leftAbove) >= 0 && leftAbove === late.value[0]?.id
    const mark = isLeft ? readCursors.position(chatId) : store.readMarkFor(chatId)
    const above = lateAboveRows()
    const isAboveUnread = above && mark < above.pos
    if (!isAboveUnread && !unreadAboveView(rows.value, mark, topIndex, ownIds.value)) {
      // The view does not follow a burst, so its messages may all be below. Of others, the first can be cut off.
      if (isChosenAgain) await opening.toDivider()
      return markOncePainted()
    }
    // Until the view has scrolled up, the newest row is still in it.
    anchor.leaveBottom()
    store.reopenChat(chatId)
    if (isAboveUnread) return void requestTimeJump(chatId, above.pos)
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
    ([isShown, isPlaced, , newest], [wasShown, wasPlaced]) => {
      const isOpening = isPlaced && !wasPlaced
      if (isOpening && !isShown) openedUnderMenu = newest
      if (wasShown && !isShown) coveredVisit = store.visitOf(chatId)
      if (isShown && !wasShown && !isOpening) void onUserReturned()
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

  return { isOnScreen, markReadUpTo, noteSeen, noteSending, late, lateAboveRows }
}
