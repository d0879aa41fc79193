import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { watchFeedSnapshot } from '@/chat/lists/feed-watch'
import type { TimelineRow, TimelineValue } from '@/client/contract/types'
import { orderKeyOf } from '@/storage/messages/order'
import { type FeedIntent, logFeedIntent } from '../feed-intent'
import type {
  ChatStoreDeps,
  WindowMoveOrigin,
  TimelineAnswer,
  TimelineWindow,
  WindowOutcome,
} from './types'
import { TimelineEdges } from './timeline-edges'
import { watchView } from './watch-view'
import type { ChatVisits } from './chat-visits'
import {
  DEFAULT_WINDOW,
  growWindow,
  isSameWindow,
  evaluateWindow,
  openingWindow,
  WINDOW_MAX,
  type WindowVerdict,
} from './timeline-window'

export interface TimelineDeps extends Pick<ChatStoreDeps, 'contract' | 'state'> {
  visits: ChatVisits
  readMarkFor: (chatId: string) => number
  /** Returns a chat's unread count and read position from the chat list. */
  unreadIn: (chatId: string) => { unreadCount?: number; readAt?: number } | undefined
}

/** One request for a range of the open chat's history. */
interface WindowRequest {
  readonly chatId: string
  readonly win: number
  readonly window: TimelineWindow
  readonly intent: FeedIntent
  /**
   * When the loaded rows may be shown: always ("wanted"), only if they reach the first unread row
   * ("opening"), or only if they keep the rows that the user is viewing or has not read ("follow").
   */
  readonly kind: 'wanted' | 'opening' | 'follow'
  /** When the request was made, in milliseconds. */
  readonly askedAt: number
}

interface Waiter {
  win: number
  keep?: ((window: TimelineWindow) => boolean) | undefined
  settle(outcome: WindowOutcome): void
}

const NOWHERE: WindowRequest = {
  chatId: '',
  win: 0,
  window: { limit: DEFAULT_WINDOW },
  intent: { kind: 'none' },
  kind: 'wanted',
  askedAt: 0,
}

