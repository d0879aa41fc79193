import { nextTick, shallowRef } from 'vue'
import { chatState } from '@/chat/state'
import { finishChatOpenTiming } from '@/stores/timing'
import { type FeedIntent, type FeedOutcome, logFeedIntent, type RowPosition } from '@/stores/intent'
import type { useAnchor } from './anchor'
import type { Timeline } from './context'
import type { useTimelineWindowLoader } from './loading'
import { offsetIn, rowOf, topPosition } from './places'

/** Screens that a smooth movement crosses at most. */
const SMOOTH_SCREENS = 3
const SMOOTH_MS = 1200
const ROWS_BELOW = 25
const GROWTHS = 3
const GROWTH_MS = 1500

export interface JumpOptions {
  highlight?: boolean
  smooth?: boolean
}

/** Brings rows into view, and back to where the person came from. */
export function useJumps(
  timeline: Timeline,
  anchor: ReturnType<typeof useAnchor>,
  loader: ReturnType<typeof useTimelineWindowLoader>,
) {
  const { chatId, scroller, content, rows, hasNewer } = timeline
  const { chatViewLanes } = chatState()
  /** Where jumps began, the last one at the end. */
  const returns = shallowRef<readonly (RowPosition | 'bottom')[]>([])
  const highlightedRowId = shallowRef<string>()
  const jumpsInProgress = shallowRef(0)
  const goingToBottom = shallowRef(false)
  /** Rises with each movement: an older one gives up. */
  let generation = 0

  /** Where the person reads; nothing at the newest rows. */
  const positionToRemember = (): RowPosition | undefined =>
    anchor.isAtNewest.value ? undefined : topPosition(scroller.value, content.value)

  function settled(): void {
    anchor.settle()
    chatViewLanes.noteSettled(chatId)
    finishChatOpenTiming(chatId, 'settled')
  }

  /** Moves an element to so many pixels below the top edge. False: it is not there, or something newer moves. */
  async function place(
    find: () => Element | undefined,
    offset: number,
    smooth = false,
  ): Promise<boolean> {
    const own = ++generation
    goingToBottom.value = false
    const distance = () => {
      const target = scroller.value && find()
      return target ? offsetIn(scroller.value!, target) - offset : undefined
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
    place(() => rowOf(content.value, messageId), offset, smooth)

  /** Scrolls smoothly when that is not too far. False: something newer moves. */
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

  /** From rows that are gone to others, no way is to be shown. */
  const wasHere = (): boolean => loader.lastRequestWin() === undefined

  function log(intent: FeedIntent, outcome: FeedOutcome): void {
    const win = loader.lastRequestWin()
    if (win !== undefined) logFeedIntent(win, intent, outcome)
  }

  /** False: this device has no such message, or something newer moves. */
  async function jumpToMessage(messageId: string, options: JumpOptions = {}): Promise<boolean> {
    const { highlight = true, smooth = true } = options
    const before = returns.value
    jumpsInProgress.value++
    try {
      const origin = positionToRemember() ?? 'bottom'
      const isHere = await ensureRowLoaded(messageId)
      const row = isHere && rowOf(content.value, messageId)
      const intent = { kind: 'at', messageId, offset: row ? centred(row) : 0 } as const
      if (!row) {
        log(intent, { kind: 'missed', reason: isHere ? 'not-rendered' : 'not-in-window' })
        return false
      }
      returns.value = [...before, origin]
      if (!(await placeRow(messageId, intent.offset, smooth && wasHere()))) {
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

  const centred = (row: Element): number => {
    const room = (scroller.value?.clientHeight ?? 0) - row.getBoundingClientRect().height
    return Math.max(0, Math.round(room / 2))
  }

  /** Once more, when it is highlighted already. */
  async function highlightRow(messageId: string): Promise<void> {
    if (highlightedRowId.value === messageId) {
      highlightedRowId.value = undefined
      await nextTick()
    }
    highlightedRowId.value = messageId
  }

  /** Jumps unless the row is in view as a whole. */
  async function revealMessage(messageId: string): Promise<boolean> {
    const row = rowOf(content.value, messageId)?.getBoundingClientRect()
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

  /** Where the last jump began, else to the newest row. */
  async function backToLatest(): Promise<void> {
    const last = returns.value.at(-1)
    if (last) returns.value = returns.value.slice(0, -1)
    if (last === 'bottom' && !hasNewer.value) return scrollToBottom()
    jumpsInProgress.value++
    try {
      if (last && last !== 'bottom') {
        if (await ensureRowLoaded(last.messageId))
          await placeRow(last.messageId, last.offset, wasHere())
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

  /** So that a row placed at the top does not hang over nothing. */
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
    /** The person moves the view: whatever is under way gives up. */
    yieldToPerson: () => {
      generation++
      goingToBottom.value = false
    },
    positionToRemember,
    settled,
    place,
    placeRow,
    ensureRowLoaded,
    ensureRowsBelow,
    jumpToMessage,
    revealMessage,
    scrollToBottom,
    backToLatest,
  }
}

/** Settles when an offset has been the same for three frames, or after a while. */
function untilStill(offset: () => number, isOver: () => boolean): Promise<void> {
  return new Promise((resolve) => {
    let before = offset()
    // It takes some frames to begin.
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
