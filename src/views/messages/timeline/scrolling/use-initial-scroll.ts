import { nextTick, onBeforeUnmount, shallowRef, watch } from 'vue'
import { isChatUncovered } from '@/shell/navigation'
import { type JumpTarget, pendingJumpFor, takeJumpRequest } from '@/stores/jump-requests'
import { screenState } from '@/stores/screen-state'
import { loadScrollMemory } from '../../rules/scroll-memory'
import { openingVerdict, openSnapshotFromUnread } from '../../rules/initial-position'
import type { Timeline } from '../use-timeline'
import type { useTimelineJumps } from './use-timeline-jumps'
import { offsetFromTop } from '../row-elements'

/**
 * How long to wait for the data that decides the initial position, and how long the divider is then
 * held in view.
 */
const LIMIT_MS = 3000

/**
 * Sets a chat's initial scroll position. In order of priority: a requested jump, the linked message,
 * the first unread row, the saved position, the newest row.
 */
export function useInitialScroll(timeline: Timeline, jumps: ReturnType<typeof useTimelineJumps>) {
  const { chatId, inputs, store, scroller, content, rows, ownIds, dividerIndex, topInset } =
    timeline
  const { placementDone, personScrolled, waitUntil } = timeline
  const { readCursors } = screenState()
  /** Whether the opening takes so long that the rows of an earlier visit are shown meanwhile. */
  const isOverdue = shallowRef(false)
  /** The last `openAtMessageId` that was handled. */
  let handled: string | undefined
  /** Until this time, newly loaded rows may not push the "New messages" divider out of view. */
  let heldUntil = 0
  /** The generation of the scroll that placed the divider. Any later scroll ends the hold. */
  let heldBy = 0

  /** Whether nothing is known yet that would make the chat open above its newest row. */
  const mayOpenAtNewest = (): boolean =>
    !inputs.openAtMessageId && !pendingJumpFor(chatId) && !loadScrollMemory(chatId)

  async function open(): Promise<void> {
    const startedAt = Date.now()
    const facts = () => ({
      // Until the store has delivered this chat's window, the rows are left over from the previous
      // visit.
      messages: store.windowOf(chatId)?.timelineAnswer.value ? rows.value.length : 0,
      dividerIndex: dividerIndex.value,
      expectedUnread: store.ownerUnread(chatId),
      snapshotTaken: store.visitSnapshotReady(chatId),
    })
    const verdict = () => openingVerdict({ ...facts(), waited: 0, limit: LIMIT_MS })
    const windowAsked = () => store.windowOf(chatId)?.timelineWindow.value
    let asked: ReturnType<typeof windowAsked>
    // A window that does not reach the first unread row is asked for again, larger, and each may take this long.
    // Unread calls have many rows each, so they can need several.
    do {
      asked = windowAsked()
      await waitUntil(() => verdict() !== 'wait', LIMIT_MS)
      isOverdue.value = verdict() === 'wait'
      // There is no limit for the rows. If the chat opened at its end without them, they would all count as read.
      await waitUntil(() => facts().messages > 0)
    } while (asked !== windowAsked())
    await timeline.untilCurrent()
    const { messages, expectedUnread } = facts()
    const waited = Date.now() - startedAt
    const decided = verdict()
    const rule = decided === 'wait' ? 'срок вышел' : decided
    console.info(
      `[Lenta] правило открытия ${chatId}: ${rule}, строк ${messages}, разделитель ${dividerIndex.value}, непрочитанных ${expectedUnread ?? 'не названо'}, ждали ${waited} мс`,
    )
    try {
      await place()
    } catch (error) {
      console.error(`[Lenta] ${chatId} открыт там, где стоит:`, error)
    }
    timeline.finishPlacement()
    jumps.settled()
  }

  async function place(): Promise<void> {
    if (store.ownerUnread(chatId) !== undefined) fixSnapshot()
    else void waitUntil(() => store.ownerUnread(chatId) !== undefined).then(fixSnapshot)
    await nextTick()
    const isPlaced = store.personPlaced(chatId)
    const target = takeTarget()
    if (target && (await jumps.jumpTo(target, { smooth: false }))) {
      jumps.forgetReturns()
      return
    }
    if (personScrolled.value || isPlaced) {
      console.info(`[Lenta] расстановка открытия ${chatId} уступила поступку человека`)
      // The window was moved before this list was mounted, such as before a search panel replaced it.
      if (!personScrolled.value) await toRememberedPlace()
      return
    }
    if (isChatUncovered() || store.wasShown(chatId)) {
      if (loadScrollMemory(chatId)) return toRememberedPlace()
      // The user was at the newest row, so only what has arrived since then is new.
      readCursors.moveOpenSnapshot(chatId, readCursors.position(chatId))
    }
    const firstUnread = rows.value[dividerIndex.value]
    if (firstUnread) {
      await jumps.ensureRowsBelow(firstUnread.id)
      if (personScrolled.value) return
      heldUntil = Date.now() + LIMIT_MS
      await holdDivider()
    } else await toRememberedPlace()
  }

  /** Returns the pending jump request, or else the linked message if it has not been handled yet. */
  function takeTarget(): JumpTarget | undefined {
    const messageId = inputs.openAtMessageId
    const linked = messageId && messageId !== handled ? { messageId } : undefined
    handled = messageId
    return takeJumpRequest(chatId) ?? linked
  }

  /**
   * If there is no read position, derives one from the unread count so that the divider can be
   * placed.
   */
  function fixSnapshot(): void {
    if (readCursors.getOpenSnapshot(chatId)) return
    const unread = store.ownerUnread(chatId) ?? 0
    const snapshot = openSnapshotFromUnread(rows.value, unread, ownIds.value)
    console.info(
      `[Lenta] снимок открытия ${chatId}: непрочитанных ${unread}, строк ${rows.value.length}, ${snapshot ?? 'нечего'}`,
    )
    if (snapshot) readCursors.moveOpenSnapshot(chatId, snapshot)
  }

  const divider = (): Element | undefined =>
    content.value?.querySelector('[data-testid="new-messages-divider"]') ?? undefined

  /** Scrolls the "New messages" divider to the top. */
  async function toDivider(): Promise<boolean> {
    const row = rows.value[dividerIndex.value]
    return row !== undefined && jumps.placeAtTop(row.id, divider)
  }

  async function holdDivider(): Promise<void> {
    if (await toDivider()) heldBy = jumps.generation()
  }

  function isDividerOut(): boolean {
    const [line, viewport] = [divider(), scroller.value]
    if (!line || !viewport) return dividerIndex.value >= 0
    const offset = offsetFromTop(viewport, line)
    return offset < topInset.value - 1 || offset > viewport.clientHeight
  }

  watch(
    [dividerIndex, rows, topInset],
    () => {
      const isHeld = Date.now() < heldUntil && heldBy === jumps.generation()
      if (isHeld && !personScrolled.value && isDividerOut()) void holdDivider()
    },
    { flush: 'post' },
  )

  async function toRememberedPlace(): Promise<void> {
    const memory = loadScrollMemory(chatId)
    if (!memory) return
    const { messageId, offset } = memory
    const isHere = await jumps.ensureRowLoaded(messageId)
    console.info(
      `[MessageList] память позиции ${chatId} при входе: ${messageId} смещение ${offset}${isHere ? '' : ', в окно не попала'}`,
    )
    if (!isHere || personScrolled.value) return
    await jumps.ensureRowsBelow(messageId)
    if (!personScrolled.value) await jumps.placeRow(messageId, offset)
  }

  watch([() => inputs.openAtMessageId, () => pendingJumpFor(chatId), placementDone], () => {
    const target = placementDone.value && takeTarget()
    if (target) void jumps.jumpTo(target)
  })

  onBeforeUnmount(() => placementDone.value && store.noteShown(chatId))

  return { open, toDivider, mayOpenAtNewest, isOverdue }
}