/** Manages the window of the open chat's history that is loaded, and moves it on request. */
export function setUpTimeline(options: TimelineDeps) {
  const { contract, state, visits, readMarkFor, unreadIn } = options
  const { messageListRegistry: lists, chatViewLanes, receiptCache } = state
  const edges = new TimelineEdges()
  const request = shallowRef(NOWHERE)
  const answer = shallowRef<TimelineAnswer | null>(null)
  const waiters = new Set<Waiter>()
  /**
   * Chats that wait for their unread count before they can be positioned at the first unread row.
   */
  const unaimed = new Set<string>()
  /** The window and rows last applied to the message list. */
  let shown: { window: TimelineWindow; rows: readonly TimelineRow[] } | undefined

  // ── Requesting windows ──

  function ask(next: Partial<WindowRequest> & Pick<WindowRequest, 'window'>): number {
    const before = request.value
    request.value = {
      chatId: before.chatId,
      intent: { kind: 'none' },
      kind: 'wanted',
      askedAt: Date.now(),
      ...next,
      win: before.win + 1,
    }
    return request.value.win
  }

  function requestWindow(window: TimelineWindow, intent: FeedIntent = { kind: 'none' }): number {
    const { chatId, win, window: present } = request.value
    if (intent.kind === 'none' && isSameWindow(window, present)) return win
    if (intent.kind !== 'none' && chatId) visits.notePlaced(chatId, 'человек', intent.kind)
    answer.value = null
    // Without a scroll intent, the rows currently in view must stay in the window.
    const next = ask({ window, intent, kind: intent.kind === 'none' ? 'follow' : 'wanted' })
    for (const waiter of waiters) {
      if (waiter.keep?.(window)) waiter.win = next
      else supersede(waiter)
    }
    return next
  }

  /** Replaces the current request with an automatic follow-up, and carries its waiters over. */
  function askOn(window: TimelineWindow, kind: WindowRequest['kind']): void {
    const { win, intent } = request.value
    const next = ask({ window, kind, intent })
    for (const waiter of waiters) if (waiter.win === win) waiter.win = next
  }

  function supersede(waiter: Waiter): void {
    logFeedIntent(waiter.win, { kind: 'none' }, { kind: 'superseded', win: request.value.win })
    waiter.settle('superseded')
  }

  function waitForWindowAnswer(
    win: number,
    timeoutMs: number,
    keep?: (window: TimelineWindow) => boolean,
  ): Promise<WindowOutcome> {
    if (answer.value?.win === win) return Promise.resolve('answered')
    const present = request.value
    if (present.win !== win && !keep?.(present.window)) return Promise.resolve('superseded')
    return new Promise((resolve) => {
      const waiter: Waiter = {
        win: present.win,
        keep,
        settle(outcome) {
          clearTimeout(timer)
          waiters.delete(waiter)
          resolve(outcome)
        },
      }
      const timer = setTimeout(() => {
        logFeedIntent(waiter.win, present.intent, { kind: 'timeout' })
        waiter.settle('timeout')
      }, timeoutMs)
      waiters.add(waiter)
    })
  }

  // ── Opening ──

  /** Switches to another chat, or to none if `chatId` is empty. */
  function showChat(chatId: string): void {
    if (chatId === request.value.chatId) return
    answer.value = null
    shown = undefined
    ask({ chatId, window: { limit: DEFAULT_WINDOW } })
    for (const waiter of waiters) supersede(waiter)
  }

  /**
   * Positions the window at the first unread row, or defers that until the unread count is known.
   */
  function aimAtUnread(chatId: string): void {
    unaimed.delete(chatId)
    if (chatId !== request.value.chatId || visits.personPlaced(chatId)) return
    const { unreadCount, readAt } = unreadIn(chatId) ?? {}
    if (unreadCount === undefined) return void unaimed.add(chatId)
    const window = openingWindow(unreadCount, readAt, readMarkFor(chatId))
    if (!window || isSameWindow(window, request.value.window)) return
    answer.value = null
    askOn(window, 'opening')
  }

  // ── Handling results ──

  const stopFollowing = watch(request, (next, _, onCleanup) => {
    const { chatId, win, window } = next
    if (!chatId) return
    if (!lists.get(chatId)?.length) lists.setLoading(chatId, true)
    const feed = watchFeedSnapshot(chatId)
    const place = { chat: chatId, ...window }
    // The watch is named, so starting it stops the previous window's watch.
    const stop = watchView(contract, 'timeline', { ...place, win }, 'chat.timeline', (value) => {
      // A newer request may exist before the cleanup below has stopped this watch.
      if (request.value !== next) return
      if (value.win !== undefined && value.win < win)
        return logFeedIntent(win, next.intent, { kind: 'stale', win: value.win })
      feed.snapshot(Boolean(value.filling))
      take(value)
    })
    const stopReceipts = watchView(contract, 'receipts', place, 'chat.receipts', (value) =>
      receiptCache.showForChat(chatId, value.receipts),
    )
    onCleanup(() => {
      feed.stop()
      stop()
      stopReceipts()
    })
  })
  onScopeDispose(stopFollowing)

  function take(value: TimelineValue): void {
    const { chatId, window, kind } = request.value
    const isFirst = answer.value?.win !== request.value.win
    const lost = lostAnchor(value, isFirst)
    if (lost) return lost === 'superseded' ? undefined : askOn(lost, 'follow')

    const isOpening = isFirst && kind === 'opening'
    const verdict = judge(value, isFirst && kind)
    if (verdict.show) {
      show(value)
      shown = { window, rows: value.messages }
      const { win, intent } = request.value
      answer.value = { chatId, win, intent }
      for (const waiter of waiters) if (waiter.win === win) waiter.settle('answered')
    }
    if (verdict.next) askOn(verdict.next, isOpening && !verdict.show ? kind : 'follow')
  }

  function judge(value: TimelineValue, kind: WindowRequest['kind'] | false): WindowVerdict {
    const { chatId, window } = request.value
    if (kind === 'wanted') return evaluateWindow(value, window, 'as it is')
    const mark = readMarkFor(chatId)
    // A chat being opened must include its first unread row, regardless of the scroll position.
    if (kind === 'opening')
      return evaluateWindow(value, window, { shown: [], view: { nearBottom: true, mark } })
    const place = () => chatViewLanes.firstVisibleMessageId(chatId)
    const view = { nearBottom: chatViewLanes.isNearBottom(chatId), mark, place }
    return evaluateWindow(value, window, { shown: shown?.rows ?? [], view })
  }

  /**
   * Handles a window whose anchor message is missing, in which case the view returns the newest
   * rows. If the message was erased, anchors at its time instead. If it was a jump target, goes
   * back to the previous window.
   */
  function lostAnchor(
    { messages }: TimelineValue,
    isFirst: boolean,
  ): TimelineWindow | 'superseded' | undefined {
    const { around, limit } = request.value.window
    if (!around || messages.some(({ id }) => id === around)) return undefined
    const erased = shown?.rows.find(({ id }) => id === around)
    if (erased) return { limit, aroundTs: orderKeyOf(erased) }
    if (!isFirst || !shown || isSameWindow(shown.window, request.value.window)) return undefined
    requestWindow(shown.window)
    return 'superseded'
  }

  function show(value: TimelineValue): void {
    const { chatId, askedAt } = request.value
    const { messages, hasOlder: olderBeyond, hasNewer: newerBeyond, filling = false } = value
    const { olderEdge: code, unreadable = 0, filledEvents: done, totalEvents: total } = value
    const bounds = { olderBeyond, newerBeyond, max: WINDOW_MAX, askedAt }
    lists.getOrCreate(chatId).applyWindow(messages, bounds)
    const isCounted = filling && done !== undefined && total !== undefined
    edges.setFill(chatId, isCounted ? { done, total } : undefined)
    edges.setEdge(chatId, { code, unreadable })
    if (lists.isLoading(chatId) !== filling) lists.setLoading(chatId, filling)
  }

  // ── Moving the window ──

  function notePlacer(placer: WindowMoveOrigin, why: string): void {
    const { chatId } = request.value
    if (placer === 'человек' && chatId) visits.notePlaced(chatId, placer, why)
  }

  /** Re-centres a window of maximum size on a row at one of its ends. */
  function shift(messageId: string, placer: WindowMoveOrigin): boolean {
    const { limit, around } = request.value.window
    if (!messageId || limit < WINDOW_MAX || around === messageId) return false
    notePlacer(placer, 'сдвиг')
    requestWindow({ limit, around: messageId })
    return true
  }

  return {
    showChat,
    aimAtUnread,
    /**
     * Retries positioning the chats that waited for an unread count. Call it when the chat list
     * changes.
     */
    aimLate: () => {
      const late = [...unaimed]
      for (const chatId of late) aimAtUnread(chatId)
    },
    /** Reloads the current window if it belongs to this chat. */
    recheck: (chatId: string): void => {
      if (chatId === request.value.chatId) askOn(request.value.window, 'follow')
    },

    members: {
      timelineFillOf: edges.fillOf,
      timelineEdgeOf: edges.edgeOf,
      timelineWindow: computed(() => request.value.window),
      timelineWindowAtMax: computed(() => request.value.window.limit >= WINDOW_MAX),
      timelineAnswer: computed(() => answer.value),
      windowAnswersKnown: computed(() => contract.supportsViewOption('timeline', 'win')),

      requestWindow,
      waitForWindowAnswer,
      growTimelineWindow(step?: number, placer: WindowMoveOrigin = 'автоматика'): number {
        notePlacer(placer, 'рост')
        return requestWindow(growWindow(request.value.window, step))
      },
      shiftTimelineWindowOlder: (id: string, placer: WindowMoveOrigin = 'автоматика') =>
        shift(id, placer),
      shiftTimelineWindowNewer: (id: string, placer: WindowMoveOrigin = 'автоматика') =>
        shift(id, placer),
      anchorTimelineWindow: (
        messageId: string,
        intent: FeedIntent = { kind: 'at', messageId, offset: 0 },
      ): number => requestWindow({ limit: request.value.window.limit, around: messageId }, intent),
      resetTimelineWindow: (): number =>
        requestWindow({ limit: DEFAULT_WINDOW }, { kind: 'bottom' }),
    },
  }
}
