import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { watchFeedSnapshot } from '@/chat/lists/feed-watch'
import type { TimelineRow, TimelineValue } from '@/client/contract/types'
import { orderKeyOf } from '@/storage/messages/order'
import { type FeedIntent, logFeedIntent } from '../../feed-intent'
import type {
  ChatStoreDeps,
  WindowMoveOrigin,
  TimelineAnswer,
  TimelineWindow,
  WindowOutcome,
} from '../types'
import { nodeFiles } from '../../files/ports'
import type { TimelineEdges } from './timeline-edges'
import { watchView } from '../watch-view'
import type { ChatVisits } from '../chat-visits'
import {
  DEFAULT_WINDOW,
  growWindow,
  isAnchored,
  isSameWindow,
  evaluateWindow,
  openingWindow,
  WINDOW_MAX,
  WINDOW_STEP,
  type WindowVerdict,
} from './timeline-window'

export interface ChatWindowDeps extends Pick<ChatStoreDeps, 'contract' | 'state'> {
  visits: ChatVisits
  edges: TimelineEdges
  readMarkFor: (chatId: string) => number
  /** Returns a chat's unread count and read position from the chat list. */
  unreadIn: (chatId: string) => { unreadCount?: number; readAt?: number } | undefined
}

/** One request for a range of a chat's history. */
interface WindowRequest {
  readonly win: number
  readonly window: TimelineWindow
  readonly intent: FeedIntent
  /**
   * When the loaded rows may be shown: always ("wanted"), only if they reach the first unread row
   * ("opening"), or only if they keep the rows that the user is viewing or has not read ("follow").
   */
  readonly kind: 'wanted' | 'opening' | 'follow'
  /** Set if new messages have caused it, and not the user. */
  readonly isAutomatic?: boolean
}

interface Waiter {
  win: number
  keep?: ((window: TimelineWindow) => boolean) | undefined
  settle(outcome: WindowOutcome): void
}

/**
 * Manages the window of one chat's history that is loaded, and moves it on request. The window's
 * rows, receipts and reactions are watched until the current effect scope is disposed.
 */
