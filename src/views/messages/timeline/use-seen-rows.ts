import { useEventListener, whenever } from '@vueuse/core'
import { onMounted, onScopeDispose, shallowRef, watch } from 'vue'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { onBroughtToFront, personIsLooking } from '@/platform/window/window-visibility'
import { orderKeyOf, sentAtOf } from '@/storage/messages/order'
import { isMemberOf } from '@/stores/chat/open-chat-row'
import { screenState } from '@/stores/screen-state'
import { takesReceipt } from '../rules/unread-target'
import {
  isRowInView,
  qualifiesForUnreadHighlight,
  SEEN_SHARE,
  VIEW_THRESHOLDS,
  type ViewportBand,
  visualViewportBand,
} from '../rules/visibility'
import type { Timeline } from './use-timeline'
import type { ScrollAnchor } from './scrolling/use-scroll-anchor'
import type { useTimelineJumps } from './scrolling/use-timeline-jumps'
import { rowMessageId, slotMessageId } from './row-elements'
import type { useMarkRead } from './use-mark-read'
import type { useVirtualTimeline } from './use-virtual-timeline'

/**
 * An unread row stays highlighted for this long before it can count as read. Then the highlight
 * fades.
 */
const UNREAD_ARM_MS = 800
const UNREAD_FADE_MS = 1500
/** Debounce delay after the last scroll event. */
const REST_MS = 150

/**
 * Tracks which rows the user actually sees, sends read receipts for them and advances the read
 * position. One IntersectionObserver serves all rows, and is restarted when the timeline becomes
 * visible again.
 */
