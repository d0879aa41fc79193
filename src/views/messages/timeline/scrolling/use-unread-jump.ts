import { computed } from 'vue'
import { screenState } from '@/stores/screen-state'
import { unreadTargetIndex } from '../../rules/unread-target'
import type { FloatingLabelsState } from '../floating/use-floating-labels'
import type { useMarkRead } from '../use-mark-read'
import type { Timeline } from '../use-timeline'
import type { useTimelineJumps } from './use-timeline-jumps'

/** How long the floating date stays after the jump, to show how far back it went. */
const DATE_HOLD_MS = 10_000

/** Drives the "Jump to unread" button, which shows while the first unread row is above the view. */
export function useUnreadJump(
  { chatId, store, rows, ownIds, dividerIndex, placementDone }: Timeline,
  jumps: ReturnType<typeof useTimelineJumps>,
  labels: FloatingLabelsState,
  { late, lateAboveRows }: ReturnType<typeof useMarkRead>,
) {
  const { readCursors } = screenState()

  /** The message to go to. Its index is -1 if it lies above the loaded rows. */
  const target = computed(() => {
    const above = lateAboveRows()
    if (above) return { id: above.id, index: -1 }
    // The read mark is not reactive, but the unread count changes with it.
    store.ownerUnread(chatId)
    const lateIds = new Set(late.value.map(({ id }) => id))
    const index = unreadTargetIndex(rows.value, {
      ownIds: ownIds.value,
      dividerIndex: dividerIndex.value,
      // With late messages, the store's mark lies before them.
      readMark: Math.max(store.readMarkFor(chatId), readCursors.position(chatId)),
      isLate: (id) => lateIds.has(id),
    })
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
