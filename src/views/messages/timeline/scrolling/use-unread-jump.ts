import { computed } from 'vue'
import { hasReadReceipts } from '@/stores/use-read-status'
import { screenState } from '@/stores/screen-state'
import { unreadTargetIndex } from '../../rules/unread-target'
import type { FloatingLabelsState } from '../floating/use-floating-labels'
import type { Timeline } from '../use-timeline'
import type { useTimelineJumps } from './use-timeline-jumps'

/** How long the floating date stays after the jump, to show how far back it went. */
const DATE_HOLD_MS = 10_000

/** Drives the "Jump to unread" button, which shows while the first unread row is above the view. */
export function useUnreadJump(
  { chatId, inputs, store, rows, ownIds, dividerIndex, placementDone }: Timeline,
  jumps: ReturnType<typeof useTimelineJumps>,
  labels: FloatingLabelsState,
) {
  const { readCursors, receiptCache } = screenState()

  function hasOwnReceipt(messageId: string): boolean {
    receiptCache.getVersion(messageId)
    return receiptCache.isReadBy(messageId, inputs.currentUserDid ?? '')
  }

  const target = computed(() => {
    // The read mark is not reactive, but the unread count changes with it.
    store.ownerUnread(chatId)
    const usesReceipts = hasReadReceipts(chatId) && receiptCache.countForChat(chatId) > 0
    const late = new Set(readCursors.getCursor(chatId)?.late?.map(({ id }) => id))
    return unreadTargetIndex(rows.value, {
      ownIds: ownIds.value,
      dividerIndex: dividerIndex.value,
      readMark: store.readMarkFor(chatId),
      lacksReceipt: (id) => (usesReceipts ? !hasOwnReceipt(id) : late.has(id)),
    })
  })

  return {
    canJumpToUnread: computed(
      () => placementDone.value && target.value >= 0 && target.value < labels.topIndex.value,
    ),
    async jumpToUnread(): Promise<void> {
      const row = rows.value[target.value]
      if (row && (await jumps.jumpToMessage(row.id))) labels.show(DATE_HOLD_MS)
    },
  }
}