export function useSeenRows(
  timeline: Timeline,
  { onScroll, isAtNewest }: Pick<ScrollAnchor, 'onScroll' | 'isAtNewest'>,
  { drawn }: ReturnType<typeof useVirtualTimeline>,
  jumps: ReturnType<typeof useTimelineJumps>,
  { isOnScreen, markReadUpTo, noteSeen, late }: ReturnType<typeof useMarkRead>,
) {
  const { chatId, store, scroller, content, rows, calls, indexOf, ownIds, placementDone } = timeline
  const { chatViewLanes, historyBatches, readCursors } = screenState()
  /** The highlight state of rows that were unread when the chat was opened. */
  const unread = shallowRef<ReadonlyMap<string, 'new' | 'fading'>>(new Map())
  /** The time from which each highlighted row can count as read. */
  const armedAt = new Map<string, number>()
  /** Rows already checked for the unread highlight during this visit. */
  const checked = new Set<string>()
  const reported = new Set<string>()
  const observed = new Set<Element>()
  const timers = new Set<ReturnType<typeof setTimeout>>()
  let observer: IntersectionObserver | undefined

  // The last check is not reactive, so it must come last: a watcher has to have read all the
  // others.
  const canSee = (): boolean =>
    placementDone.value &&
    !jumps.isJumping.value &&
    isOnScreen.value &&
    !chatViewLanes.isCovered() &&
    personIsLooking()

  const isOwn = ({ senderAvatarId }: MessageRow): boolean => ownIds.value.has(senderAvatarId)
  const wantsReceipt = (row: MessageRow): boolean =>
    !reported.has(row.id) && takesReceipt(row, ownIds.value)
  const isNew = (id: string): boolean => unread.value.get(id) === 'new'
  const isLate = (id: string): boolean => late.value.some((each) => each.id === id)
  /** The messages that a row stands for. A call's card stands for all of the call's events. */
  const shownBy = (row: MessageRow): readonly MessageRow[] =>
    calls.value.foldedRows.get(row.id) ?? [row]

  function later(work: () => void, ms: number): void {
    const timer = setTimeout(() => {
      timers.delete(timer)
      work()
    }, ms)
    timers.add(timer)
  }

  /**
   * Highlights unread rows that have not been checked yet. Rows that arrive while the user is
   * watching are skipped.
   */
  function highlightUnread(): void {
    const snapshot = readCursors.getOpenSnapshot(chatId)
    const openedAt = readCursors.getOpenedAt(chatId)
    const isLive = chatViewLanes.isLiveViewing(chatId) && personIsLooking()
    const found: string[] = []
    for (const row of rows.value) {
      if (checked.has(row.id)) continue
      checked.add(row.id)
      const facts = {
        own: isOwn(row),
        snapshot,
        orderKey: orderKeyOf(row),
        openedAt,
        createdAt: sentAtOf(row),
        isLive,
      }
      if (qualifiesForUnreadHighlight(facts)) found.push(row.id)
    }
    if (!found.length) return
    const now = Date.now()
    for (const id of found) armedAt.set(id, now + UNREAD_ARM_MS)
    unread.value = new Map([...unread.value, ...found.map((id) => [id, 'new'] as const)])
    later(() => restartObserver(), UNREAD_ARM_MS)
  }

  /** Returns the order key up to which the chat is read once this row has been seen. */
  function readMarkOf(row: MessageRow): number {
    const next = rows.value[indexOf(row.id) + 1]
    const limit = next ? orderKeyOf(next) : Infinity
    const keys = shownBy(row).map(orderKeyOf)
    return Math.max(orderKeyOf(row), ...keys.filter((key) => key < limit))
  }

  function fade(ids: readonly string[]): void {
    unread.value = new Map([...unread.value, ...ids.map((id) => [id, 'fading'] as const)])
    later(() => {
      unread.value = new Map([...unread.value].filter(([id]) => !ids.includes(id)))
    }, UNREAD_FADE_MS)
  }

  /** Returns the range of the page in which rows show. */
  function visibleBand(): ViewportBand | undefined {
    const band = visualViewportBand()
    const { clipPath, scrollPaddingBottom } = getComputedStyle(scroller.value!)
    // New rows below the view are counted first, and then bring up a jump button.
    const awaitsButton = !isAtNewest.value && !store.ownerUnread(chatId)
    if (!band || (clipPath === 'none' && !awaitsButton)) return band
    // No row shows in the strip of the jump buttons.
    const foot = scroller.value!.getBoundingClientRect().bottom - parseFloat(scrollPaddingBottom)
    return { ...band, bottom: Math.min(band.bottom, foot) }
  }

  function onIntersection(entries: readonly IntersectionObserverEntry[]): void {
    if (!canSee()) return
    const band = visibleBand()
    const visible = entries.filter((entry) => isRowInView(entry, SEEN_SHARE, band))
    const inView = new Set(visible.map(({ target }) => rowMessageId(target)))
    if (!inView.size) return
    const seen = rows.value.filter(({ id }) => inView.has(id))
    // While history is applied, rows only fly past. Those that stay are reported when it ends.
    const shown = historyBatches.isRunning(chatId) ? [] : seen.flatMap(shownBy)
    for (const { id } of shown.filter(wantsReceipt)) {
      reported.add(id)
      store.markMessageSeen(id, chatId)
    }
    noteSeen(
      shown.map(({ id }) => id),
      isNew,
    )
    const now = Date.now()
    const read = seen.filter(({ id }) => isNew(id) && armedAt.get(id)! <= now)
    if (!read.length) return
    markReadUpTo(Math.max(...read.map(readMarkOf)), 'строка в кадре')
    fade(read.map(({ id }) => id))
  }

  /** Observes the drawn rows that still need a read receipt, are still highlighted or came late. */
  function observe(): void {
    if (!observer || !content.value) return
    const wanted = new Set<Element>()
    for (const slot of content.value.children) {
      const row = rows.value[indexOf(slotMessageId(slot))]
      if (row && (shownBy(row).some(wantsReceipt) || isNew(row.id) || isLate(row.id)))
        wanted.add(slot.lastElementChild!)
    }
    for (const element of observed) if (!wanted.has(element)) observer.unobserve(element)
    for (const element of wanted) if (!observed.has(element)) observer.observe(element)
    observed.clear()
    for (const element of wanted) observed.add(element)
  }

  /** Restarts the observer so that it reports all visible rows again. */
  function restartObserver(): void {
    observer?.disconnect()
    observed.clear()
    observe()
  }

  let rest: ReturnType<typeof setTimeout> | undefined
  onScroll(() => {
    clearTimeout(rest)
    rest = setTimeout(restartObserver, REST_MS)
  })
  onMounted(() => {
    const options = { root: scroller.value, threshold: VIEW_THRESHOLDS }
    observer = new IntersectionObserver(onIntersection, options)
    observe()
  })
  watch(
    [() => readCursors.getOpenSnapshot(chatId), () => readCursors.getOpenedAt(chatId)],
    () => {
      checked.clear()
      unread.value = new Map()
      highlightUnread()
    },
    { immediate: true },
  )
  watch(rows, highlightUnread, { flush: 'post' })
  watch([rows, drawn], observe, { flush: 'post' })
  watch(late, restartObserver, { flush: 'post' })
  watch([canSee, () => chatViewLanes.settledTick(chatId)], () => canSee() && restartObserver(), {
    flush: 'post',
  })
  whenever(() => !historyBatches.isRunning(chatId), restartObserver, { flush: 'post' })
  // What the user read before coming back to the chat could not be confirmed then.
  whenever(
    () => {
      const row = store.rowOf(chatId)
      return row && isMemberOf(row)
    },
    () => {
      reported.clear()
      restartObserver()
    },
    { flush: 'post' },
  )
  useEventListener(document, 'visibilitychange', restartObserver)
  useEventListener(window, 'focus', restartObserver)
  onScopeDispose(onBroughtToFront(restartObserver))
  onScopeDispose(() => {
    observer?.disconnect()
    clearTimeout(rest)
    for (const timer of timers) clearTimeout(timer)
  })

  return { unread }
}
