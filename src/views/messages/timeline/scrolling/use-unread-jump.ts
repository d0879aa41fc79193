import { computed } from 'vue'
import { screenState } from '@/stores/screen-state'
import { hasReadReceipts } from '@/stores/use-read-status'
import { takesReceipt, unreadTargetIndex } from '../../rules/unread-target'
import type { FloatingLabelsState } from '../floating/use-floating-labels'
import type { useMarkRead } from '../use-mark-read'
import type { Timeline } from '../use-timeline'
import type { useTimelineJumps } from './use-timeline-jumps'

/** How long the floating date stays after the jump, to show how far back it went. */
const DATE_HOLD_MS = 10_000

/** Drives the "Jump to unread" button, which shows while the first unread row is above the view. */
export function useUnreadJump(
  { chatId, inputs, store, rows, ownIds, dividerIndex, placementDone }: Timeline,
  jumps: ReturnType<typeof useTimelineJumps>,
  labels: FloatingLabelsState,
  { late, lateAboveRows }: ReturnType<typeof useMarkRead>,
) {
  const { readCursors, receiptCache } = screenState()

  /**
   * Returns the index of the newest message without the user's receipt, or -1. A local node counts messages
   * as unread that have come late, but only the page's own engine tells which they are.
   */
  function unnamedLateIndex(): number {
    const isNamed = readCursors.getCursor(chatId) !== undefined
    if (isNamed || !store.ownerUnread(chatId) || !hasReadReceipts(chatId)) return -1
    return rows.value.findLastIndex((row) => {
      receiptCache.getVersion(row.id)
      const isConfirmed = receiptCache.isReadBy(row.id, inputs.currentUserDid ?? '')
      return !isConfirmed && takesReceipt(row, ownIds.value)
    })
  }

  /** The message to go to. Its index is -1 if it lies above the loaded rows. */
  const target = computed(() => {
    const above = lateAboveRows()
    if (above) return { id: above.id, index: -1 }
    // The read mark is not reactive, but the unread count changes with it.
    store.ownerUnread(chatId)
    const lateIds = new Set(late.value.map(({ id }) => id))
    const known = unreadTargetIndex(rows.value, {
      ownIds: ownIds.value,
      dividerIndex: dividerIndex.value,
      // With late messages, the store's mark lies before them.
      readMark: Math.max(store.readMarkFor(chatId), readCursors.position(chatId)),
      isLate: (id) => lateIds.has(id),
    })
    const index = known < 0 ? unnamedLateIndex() : known
    const row = rows.value[index]
    return row && { id: row.id, index }
  })

  return {
    canJumpToUnread: computed(
      () =>
        placementDone.value &&
        target.value !== undefined &&
        target.value.index < labels.topIndex.value,
    ),
    async jumpToUnread(): Promise<void> {
      if (target.value && (await jumps.jumpToMessage(target.value.id))) labels.show(DATE_HOLD_MS)
    },
  }
}