export function createChatWindow(chatId: string, deps: ChatWindowDeps) {
  const { contract, state, visits, edges, readMarkFor, unreadIn } = deps
  const { messageListRegistry: lists, chatViewLanes, receiptCache, reactionCache } = state
  const request = shallowRef<WindowRequest>({
    win: 1,
    window: { limit: DEFAULT_WINDOW },
    intent: { kind: 'none' },
    kind: 'wanted',
  })
  const answer = shallowRef<TimelineAnswer | null>(null)
  const waiters = new Set<Waiter>()
  /** Whether positioning at the first unread row still waits for the chat's unread count. */
  let awaitsUnreadCount = false
  /** The window and rows last applied to the message list. */
  let shown: { window: TimelineWindow; rows: readonly TimelineRow[] } | undefined
  /** Whether the next rows will tell what the last watch has missed. */
  let isRechecking = false

  /** Whether the rows of the current request are shown. */
  const isAnswered = (): boolean => answer.value?.win === request.value.win

  // ── Requesting windows ──

  function ask(next: Partial<WindowRequest> & Pick<WindowRequest, 'window'>): number {
    const before = request.value
    request.value = {
      intent: { kind: 'none' },
      kind: 'wanted',
      ...next,
      win: before.win + 1,
    }
    return request.value.win
  }

  /** Requests a window and returns its number, which is the current one if nothing changed. */
  function requestWindow(window: TimelineWindow, intent: FeedIntent = { kind: 'none' }): number {
    const { win, window: present } = request.value
    // Without a scroll intent, the rows currently in view must stay in the window.
    if (intent.kind === 'none')
      return isSameWindow(window, present) ? win : replaceRequest({ window, kind: 'follow' })
    visits.notePlaced(chatId, 'человек', intent.kind)
    return replaceRequest({ window, intent })
  }

  /** Requests another window, and supersedes the waiters that do not accept it. */
  function replaceRequest(wanted: Parameters<typeof ask>[0]): number {
    answer.value = null
    const next = ask(wanted)
    for (const waiter of waiters) {
      if (waiter.keep?.(wanted.window)) waiter.win = next
      else supersede(waiter)
    }
    return next
  }

  /** Replaces the current request with an automatic follow-up, and carries its waiters over. */
  function askOn(window: TimelineWindow, kind: WindowRequest['kind']): void {
    const { win, intent } = request.value
    const next = ask({ window, kind, intent, isAutomatic: kind === 'follow' })
    for (const waiter of waiters) if (waiter.win === win) waiter.win = next
  }

  function supersede(waiter: Waiter): void {
    logFeedIntent(waiter.win, { kind: 'none' }, { kind: 'superseded', win: request.value.win })
    waiter.settle('superseded')
  }

  /**
   * Waits until window `win` is shown. `keep` decides whether a newer window is acceptable too.
   * Never rejects.
   */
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

  /**
   * Positions the window at the first unread row, or defers that until the unread count is known.
   */
  function aimAtUnread(): void {
    awaitsUnreadCount = false
    if (visits.personPlaced(chatId)) return
    const { unreadCount, readAt } = unreadIn(chatId) ?? {}
    if (unreadCount === undefined) return void (awaitsUnreadCount = true)
    const mark = readMarkFor(chatId)
    // Messages that arrived late are unread before the position that a local node lists.
    const window = openingWindow(unreadCount, readAt && Math.min(readAt, mark), mark)
    if (!window || isSameWindow(window, request.value.window)) return
    answer.value = null
    askOn(window, 'opening')
  }

  // ── Handling results ──

  // The first request is made after the current tick, by when it may have been aimed elsewhere.
  const isStarted = shallowRef(false)
  let stopFollowing = (): void => {}
  watch([request, isStarted], ([next]) => {
    const stopBefore = stopFollowing
    stopFollowing = follow(next)
    // Only now, so that a local node re-aims its named watches and sends just what has changed.
    stopBefore()
  })
  isStarted.value = true
  onScopeDispose(() => {
    stopFollowing()
    for (const waiter of waiters) supersede(waiter)
  })

  /** Watches the views for a request. Returns a function that stops them. */
  function follow(next: WindowRequest): () => void {
    const { win, window, isAutomatic } = next
    if (!lists.get(chatId)?.length) lists.setLoading(chatId, true)
    const feed = watchFeedSnapshot(chatId)
    const place = { chat: chatId, ...window }
    // Without the request's number in each value, only a new watch tells old values from new ones.
    const isNumbered = contract.supportsViewOption('timeline', 'win')
    const name = isNumbered && { as: `timeline:${chatId}` }
    function onTimeline(value: TimelineValue): void {
      // A newer request may exist before this watch has been stopped.
      if (request.value !== next) return
      if (isNumbered && (value.win ?? 0) < win)
        return logFeedIntent(win, next.intent, { kind: 'stale', win: value.win ?? 0 })
      feed.snapshot(Boolean(value.filling))
      take(value)
    }
    const stops = [
      // Opening a chat and scrolling through it keep a local node from locking as if nobody used it.
      watchView(contract, 'timeline', { ...place, win }, onTimeline, {
        ...name,
        origin: isAutomatic ? 'auto' : 'user',
      }),
      watchView(
        contract,
        'receipts',
        place,
        ({ receipts }) => receiptCache.showForChat(chatId, receipts),
        { as: `receipts:${chatId}` },
      ),
      watchView(
        contract,
        'reactions',
        place,
        ({ reactions }) => reactionCache.showForChat(chatId, reactions),
        { as: `reactions:${chatId}` },
      ),
    ]
    return () => {
      feed.stop()
      for (const stop of stops) stop()
    }
  }

  function take(value: TimelineValue): void {
    const { window, kind } = request.value
    const isFirst = !isAnswered()
    const lost = lostAnchor(value, isFirst)
    if (lost) return lost === 'superseded' ? undefined : askOn(lost, 'follow')

    const isOpening = isFirst && kind === 'opening'
    const verdict = judge(value, isFirst && kind)
    if (verdict.show) {
      if (isRechecking) reportMissed(value.messages)
      show(value, isFirst)
      shown = { window, rows: value.messages }
      const { win, intent } = request.value
      answer.value = { chatId, win, intent }
      for (const waiter of waiters) if (waiter.win === win) waiter.settle('answered')
    }
    if (verdict.next) askOn(verdict.next, isOpening && !verdict.show ? kind : 'follow')
  }

  /** Logs how many rows the window lacked until it was reloaded, though its watch had to bring them. */
  function reportMissed(rows: readonly TimelineRow[]): void {
    isRechecking = false
    const known = new Set(shown?.rows.map(({ id }) => id))
    const missed = rows.filter(({ id }) => !known.has(id)).length
    if (missed) console.warn(`[Лента] ${chatId}: подписка не донесла строк: ${missed}`)
  }

  function judge(value: TimelineValue, kind: WindowRequest['kind'] | false): WindowVerdict {
    const { window } = request.value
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

  function show(value: TimelineValue, hasMoved: boolean): void {
    // Before the rows are drawn, so that they are drawn with their files.
    if (value.files) nodeFiles()?.seedRows(chatId, value.files)
    const { messages, hasOlder: olderBeyond, hasNewer: newerBeyond, callsBeyond } = value
    const { filling = false } = value
    const { olderEdge: code, unreadable = 0, filledEvents: done, totalEvents: total } = value
    const bounds = { olderBeyond, newerBeyond, callsBeyond, max: WINDOW_MAX, hasMoved }
    lists.getOrCreate(chatId).applyWindow(messages, bounds)
    const isCounted = filling && done !== undefined && total !== undefined
    edges.setFill(chatId, isCounted ? { done, total } : undefined)
    edges.setEdge(chatId, { code, unreadable })
    if (lists.isLoading(chatId) !== filling) lists.setLoading(chatId, filling)
  }

  // ── Moving the window ──

  /** Whether a jump still waits for its rows. Loading rows around the present ones would undo it. */
  const isJumping = (): boolean => request.value.kind === 'wanted' && !isAnswered()

  function growTimelineWindow(placer: WindowMoveOrigin = 'автоматика'): number {
    const { win, window } = request.value
    if (isJumping()) return win
    if (placer === 'человек') visits.notePlaced(chatId, placer, 'рост')
    // A centred window grows on both sides, so it needs twice the step.
    return requestWindow(growWindow(window, isAnchored(window) ? 2 * WINDOW_STEP : WINDOW_STEP))
  }

  /**
   * Loads the rows beyond the window's first or last row, `edgeId`. Grows the window, or re-centres
   * it on that row once it has its maximum size.
   */
  function growPaneWindow(edgeId: string, placer: WindowMoveOrigin = 'автоматика'): number {
    const { limit } = request.value.window
    if (!edgeId || limit < WINDOW_MAX || isJumping()) return growTimelineWindow(placer)
    if (placer === 'человек') visits.notePlaced(chatId, placer, 'сдвиг')
    return requestWindow({ limit, around: edgeId })
  }

  /** Centres the window on a time in microseconds. Returns null unless the time is positive. */
  function anchorTimelineWindowAtTime(aroundTs: number): number | null {
    if (!(aroundTs > 0)) return null
    visits.notePlaced(chatId, 'человек', 'время')
    return replaceRequest({ window: { limit: request.value.window.limit, aroundTs } })
  }

  const members = {
    timelineWindow: computed(() => request.value.window),
    timelineAnswer: computed(() => answer.value),
    requestWindow,
    waitForWindowAnswer,
    growTimelineWindow,
    growPaneWindow,
    anchorTimelineWindow: (
      messageId: string,
      intent: FeedIntent = { kind: 'at', messageId, offset: 0 },
    ) => requestWindow({ limit: request.value.window.limit, around: messageId }, intent),
    anchorTimelineWindowAtTime,
    /** Moves the window back to the newest rows. */
    resetTimelineWindow: () => requestWindow({ limit: DEFAULT_WINDOW }, { kind: 'bottom' }),
  }

  return {
    ...members,
    aimAtUnread,
    /** Retries `aimAtUnread` if it waited for an unread count. Call it when the chat list changes. */
    aimLate(): void {
      if (awaitsUnreadCount) aimAtUnread()
    },
    /** Reloads the current window. A jump that still waits for its rows goes on. */
    recheck(): void {
      const { window, kind } = request.value
      isRechecking = isAnswered()
      askOn(window, isRechecking ? 'follow' : kind)
    },
  }
}

export type ChatWindowController = ReturnType<typeof createChatWindow>

/** What screens use of a chat's window. Methods that move it return the new window's number. */
export type ChatWindow = Omit<ChatWindowController, 'aimAtUnread' | 'aimLate' | 'recheck'>
