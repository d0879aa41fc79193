import { type ComputedRef, watch } from 'vue'
import { orderKeyOf } from '@/storage/messages/order'
import { arrivalUnsticks } from '../rules/following'
import type { TimelineSlot } from '../rules/rows'
import type { useAnchor } from './anchor'
import type { Timeline } from './context'
import type { useJumps } from './jumps'

/**
 * What the view does when rows come, go or change: at the newest row it goes along with a single new
 * one, else everything in view stays where it is.
 */
export function useFollowing(
  timeline: Timeline,
  slots: ComputedRef<readonly TimelineSlot[]>,
  anchor: ReturnType<typeof useAnchor>,
  jumps: ReturnType<typeof useJumps>,
) {
  const { chatId, store, scroller, rows, ownIds, hasNewer, dividerIndex, placementDone } = timeline
  /** Newer rows were missing at the end of the list. */
  let wasCut = hasNewer.value
  let lastArrival = 0
  let toBottom = false

  watch(
    [slots, dividerIndex, rows],
    ([, , next], [, , before]) => {
      const isCut = wasCut
      wasCut = hasNewer.value
      const newest = next.at(-1)
      const hasArrived = before.length > 0 && !before.some(({ id }) => id === newest?.id)
      const isOwn = ownIds.value.has(newest?.senderAvatarId)
      if (hasArrived && !isCut && placementDone.value && isBurst(next, before, isOwn))
        anchor.isNearBottom.value = false

      const isFollowing = anchor.isNearBottom.value && !isCut
      const stays = hasArrived && !isOwn && !anchor.isAtBottom() && !jumps.goingToBottom.value
      toBottom = isFollowing && !stays && hasArrived
      if (isFollowing && !stays) anchor.drop()
      else anchor.hold()
    },
    { flush: 'pre' },
  )
  watch(
    [slots, dividerIndex, rows],
    () => {
      anchor.holdOn()
      if (toBottom && !jumps.goingToBottom.value) anchor.scrollBy(-anchor.offset())
      // There was room for all that came at once: nobody can scroll to it.
      if (!anchor.isNearBottom.value && !canScroll()) anchor.settle()
    },
    { flush: 'post' },
  )

  const canScroll = (): boolean =>
    Boolean(scroller.value && scroller.value.scrollHeight > scroller.value.clientHeight)

  /** Only what is unread counts: older history may come in hundreds. */
  function isBurst(next: typeof rows.value, before: typeof rows.value, own: boolean): boolean {
    if (jumps.goingToBottom.value) return false
    const readMark = store.readMarkFor(chatId)
    const known = next.findIndex(({ id }) => id === before.at(-1)?.id)
    const added = next
      .slice(known + 1)
      .filter((row) => !ownIds.value.has(row.senderAvatarId) && orderKeyOf(row) > readMark).length
    const now = Date.now()
    const sinceLast = now - lastArrival
    if (added) lastArrival = now
    return arrivalUnsticks({ own, added, sinceLast })
  }
}
