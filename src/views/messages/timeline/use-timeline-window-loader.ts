import { computed, shallowRef } from 'vue'
import { once } from '@/client/contract/once'
import type { ChatWindow, WindowMoveOrigin, TimelineWindow } from '@/stores/chat'
import { isAnchored } from '@/stores/chat/timeline/timeline-window'
import { orderKeyOf } from '@/storage/messages/order'
import { loadedVersion } from '@/stores/chat/loaded-messages'
import type { Timeline } from './use-timeline'

/**
 * How long a jump waits for its rows. Rows that arrive later still replace the list, but without
 * the jump, so this must cover a slow device that is busy starting.
 */
const ANSWER_MS = 15_000
const GROWTH_MS = 2000
/** The number of older rows to build from the stored event log at a time. */
const MATERIALIZED = 50

/** Moves or grows the window of loaded messages, and waits for the rows to arrive. */
export function useTimelineWindowLoader(timeline: Timeline) {
  const { chatId, store, list, rows, hasOlder, hasNewer } = timeline
  const loadingOlder = shallowRef(false)
  const loadingNewer = shallowRef(false)
  /**
   * The list state at which a load returned nothing. Loading is not retried until that state
   * changes.
   */
  const exhausted = shallowRef<{ older?: string; newer?: string }>({})
  /** The oldest row before which nothing could be loaded. */
  const firstRow = shallowRef('')
  let lastWin: number | null = null

  const edge = () => store.timelineEdgeOf(chatId)?.code
  const isMissing = () => edge() === 'not-materialized' || edge() === 'not-fetched'
  const state = () => `${loadedVersion(chatId)} ${edge()}`

  /**
   * Moves the chat's window and waits until it is shown. `keep` decides whether a later window is
   * acceptable too. Returns false on a timeout, or if the chat has left the screen.
   */
  async function moveWindow(
    move: (window: ChatWindow) => number | null,
    ms: number,
    keep?: (window: TimelineWindow) => boolean,
  ): Promise<boolean> {
    const window = store.windowOf(chatId)
    const win = window && move(window)
    if (!win || (await window.waitForWindowAnswer(win, ms, keep)) !== 'answered') return false
    await timeline.untilCurrent()
    return true
  }

  const loadBeyond = (edgeId: string, placer: WindowMoveOrigin) =>
    moveWindow(
      (window) => window.growPaneWindow(edgeId, placer),
      GROWTH_MS,
      () => true,
    )

  /** Like `moveWindow`, and records the request's number for the jump's log line. */
  const jump = (
    move: (window: ChatWindow) => number | null,
    keep: (window: TimelineWindow) => boolean,
  ) => moveWindow((window) => (lastWin = move(window)), ANSWER_MS, keep)

  async function loadOlder(placer: WindowMoveOrigin = 'автоматика'): Promise<void> {
    if (loadingOlder.value || !(hasOlder.value || isMissing())) return
    loadingOlder.value = true
    const before = list.value[0]?.id ?? ''
    try {
      if (edge() === 'not-materialized') await store.materializeOlder(chatId, before, MATERIALIZED)
      else if (edge() === 'not-fetched') await store.fetchHistory(chatId)
      await loadBeyond(before, placer)
    } finally {
      if (before === (list.value[0]?.id ?? '')) {
        exhausted.value = { older: state() }
        firstRow.value = before
      }
      loadingOlder.value = false
    }
  }

  async function loadNewer(placer: WindowMoveOrigin = 'автоматика'): Promise<void> {
    if (loadingNewer.value || !hasNewer.value) return
    loadingNewer.value = true
    // The last row may be the user's own and not sent yet. It stays the last one, whatever is loaded.
    const before = state()
    try {
      await loadBeyond(list.value.at(-1)?.id ?? '', placer)
    } finally {
      if (before === state()) exhausted.value = { newer: before }
      loadingNewer.value = false
    }
  }

  const isHeld = (messageId: string) => list.value.some(({ id }) => id === messageId)

  /** Loads the window around a message. Returns false if the message is not on this device. */
  async function jumpToMessage(messageId: string): Promise<boolean> {
    lastWin = null
    if (isHeld(messageId)) return true
    const isHere = await jump(
      (window) => window.anchorTimelineWindow(messageId),
      ({ around }) => around === messageId,
    )
    return isHere && isHeld(messageId)
  }

  /**
   * Loads the window around a time in microseconds. Returns the id of the first row at or after
   * that time, or else of the last row.
   */
  async function jumpToTime(micros: number): Promise<string | undefined> {
    const isHere = await jump(
      (window) => window.anchorTimelineWindowAtTime(micros),
      ({ aroundTs }) => aroundTs === micros,
    )
    if (!isHere) return undefined
    return (rows.value.find((row) => orderKeyOf(row) >= micros) ?? rows.value.at(-1))?.id
  }

  /**
   * Returns whether the newest stored message is loaded. A slow device shows new messages seconds after
   * they were stored.
   */
  async function isNewestHeld(): Promise<boolean> {
    try {
      const newest = { chat: chatId, limit: 1 }
      const { messages } = await once(store.facade, 'timeline', newest, ANSWER_MS)
      return messages.every(({ id }) => isHeld(id))
    } catch (error) {
      console.warn(`[Лента] ${chatId}: the newest message could not be read:`, error)
      return true
    }
  }

  const jumpToLatest = (): Promise<boolean> =>
    jump(
      (window) => window.resetTimelineWindow(),
      (window) => !isAnchored(window),
    )

  /** Grows the window. Returns false if the list did not change. */
  async function grow(ms: number): Promise<boolean> {
    const before = loadedVersion(chatId)
    const isShown = await moveWindow((window) => window.growTimelineWindow(), ms)
    return isShown && before !== loadedVersion(chatId)
  }

  return {
    loadingOlder,
    loadingNewer,
    /**
     * Whether older rows are on their way. Stored events that cannot be applied do not count, or a
     * member could keep up the notice with a single one that is dated before the chat.
     */
    isFetching: computed(
      () =>
        (edge() === 'not-fetched' && !store.isOutOfReach(chatId)) ||
        (edge() === 'not-materialized' && firstRow.value !== list.value[0]?.id),
    ),
    canLoadOlder: computed(
      () =>
        !loadingOlder.value && (hasOlder.value || isMissing()) && exhausted.value.older !== state(),
    ),
    canLoadNewer: computed(
      () => !loadingNewer.value && hasNewer.value && exhausted.value.newer !== state(),
    ),
    loadOlder,
    loadNewer,
    jumpToMessage,
    jumpToTime,
    isNewestHeld,
    jumpToLatest,
    grow,
    /** The id of the last jump's window request. Undefined if the target was already loaded. */
    lastRequestWin: () => lastWin ?? undefined,
  }
}
