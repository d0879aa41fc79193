import { useEventListener } from '@vueuse/core'
import { onMounted, onScopeDispose, shallowRef, watch } from 'vue'
import type { MessageRow } from '@/chat/lists/list'
import { chatState } from '@/chat/state'
import { personIsLooking } from '@/platform/attention'
import { orderKeyOf } from '@/storage/messages/order'
import { messageKindOf } from '../rules/kinds'
import { isRowInView, qualifiesForUnreadHighlight, VIEW_THRESHOLDS } from '../rules/visibility'
import type { Timeline } from './context'
import type { useJumps } from './jumps'
import { idOf } from './places'
import type { useReading } from './reading'

/** A new row is marked as such for so long before it can count as read, and then fades. */
const UNREAD_ARM_MS = 800
const UNREAD_FADE_MS = 1500

/**
 * Watches which rows somebody really sees. Their authors are told, and the chat is read up to there.
 * One observer serves all rows: what it said while nobody could look is asked for anew.
 */
export function useSeenRows(
  timeline: Timeline,
  jumps: ReturnType<typeof useJumps>,
  { isOnScreen }: ReturnType<typeof useReading>,
) {
  const { chatId, store, scroller, content, rows, ownIds, placementDone } = timeline
  const { chatViewLanes, readCursors } = chatState()
  /** Rows that were unread as the chat was opened. */
  const unread = shallowRef<ReadonlyMap<string, 'new' | 'fading'>>(new Map())
  /** From when on a row can count as read (ms). */
  const armedAt = new Map<string, number>()
  /** Rows that were looked at for being new during this visit. */
  const judged = new Set<string>()
  const reported = new Set<string>()
  const observed = new Set<Element>()
  const timers = new Set<ReturnType<typeof setTimeout>>()
  let observer: IntersectionObserver | undefined

  // Nobody tells of the last one: whoever watches this has to have asked for all others by then.
  const canSee = (): boolean =>
    placementDone.value &&
    !jumps.jumpsInProgress.value &&
    isOnScreen.value &&
    !chatViewLanes.isCovered() &&
    personIsLooking()

  const isOwn = ({ senderAvatarId }: MessageRow): boolean => ownIds.value.has(senderAvatarId)
  const wantsReceipt = (row: MessageRow): boolean =>
    !reported.has(row.id) && !isOwn(row) && !row.isDeleted && messageKindOf(row.type) === 'chat'
  const isNew = (id: string): boolean => unread.value.get(id) === 'new'

  function later(work: () => void, ms: number): void {
    const timer = setTimeout(() => {
      timers.delete(timer)
      work()
    }, ms)
    timers.add(timer)
  }

  /** Rows that came while somebody watched are not new. */
  function judge(): void {
    const snapshot = readCursors.getOpenSnapshot(chatId)
    const openedAt = readCursors.getOpenedAt(chatId)
    const isLive = chatViewLanes.isLiveViewing(chatId)
    const found: string[] = []
    for (const row of rows.value) {
      if (judged.has(row.id)) continue
      judged.add(row.id)
      const { createdAt } = row
      const facts = {
        own: isOwn(row),
        snapshot,
        orderKey: orderKeyOf(row),
        openedAt,
        createdAt,
        isLive,
      }
      if (qualifiesForUnreadHighlight(facts)) found.push(row.id)
    }
    if (!found.length) return
    const now = Date.now()
    for (const id of found) armedAt.set(id, now + UNREAD_ARM_MS)
    unread.value = new Map([...unread.value, ...found.map((id) => [id, 'new'] as const)])
    later(() => observeAnew(), UNREAD_ARM_MS)
  }

  function fade(ids: readonly string[]): void {
    unread.value = new Map([...unread.value, ...ids.map((id) => [id, 'fading'] as const)])
    later(() => {
      unread.value = new Map([...unread.value].filter(([id]) => !ids.includes(id)))
    }, UNREAD_FADE_MS)
  }

  function take(entries: readonly IntersectionObserverEntry[]): void {
    if (!canSee()) return
    const inView = new Set(
      entries.filter((entry) => isRowInView(entry)).map(({ target }) => idOf(target)),
    )
    if (!inView.size) return
    const seen = rows.value.filter(({ id }) => inView.has(id))
    for (const row of seen.filter(wantsReceipt)) {
      reported.add(row.id)
      store.markMessageSeen(row.id, chatId)
    }
    const now = Date.now()
    const read = seen.filter(({ id }) => isNew(id) && armedAt.get(id)! <= now)
    if (!read.length) return
    store.markReadUpTo(chatId, Math.max(...read.map(orderKeyOf)), 'строка в кадре')
    fade(read.map(({ id }) => id))
  }

  /** Watches the rows of which something is still to be told. */
  function observe(): void {
    if (!observer || !content.value) return
    const wanted = new Set<Element>()
    const slots = content.value.children
    for (const [at, row] of rows.value.entries()) {
      const element = (wantsReceipt(row) || isNew(row.id)) && slots[at]?.lastElementChild
      if (element) wanted.add(element)
    }
    for (const element of observed) if (!wanted.has(element)) observer.unobserve(element)
    for (const element of wanted) if (!observed.has(element)) observer.observe(element)
    observed.clear()
    for (const element of wanted) observed.add(element)
  }

  /** Makes the observer say once more what is in view. */
  function observeAnew(): void {
    observer?.disconnect()
    observed.clear()
    observe()
  }

  onMounted(() => {
    const options = { root: scroller.value, threshold: VIEW_THRESHOLDS }
    observer = new IntersectionObserver(take, options)
    observe()
  })
  watch(
    [() => readCursors.getOpenSnapshot(chatId), () => readCursors.getOpenedAt(chatId)],
    () => {
      judged.clear()
      unread.value = new Map()
      judge()
    },
    { immediate: true },
  )
  watch(rows, judge)
  watch(rows, observe, { flush: 'post' })
  watch([canSee, () => chatViewLanes.settledTick(chatId)], () => canSee() && observeAnew(), {
    flush: 'post',
  })
  useEventListener(document, 'visibilitychange', observeAnew)
  useEventListener(window, 'focus', observeAnew)
  onScopeDispose(() => {
    observer?.disconnect()
    for (const timer of timers) clearTimeout(timer)
  })

  return { unread, observeAnew }
}
