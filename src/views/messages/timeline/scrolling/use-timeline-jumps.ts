import { useTimeoutFn } from '@vueuse/core'
import { computed, nextTick, readonly, shallowRef, watch } from 'vue'
import type { JumpTarget } from '@/stores/jump-requests'
import { isDeepEqual } from '@/base/is-deep-equal'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { finishChatOpenTiming } from '@/stores/timing'
import { sentAtOf } from '@/storage/messages/order'
import {
  type FeedIntent,
  type FeedOutcome,
  logFeedIntent,
  type RowPosition,
} from '@/stores/feed-intent'
import { screenState } from '@/stores/screen-state'
import { previousDayStart } from '../../rules/days'
import type { ScrollAnchor } from './use-scroll-anchor'
import type { Timeline } from '../use-timeline'
import type { useTimelineWindowLoader } from '../use-timeline-window-loader'
import { offsetFromTop, findRow, findSlot, topRowPosition } from '../row-elements'
import { type FloatingLabelsState, LABELS_HEIGHT } from '../floating/use-floating-labels'
import type { useGlides } from './use-glides'
import type { useVirtualTimeline } from '../use-virtual-timeline'

/** Jumps longer than this many viewport heights are not animated. */
const SMOOTH_SCREENS = 3
/** Drawing the rows around a target replaces estimated heights, so placing it takes several passes. */
const PLACING_PASSES = 4
const ROWS_BELOW = 25
const GROWTHS = 3
const GROWTH_MS = 1500
/** The view rests at the newest row once nothing has been loaded there for this long. */
const REST_MS = 1000

export interface TimelineJumpsDeps {
  anchor: ScrollAnchor
  loader: ReturnType<typeof useTimelineWindowLoader>
  virtual: ReturnType<typeof useVirtualTimeline>
  glides: ReturnType<typeof useGlides>
  labels: FloatingLabelsState
}

/** Where a row should go: which of its elements to align, and how far below the top edge. */
interface Placement {
  find: () => Element | undefined
  offset: (element: Element) => number
  smooth?: boolean | undefined
}

