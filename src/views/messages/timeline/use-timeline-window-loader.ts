import { computed, shallowRef } from 'vue'
import { chatState } from '@/chat/chat-state'
import type { WindowMoveOrigin, TimelineWindow } from '@/stores/chat'
import { WINDOW_STEP } from '@/stores/chat/timeline-window'
import type { Timeline } from './use-timeline'

const ANSWER_MS = 3000
const GROWTH_MS = 2000
/** The number of older rows to build from the stored event log at a time. */
const MATERIALIZED = 50

/** Moves or grows the window of loaded messages, and waits for the rows to arrive. */
export function useTimelineWindowLoader(timeline: Timeline) {
  const { chatId, store, list, hasOlder, hasNewer } = timeline
  const { messageListRegistry: lists } = chatState()
  const loadingOlder = shallowRef(false)
  const loadingNewer = shallowRef(false)
  /**
   * The list state at which a load returned nothing. Loading is not retried until that state
   * changes.
   */
  const exhausted = shallowRef<{ older?: string; newer?: string }>({})
  let lastWin: number | undefined

  const edge = () => store.timelineEdgeOf(chatId)?.code
  const isMissing = () => edge() === 'not-materialized' || edge() === 'not-fetched'
  const state = () => `${lists.getListVersion(chatId)} ${edge()}`

  /** The store's window methods act on whichever chat is open, so check that it is still ours. */
  const isOpen = () => store.currentChat?.id === chatId

  const answered = async (win: number, ms: number, keep?: (window: TimelineWindow) => boolean) =>
    (await store.waitForWindowAnswer(win, ms, keep)) === 'answered'

  /** Waits for the currently requested window, or any later one. */
  const presentWindow = () =>
    answered(store.requestWindow(store.timelineWindow), GROWTH_MS, () => true)

  async function loadOlder(placer: WindowMoveOrigin = 'автоматика'): Promise<void> {
    if (!isOpen() || loadingOlder.value || !(hasOlder.value || isMissing())) return
    loadingOlder.value = true
    const before = list.value[0]?.id ?? ''
    try {
      if (edge() === 'not-materialized') await store.materializeOlder(chatId, before, MATERIALIZED)
      else if (edge() === 'not-fetched') await store.fetchHistory(chatId)
      if (!isOpen()) return
      if (!store.shiftTimelineWindowOlder(before, placer)) store.growTimelineWindow(step(), placer)
      await presentWindow()
    } finally {
      if (before === (list.value[0]?.id ?? '')) exhausted.value = { older: state() }
      loadingOlder.value = false
    }
  }

  async function loadNewer(placer: WindowMoveOrigin = 'автоматика'): Promise<void> {
    if (!isOpen() || loadingNewer.value || !hasNewer.value) return
    loadingNewer.value = true
    const before = list.value.at(-1)?.id ?? ''
    try {
      if (!store.shiftTimelineWindowNewer(before, placer)) store.growTimelineWindow(step(), placer)
      await presentWindow()
    } finally {
      if (before === list.value.at(-1)?.id) exhausted.value = { newer: state() }
      loadingNewer.value = false
    }
  }

  /**
   * Returns how much to grow the window. A centred window grows on both sides, so it needs twice
   * the step.
   */
  function step(): number {
    const { around, aroundTs } = store.timelineWindow
    return around || aroundTs !== undefined ? 2 * WINDOW_STEP : WINDOW_STEP
  }

  const isHeld = (messageId: string) => list.value.some(({ id }) => id === messageId)

  /** Loads the window around a message. Returns false if the message is not on this device. */
  async function jumpToMessage(messageId: string): Promise<boolean> {
    lastWin = undefined
    if (isHeld(messageId)) return true
    if (!isOpen()) return false
    lastWin = store.anchorTimelineWindow(messageId)
    const isHere = await answered(lastWin, ANSWER_MS, ({ around }) => around === messageId)
    return isHere && isHeld(messageId)
  }

  async function jumpToLatest(): Promise<boolean> {
    if (!isOpen()) return false
    lastWin = store.resetTimelineWindow()
    return answered(lastWin, ANSWER_MS, ({ around, aroundTs }) => !around && aroundTs === undefined)
  }

  /** Grows the window. Returns false if the list did not change. */
  async function grow(ms: number): Promise<boolean> {
    if (!isOpen()) return false
    const before = lists.getListVersion(chatId)
    const win = store.growTimelineWindow(step())
    return (await answered(win, ms)) && before !== lists.getListVersion(chatId)
  }

  return {
    loadingOlder,
    loadingNewer,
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
    jumpToLatest,
    grow,
    /** The id of the last jump's window request. Undefined if the target was already loaded. */
    lastRequestWin: () => lastWin,
  }
}
