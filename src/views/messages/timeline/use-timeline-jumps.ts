import { nextTick, shallowRef } from 'vue'
import { chatState } from '@/chat/chat-state'
import type { JumpTarget } from '@/stores/jump-requests'
import { finishChatOpenTiming } from '@/stores/timing'
import {
  type FeedIntent,
  type FeedOutcome,
  logFeedIntent,
  type RowPosition,
} from '@/stores/feed-intent'
import type { useScrollAnchor } from './use-scroll-anchor'
import type { Timeline } from './use-timeline'
import type { useTimelineWindowLoader } from './use-timeline-window-loader'
import { offsetFromTop, findRow, topRowPosition } from './row-elements'

/** Jumps longer than this many viewport heights are not animated. */
const SMOOTH_SCREENS = 3
const SMOOTH_MS = 1200
const ROWS_BELOW = 25
const GROWTHS = 3
const GROWTH_MS = 1500

export interface JumpOptions {
  highlight?: boolean
  smooth?: boolean
}

/** Scrolls the timeline to a message or to the bottom, and back to where a jump started. */
export function useTimelineJumps(
  timeline: Timeline,
  anchor: ReturnType<typeof useScrollAnchor>,
  loader: ReturnType<typeof useTimelineWindowLoader>,
) {
  const { chatId, scroller, content, rows, hasNewer } = timeline
  const { chatViewLanes } = chatState()
  /** Stack of the positions where jumps started. */
  const returns = shallowRef<readonly (RowPosition | 'bottom')[]>([])
  const highlightedRowId = shallowRef<string>()
  const jumpsInProgress = shallowRef(0)
  const goingToBottom = shallowRef(false)
  /** Incremented by each scroll action, which cancels earlier ones. */
  let generation = 0

  /** Returns the current scroll position, or undefined at the newest message. */
  const positionToRemember = (): RowPosition | undefined =>
    anchor.isAtNewest.value ? undefined : topRowPosition(scroller.value, content.value)

  function settled(): void {
    anchor.settle()
    chatViewLanes.noteSettled(chatId)
    finishChatOpenTiming(chatId, 'settled')
  }

  /**
   * Scrolls an element to `offset` pixels below the top edge. Returns false if it is missing or a
   * newer scroll took over.
   */
  async function place(
    find: () => Element | undefined,
    offset: number,
    smooth = false,
  ): Promise<boolean> {
    const own = ++generation
    goingToBottom.value = false
    const distance = () => {
      const target = scroller.value && find()
      return target ? offsetFromTop(scroller.value!, target) - offset : undefined
    }
    const first = distance()
    if (first === undefined) return false
    if (smooth && !(await glide(first, own))) return false
    const left = distance()
    if (left === undefined) return false
    anchor.scrollBy(left)
    settled()
    return true
  }

  const placeRow = (messageId: string, offset: number, smooth?: boolean): Promise<boolean> =>
    place(() => findRow(content.value, messageId), offset, smooth)

  /**
   * Scrolls smoothly unless the distance is too long. Returns false if a newer scroll took over.
   */
  async function glide(distance: number, own: number): Promise<boolean> {
    const { clientHeight = 0 } = scroller.value ?? {}
    if (Math.abs(distance) < 1 || Math.abs(distance) > SMOOTH_SCREENS * clientHeight) return true
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return true
    const end = anchor.move()
    scroller.value?.scrollBy({ top: distance, behavior: 'smooth' })
    await untilStill(anchor.offset, () => own !== generation)
    end()
    return own === generation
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
   * Loads a message if needed and scrolls to it. Returns false if it is not on this device or a
   * newer scroll took over.
   */
  async function jumpTo(target: JumpTarget, options: JumpOptions = {}): Promise<boolean> {
    const { highlight = true, smooth = true } = options
    const before = returns.value
    jumpsInProgress.value++
    try {
      const origin = positionToRemember() ?? 'bottom'
      const messageId =
        'micros' in target ? await loader.jumpToTime(target.micros) : target.messageId
      if (!messageId) return false
      const isHere = await ensureRowLoaded(messageId)
      const row = isHere && findRow(content.value, messageId)
      const intent = { kind: 'at', messageId, offset: row ? centred(row) : 0 } as const
      if (!row) {
        log(intent, { kind: 'missed', reason: isHere ? 'not-rendered' : 'not-in-window' })
        return false
      }
      returns.value = [...before, origin]
      if (!(await placeRow(messageId, intent.offset, smooth && wasAlreadyLoaded()))) {
        returns.value = before
        log(intent, { kind: 'missed', reason: 'not-rendered' })
        return false
      }
      log(intent, { kind: 'done' })
      if (highlight) await highlightRow(messageId)
      return true
    } catch (error) {
      returns.value = before
      console.warn('[Лента] переход к сообщению не вышел: остаёмся на месте', error)
      return false
    } finally {
      jumpsInProgress.value--
    }
  }

  const jumpToMessage = (messageId: string): Promise<boolean> => jumpTo({ messageId })

  const centred = (row: Element): number => {
    const spare = (scroller.value?.clientHeight ?? 0) - row.getBoundingClientRect().height
    return Math.max(0, Math.round(spare / 2))
  }

  /** Highlights a row, restarting the animation if it is already highlighted. */
  async function highlightRow(messageId: string): Promise<void> {
    if (highlightedRowId.value === messageId) {
      highlightedRowId.value = undefined
      await nextTick()
    }
    highlightedRowId.value = messageId
  }

  /** Jumps to a message unless it is already fully visible. */
  async function revealMessage(messageId: string): Promise<boolean> {
    const row = findRow(content.value, messageId)?.getBoundingClientRect()
    const frame = scroller.value?.getBoundingClientRect()
    if (row && frame && row.top >= frame.top && row.bottom <= frame.bottom) return true
    return jumpToMessage(messageId)
  }

  function scrollToBottom(): void {
    generation++
    goingToBottom.value = false
    if (!hasNewer.value) returns.value = []
    anchor.scrollBy(-anchor.offset())
    settled()
  }

  /** Returns to where the last jump started, or else to the newest row. */
  async function backToLatest(): Promise<void> {
    const last = returns.value.at(-1)
    if (last) returns.value = returns.value.slice(0, -1)
    if (last === 'bottom' && !hasNewer.value) return scrollToBottom()
    jumpsInProgress.value++
    try {
      if (last && last !== 'bottom') {
        if (await ensureRowLoaded(last.messageId))
          await placeRow(last.messageId, last.offset, wasAlreadyLoaded())
        return
      }
      const own = ++generation
      goingToBottom.value = true
      if (hasNewer.value) {
        const isThere = await loader.jumpToLatest()
        await nextTick()
        if (isThere) log({ kind: 'bottom' }, { kind: 'done' })
      } else await glide(-anchor.offset(), own)
      if (own === generation) scrollToBottom()
    } finally {
      jumpsInProgress.value--
    }
  }

  /** Loads enough rows below a message for it to be scrolled to the top of the viewport. */
  async function ensureRowsBelow(messageId: string): Promise<void> {
    for (let pass = 0; pass < GROWTHS && hasNewer.value; pass++) {
      const at = rows.value.findIndex(({ id }) => id === messageId)
      if (at < 0 || rows.value.length - 1 - at >= ROWS_BELOW) return
      if (!(await loader.grow(GROWTH_MS))) return
      await nextTick()
    }
  }

  return {
    returns,
    highlightedRowId,
    jumpsInProgress,
    goingToBottom,
    generation: () => generation,
    /** Cancels any programmatic scroll because the user is scrolling. */
    cancelForUserScroll: () => {
      generation++
      goingToBottom.value = false
    },
    positionToRemember,
    settled,
    place,
    placeRow,
    ensureRowLoaded,
    ensureRowsBelow,
    jumpTo,
    jumpToMessage,
    revealMessage,
    scrollToBottom,
    backToLatest,
  }
}

/** Resolves when the scroll offset has not changed for three frames, or after a timeout. */
function untilStill(offset: () => number, isOver: () => boolean): Promise<void> {
  return new Promise((resolve) => {
    let before = offset()
    // Counts frames without movement. Starts negative, as a smooth scroll takes a few frames to begin.
    let still = -6
    const timer = setTimeout(end, SMOOTH_MS)
    let frame = requestAnimationFrame(look)
    function look(): void {
      const now = offset()
      still = Math.abs(now - before) <= 0.5 ? still + 1 : 0
      before = now
      if (still >= 3 || isOver()) end()
      else frame = requestAnimationFrame(look)
    }
    function end(): void {
      clearTimeout(timer)
      cancelAnimationFrame(frame)
      resolve()
    }
  })
}