/** Scrolls the timeline to a message or to the bottom, and back to where a jump started. */
export function useTimelineJumps(timeline: Timeline, deps: TimelineJumpsDeps) {
  const { chatId, scroller, content, rows, indexOf, hasOlder, hasNewer, topInset } = timeline
  const { anchor, loader, virtual, glides, labels } = deps
  const { chatViewLanes } = screenState()
  /** Stack of the positions where jumps started. */
  const returns = shallowRef<readonly (RowPosition | 'bottom')[]>([])
  const highlightedRowId = shallowRef<string>()
  const jumpCount = shallowRef(0)
  /**
   * Whether the user has asked for the newest row and the view does not rest there yet. Until then
   * it follows even a burst, the end of which may be stored but not shown.
   */
  const goingToBottom = shallowRef(false)
  const rest = useTimeoutFn(() => (goingToBottom.value = false), REST_MS, { immediate: false })
  /** Incremented by each scroll action, which cancels earlier ones. */
  let generation = 0

  /** Returns the current scroll position, or undefined at the newest message. */
  const positionToRemember = (): RowPosition | undefined =>
    anchor.isAtNewest.value ? undefined : topRowPosition(scroller.value, content.value)

  function settled(): void {
    anchor.settle()
    labels.track()
    chatViewLanes.noteSettled(chatId)
    finishChatOpenTiming(chatId, 'settled')
  }

  const forgetReturns = (): void => void (returns.value = [])

  anchor.onScroll((isForeign) => {
    // Once the user has scrolled back to the newest row, the return positions are obsolete.
    if (isForeign && anchor.isAtNewest.value && !jumpCount.value) forgetReturns()
  })

  // The window grows in steps, and shows no rows until it has reached those that are on screen.
  watch([rows, () => timeline.store.windowOf(chatId)?.timelineWindow.value], () => {
    if (!rest.isPending.value || jumpCount.value) return
    // More has arrived than the window holds, so that it ends before the newest row.
    if (hasNewer.value) void toNewest()
    else if (!loader.loadingOlder.value) rest.start()
  })

  /** Ends all earlier movements, and returns the generation of the one that begins. */
  function beginScroll(): number {
    glides.finishGlides()
    labels.hide()
    return stopScroll()
  }

  function stopScroll(): number {
    rest.stop()
    goingToBottom.value = false
    return ++generation
  }

  /** Scrolls at once. Returns whether other rows will be drawn as a result. */
  function scrollBy(distance: number): boolean {
    anchor.scrollBy(distance)
    anchor.settle()
    return virtual.recalculate()
  }

  /** Scrolls a loaded row into place. Returns false if it is missing or a newer scroll took over. */
  async function place(messageId: string, { find, offset, smooth }: Placement): Promise<boolean> {
    const own = beginScroll()
    const distance = (): number => {
      const target = scroller.value && find()
      return target ? offsetFromTop(scroller.value!, target) - offset(target) : 0
    }
    virtual.reveal(messageId)
    await nextTick()
    if (own !== generation || !find()) return false
    if (smooth && !(await glide(distance))) return false
    for (let pass = 0; pass < PLACING_PASSES && scrollBy(distance()); pass++) {
      await nextTick()
      if (own !== generation) return false
    }
    virtual.reveal(undefined)
    settled()
    return true
  }

  const placeRow = (messageId: string, offset: number, smooth?: boolean): Promise<boolean> =>
    place(messageId, {
      find: () => findRow(content.value, messageId),
      offset: () => offset,
      smooth,
    })

  /** Scrolls a row's slot, or the element that `find` returns, to just below the pinned bar. */
  const placeAtTop = (messageId: string, find = () => findSlot(content.value, messageId)) =>
    place(messageId, { find, offset: () => topInset.value })

  /** Scrolls smoothly unless the distance is too long. Returns false if another scroll took over. */
  async function glide(distance: () => number): Promise<boolean> {
    const length = Math.abs(distance())
    const isWorthIt = length >= 1 && length <= SMOOTH_SCREENS * (scroller.value?.clientHeight ?? 0)
    return !isWorthIt || glides.glideTo(distance, scrollBy)
  }

  async function ensureRowLoaded(messageId: string): Promise<boolean> {
    if (!(await loader.jumpToMessage(messageId))) return false
    await nextTick()
    return true
  }

  /**
   * Whether the target was already loaded. After the window was replaced, there is nothing to
   * animate across.
   */
  const wasAlreadyLoaded = (): boolean => loader.lastRequestWin() === undefined

  function log(intent: FeedIntent, outcome: FeedOutcome): void {
    const win = loader.lastRequestWin()
    if (win !== undefined) logFeedIntent(win, intent, outcome)
  }

  /**
   * Loads a message, or the first one at or after a time, and centres it. Returns false if there is
   * no such message on this device or a newer scroll took over.
   */
  async function jumpTo(target: JumpTarget, { smooth = true } = {}): Promise<boolean> {
    jumpCount.value++
    try {
      const origin = positionToRemember() ?? 'bottom'
      const messageId = await loadTarget(target)
      const isPlaced = messageId && (await centre(messageId, smooth && wasAlreadyLoaded()))
      const intent = { kind: 'at', messageId: messageId ?? '', offset: 0 } as const
      if (!isPlaced) {
        log(intent, { kind: 'missed', reason: messageId ? 'not-rendered' : 'not-in-window' })
        return false
      }
      log(intent, { kind: 'done' })
      // A jump that left the view where it was has no origin to return to.
      if (!isDeepEqual(origin, positionToRemember() ?? 'bottom'))
        returns.value = [...returns.value, origin]
      await highlightRow(messageId)
      return true
    } catch (error) {
      console.warn('[Лента] переход к сообщению не вышел: остаёмся на месте', error)
      return false
    } finally {
      jumpCount.value--
    }
  }

  const jumpToMessage = (messageId: string): Promise<boolean> => jumpTo({ messageId })

  /** Returns the id of the target's row once that is loaded, or undefined if there is none. */
  async function loadTarget(target: JumpTarget): Promise<string | undefined> {
    if ('micros' in target) return loader.jumpToTime(target.micros)
    return (await loader.jumpToMessage(target.messageId)) ? target.messageId : undefined
  }

  const centre = (messageId: string, smooth: boolean): Promise<boolean> =>
    place(messageId, { find: () => findRow(content.value, messageId), offset: centred, smooth })

  /** Returns the offset that centres an element. A tall one starts below the floating labels. */
  function centred(element: Element): number {
    const spare = (scroller.value?.clientHeight ?? 0) - element.getBoundingClientRect().height
    return Math.max(topInset.value + LABELS_HEIGHT, Math.round(spare / 2))
  }

  /** Scrolls to the first row of the nearest day before that of the top row. */
  async function jumpToPreviousDay(): Promise<void> {
    labels.track()
    let from = labels.topRow.value
    if (!from) return
    const own = generation
    const dayStart = () => previousDayStart(rows.value, indexOf(from?.id))
    jumpCount.value++
    try {
      const loadsOwnDay = dayStart() < 0 && hasOlder.value
      if (loadsOwnDay) from = await loadDayOf(from)
      let target = rows.value[dayStart()] ?? (loadsOwnDay ? from : undefined)
      // A day that begins with the first loaded row may have earlier rows.
      if (target && dayStart() === 0 && hasOlder.value) target = await loadDayOf(target)
      if (target && own === generation) await placeAtTop(target.id)
    } finally {
      jumpCount.value--
    }
  }

  /** Loads the rows around the start of a row's day, and returns the first row of that day. */
  async function loadDayOf(row: MessageRow): Promise<MessageRow | undefined> {
    const firstId = await loader.jumpToTime(new Date(sentAtOf(row)).setHours(0, 0, 0, 0) * 1000)
    return rows.value[indexOf(firstId)]
  }

  /** Highlights a row, restarting the animation if it is already highlighted. */
  async function highlightRow(messageId: string): Promise<void> {
    if (highlightedRowId.value === messageId) {
      highlightedRowId.value = undefined
      await nextTick()
    }
    highlightedRowId.value = messageId
  }

  async function revealMessage(messageId: string, fileId?: string): Promise<boolean> {
    const row = () => findRow(content.value, messageId)
    const file = () =>
      (fileId && row()?.querySelector(`[data-file-id="${CSS.escape(fileId)}"]`)) || undefined
    if (isFullyVisible(file() ?? row())) return true
    if (!file() && !(await jumpToMessage(messageId))) return false
    if (!file() || isFullyVisible(file())) return true
    const isTall = row()!.clientHeight > (scroller.value?.clientHeight ?? 0)
    return isTall ? place(messageId, { find: file, offset: centred }) : jumpToMessage(messageId)
  }

  function isFullyVisible(element: Element | undefined): boolean {
    const [box, viewport] = [element, scroller.value].map((each) => each?.getBoundingClientRect())
    if (!box || !viewport) return false
    return box.top >= viewport.top + topInset.value && box.bottom <= viewport.bottom
  }

  function scrollToBottom(): void {
    beginScroll()
    if (!hasNewer.value) forgetReturns()
    scrollBy(-anchor.offset())
    settled()
  }

  function restAtNewest(): void {
    scrollToBottom()
    goingToBottom.value = true
    rest.start()
  }

  /** Returns to where the last jump started, or else to the newest row. */
  async function backToLatest(): Promise<void> {
    const last = returns.value.at(-1)
    if (last) returns.value = returns.value.slice(0, -1)
    if (last === 'bottom' && !hasNewer.value) return restAtNewest()
    if (!last || last === 'bottom') return toNewest()
    jumpCount.value++
    try {
      if (await ensureRowLoaded(last.messageId))
        await placeRow(last.messageId, last.offset, wasAlreadyLoaded())
    } finally {
      jumpCount.value--
    }
  }

  /**
   * Whether the newest row is not loaded, or may be replaced by the rows for which the opening or a jump
   * still waits.
   */
  const mayLackNewest = (): boolean =>
    hasNewer.value || !timeline.placementDone.value || jumpCount.value > 0

  /** Goes to the newest row, which may have to be loaded. */
  async function toNewest(): Promise<void> {
    let isCut = mayLackNewest()
    jumpCount.value++
    try {
      const own = beginScroll()
      goingToBottom.value = true
      if (!isCut) {
        const isNewestHeld = loader.isNewestHeld()
        await glide(() => -anchor.offset())
        isCut = hasNewer.value || !(await isNewestHeld)
      }
      if (own !== generation) return
      if (isCut) {
        const isThere = await loader.jumpToLatest()
        await nextTick()
        if (isThere) log({ kind: 'bottom' }, { kind: 'done' })
      }
      if (own === generation) restAtNewest()
    } finally {
      jumpCount.value--
    }
  }

  /** Loads enough rows below a message for it to be scrolled to the top of the viewport. */
  async function ensureRowsBelow(messageId: string): Promise<void> {
    for (let pass = 0; pass < GROWTHS && hasNewer.value; pass++) {
      const at = indexOf(messageId)
      if (at < 0 || rows.value.length - 1 - at >= ROWS_BELOW) return
      if (!(await loader.grow(GROWTH_MS))) return
      await nextTick()
    }
  }

  return {
    /** Whether `backToLatest` goes back to where a jump started. */
    hasReturns: computed(() => returns.value.length > 0),
    forgetReturns,
    highlightedRowId: readonly(highlightedRowId),
    endHighlight: () => void (highlightedRowId.value = undefined),
    isJumping: computed(() => jumpCount.value > 0),
    goingToBottom: readonly(goingToBottom),
    generation: () => generation,
    /** Call when the user scrolls. Cancels any programmatic scroll. */
    yieldToUser(): void {
      timeline.notePersonScroll()
      stopScroll()
    },
    positionToRemember,
    settled,
    placeAtTop,
    placeRow,
    ensureRowLoaded,
    ensureRowsBelow,
    jumpTo,
    jumpToMessage,
    jumpToPreviousDay,
    revealMessage,
    scrollToBottom,
    mayLackNewest,
    toNewest,
    backToLatest,
  }
}
