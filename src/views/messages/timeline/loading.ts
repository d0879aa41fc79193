import { computed, shallowRef } from 'vue'
import { chatState } from '@/chat/state'
import type { Placer, TimelineWindow } from '@/stores/chat'
import { WINDOW_STEP } from '@/stores/chat/window'
import type { Timeline } from './context'

const ANSWER_MS = 3000
const GROWTH_MS = 2000
/** So many older rows are made of stored history at once. */
const MATERIALIZED = 50

/** Moves the part of the history that the list holds, and waits until it is there. */
export function useTimelineWindowLoader(timeline: Timeline) {
  const { chatId, store, list, hasOlder, hasNewer } = timeline
  const { messageListRegistry: lists } = chatState()
  const loadingOlder = shallowRef(false)
  const loadingNewer = shallowRef(false)
  /** The list for which a load brought nothing: trying again would not help until it changes. */
  const exhausted = shallowRef<{ older?: string; newer?: string }>({})
  let lastWin: number | undefined

  const edge = () => store.timelineEdgeOf(chatId)?.code
  const isMissing = () => edge() === 'not-materialized' || edge() === 'not-fetched'
  const state = () => `${lists.getListVersion(chatId)} ${edge()}`

  /** The store moves the window of the open chat, whichever that is by now. */
  const isOpen = () => store.currentChat?.id === chatId

  const answered = async (win: number, ms: number, keep?: (window: TimelineWindow) => boolean) =>
    (await store.waitForWindowAnswer(win, ms, keep)) === 'answered'

  /** Waits for the window that is asked for now, or a later one. */
  const presentWindow = () =>
    answered(store.requestWindow(store.timelineWindow), GROWTH_MS, () => true)

  async function loadOlder(placer: Placer = 'автоматика'): Promise<void> {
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

  async function loadNewer(placer: Placer = 'автоматика'): Promise<void> {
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

  /** A window around a place grows on both sides: half of it is not what was asked for. */
  function step(): number {
    const { around, aroundTs } = store.timelineWindow
    return around || aroundTs !== undefined ? 2 * WINDOW_STEP : WINDOW_STEP
  }

  const isHeld = (messageId: string) => list.value.some(({ id }) => id === messageId)

  /** Brings a message into the list; false when this device has no such message. */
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

  /** Widens the window; false when that brought nothing. */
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
    /** The window of the last jump; nothing when the list held its target. */
    lastRequestWin: () => lastWin,
  }
}
