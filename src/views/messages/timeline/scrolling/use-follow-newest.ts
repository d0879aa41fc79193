import { refAutoReset } from '@vueuse/core'
import { type ComputedRef, watch } from 'vue'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { orderKeyOf } from '@/storage/messages/order'
import { arrivalUnsticks } from '../../rules/arrival-burst'
import type { TimelineSlot } from '../../rules/timeline-slots'
import type { ScrollAnchor } from './use-scroll-anchor'
import type { Timeline } from '../use-timeline'
import type { useTimelineJumps } from './use-timeline-jumps'

/** How long new rows are offered to screen readers. */
const ANNOUNCE_MS = 1000

/** Compares rows. A call's card takes another id when the call ends, which is no arrival. */
const isSameAs = (row: MessageRow | undefined) => (other: MessageRow) =>
  (other.call?.cid ?? other.id) === (row?.call?.cid ?? row?.id)

/**
 * Handles row changes. At the bottom, the view follows a single new message. Otherwise the visible
 * rows stay in place.
 */
export function useFollowNewest(
  timeline: Timeline,
  slots: ComputedRef<readonly TimelineSlot[]>,
  anchor: ScrollAnchor,
  jumps: ReturnType<typeof useTimelineJumps>,
) {
  const { chatId, store, scroller, rows, ownIds, hasNewer, dividerIndex, placementDone } = timeline
  /** Whether the loaded window ended before the newest message, as of the last change. */
  let wasCut = hasNewer.value
  let lastArrival = 0
  let toBottom = false
  let hasLostNewest = false
  /** The messages that have just arrived. Screen readers announce only these rows. */
  const arrivedIds = refAutoReset<readonly string[]>([], ANNOUNCE_MS)

  watch(
    [slots, dividerIndex, rows],
    ([, , next], [, , before]) => {
      const isCut = wasCut
      wasCut = hasNewer.value
      const newest = next.at(-1)
      const isNewest = isSameAs(newest)
      const hasArrived = before.length > 0 && !before.some(isNewest)
      hasLostNewest = before.slice(0, -1).some(isNewest)
      const isOwn = ownIds.value.has(newest?.senderAvatarId)
      const stays = hasArrived && !isOwn && !anchor.isAtBottom() && !jumps.goingToBottom.value
      if (hasArrived && !isCut && placementDone.value) {
        const added = next.slice(next.findIndex(isSameAs(before.at(-1))) + 1)
        arrivedIds.value = added.map(({ id }) => id)
        // A short row would otherwise leave the view near the bottom, and nothing would tell of it.
        if (isBurst(added, isOwn) || stays) anchor.fallBehind()
      }

      const isFollowing = anchor.isNearBottom.value && !isCut
      toBottom = isFollowing && !stays && hasArrived
      if (isFollowing && !stays) anchor.drop()
      else anchor.hold()
    },
    { flush: 'pre' },
  )
  watch(
    [slots, dividerIndex, rows],
    () => {
      anchor.restoreAfterChange()
      if (toBottom && !jumps.isJumping.value) anchor.scrollBy(-anchor.offset())
      // No scroll event tells that the bottom is reached if a whole burst fits without scrolling, or if
      // its messages are deleted.
      const isReached = !canScroll() || (hasLostNewest && anchor.isAtBottom())
      if (!anchor.isNearBottom.value && isReached) anchor.settle()
    },
    { flush: 'post' },
  )

  const canScroll = (): boolean =>
    Boolean(scroller.value && scroller.value.scrollHeight > scroller.value.clientHeight)

  /** Counts only unread rows, because synced history can arrive by the hundreds. */
  function isBurst(arrived: typeof rows.value, own: boolean): boolean {
    if (jumps.goingToBottom.value) return false
    const readMark = store.readMarkFor(chatId)
    const added = arrived.filter(
      (row) => !ownIds.value.has(row.senderAvatarId) && orderKeyOf(row) > readMark,
    ).length
    const now = Date.now()
    const sinceLast = now - lastArrival
    if (added) lastArrival = now
    return arrivalUnsticks({ own, added, sinceLast })
  }

  return { arrivedIds }
}
