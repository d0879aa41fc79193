import { nextTick, watch } from 'vue'
import { chatState } from '@/chat/state'
import { loadScrollMemory } from '../rules/memory'
import { openingVerdict, openSnapshotFromUnread } from '../rules/opening'
import type { Timeline } from './context'
import type { useJumps } from './jumps'
import { offsetIn } from './places'

/** The longest wait for what tells where a chat opens, and the time for which the line is held there. */
const LIMIT_MS = 3000

/**
 * Opens a chat at the message it was opened for, else at its first unread row, else where the person
 * left it, else at its newest row.
 */
export function useOpening(timeline: Timeline, jumps: ReturnType<typeof useJumps>) {
  const { chatId, inputs, store, scroller, content, rows, ownIds, dividerIndex } = timeline
  const { placementDone, personScrolled, waitUntil } = timeline
  const { readCursors } = chatState()
  /** The last message that the chat was to open at. */
  let handled: string | undefined
  /** Until then (ms), rows that come may not push the line "New messages" out of sight. */
  let heldUntil = 0
  /** The movement that brought it there. Any other ends the hold. */
  let heldBy = 0

  async function open(): Promise<void> {
    const startedAt = Date.now()
    const facts = () => ({
      // Until the window of this opening is there, the rows are those of the last one.
      messages: store.timelineAnswer?.chatId === chatId ? rows.value.length : 0,
      dividerIndex: dividerIndex.value,
      expectedUnread: store.ownerUnread(chatId),
      snapshotTaken: store.visitSnapshotReady(chatId),
    })
    const verdict = (waited: number) => openingVerdict({ ...facts(), waited, limit: LIMIT_MS })
    await waitUntil(() => verdict(0) !== 'wait', LIMIT_MS)
    const { messages, expectedUnread } = facts()
    const waited = Date.now() - startedAt
    const rule = waited < LIMIT_MS ? verdict(waited) : 'срок вышел'
    console.info(
      `[Lenta] правило открытия ${chatId}: ${rule}, строк ${messages}, разделитель ${dividerIndex.value}, непрочитанных ${expectedUnread ?? 'не названо'}, ждали ${waited} мс`,
    )
    try {
      // What comes as late as this moves nobody.
      if (messages) await place()
      else await waitUntil(() => rows.value.length > 0)
    } catch (error) {
      console.error(`[Lenta] ${chatId} открыт там, где стоит:`, error)
    }
    placementDone.value = true
    jumps.settled()
  }

  async function place(): Promise<void> {
    if (store.ownerUnread(chatId) !== undefined) fixSnapshot()
    else void waitUntil(() => store.ownerUnread(chatId) !== undefined).then(fixSnapshot)
    await nextTick()
    const isPlaced = store.personPlaced(chatId)
    handled = inputs.openAtMessageId
    if (handled && (await jumps.jumpToMessage(handled, { smooth: false }))) {
      jumps.returns.value = []
      return
    }
    if (personScrolled.value || isPlaced) {
      console.info(`[Lenta] расстановка открытия ${chatId} уступила поступку человека`)
      return
    }
    const firstUnread = rows.value[dividerIndex.value]
    if (firstUnread) {
      await jumps.ensureRowsBelow(firstUnread.id)
      heldUntil = Date.now() + LIMIT_MS
      await holdDivider()
    } else await toRememberedPlace()
  }

  /** Without a read position, the unread count tells where the line stands. */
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

  /** Brings the line "New messages" to the top. */
  const toDivider = (): Promise<boolean> => jumps.place(divider, 0)

  async function holdDivider(): Promise<void> {
    if (await toDivider()) heldBy = jumps.generation()
  }

  function isDividerOut(): boolean {
    const [line, room] = [divider(), scroller.value]
    if (!line || !room) return false
    const offset = offsetIn(room, line)
    return offset < 0 || offset > room.clientHeight
  }

  watch(
    [dividerIndex, rows],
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
    await jumps.placeRow(messageId, offset)
  }

  watch(
    () => inputs.openAtMessageId,
    (messageId) => {
      if (!messageId || messageId === handled || !placementDone.value) return
      handled = messageId
      void jumps.jumpToMessage(messageId)
    },
  )

  return { open, toDivider }
}
