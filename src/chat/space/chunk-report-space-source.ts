/*
 * Adapts a `ChatSpace` to the `SpaceViewSource` interface: `view` turns its report into figures,
 * and the other methods pass their calls on to it.
 */
import { CHAT_CLASS_DIRECT, CHAT_CLASS_GROUP, CHAT_CLASS_UNKNOWN } from '@/files/space/eviction'
import type { SpaceViewSource } from '@/files/space/types'
import type { ChatSpace } from './space'

/** Measures and frees the space of the chunks that the page itself stores. */
export const chunkReportSpaceSource = (space: ChatSpace): SpaceViewSource => ({
  // Chunks of unknown class count as only here, like those of direct chats. Without limits,
  // `quota` and `free` are null; usage over the quota gives 0 free.
  async view() {
    const [report, heldForever] = await Promise.all([space.report(), space.heldForever()])
    const { chunks, byClass, quota: limits, budget = null } = report
    return {
      usage: chunks.bytes,
      quota: limits?.quota ?? null,
      budget,
      free: limits ? Math.max(0, limits.quota - limits.usage) : null,
      recoverable: byClass[CHAT_CLASS_GROUP].bytes,
      onlyHere: byClass[CHAT_CLASS_DIRECT].bytes + byClass[CHAT_CLASS_UNKNOWN].bytes,
      chunks,
      copies: { bytes: 0, count: 0 },
      heldForever,
    }
  },

  onlyHereByChat: () => space.onlyHereByChat(),
  findCopies: (onFound) => space.findCopies(onFound),
  unconfirmedBytes: (chat) => space.unconfirmedBytes(chat),
  dropOnlyHere: (chat) => space.dropOnlyHere(chat),

  async reclaim(wanted, options) {
    // The result keeps only the two byte counts.
    const { bytes, short } = await space.freeUp(wanted, options)
    return { bytes, short }
  },
})
