/*
 * Turns a message id, given as a value, ref or getter, into computed receipts that also follow a
 * change of the id.
 */
import { computed, type MaybeRefOrGetter, toValue } from 'vue'
import { NO_RECEIPTS } from '@/chat/signals/caches'
import { chatState } from '@/chat/chat-state'

/** Returns a message's read receipts as reactive values. */
export function useReadStatus(messageId: MaybeRefOrGetter<string | undefined>) {
  const { receiptCache } = chatState()
  const status = computed(() => {
    const id = toValue(messageId)
    if (!id) return NO_RECEIPTS
    // The result is dropped; the call matters only for its effect inside this computed.
    receiptCache.getVersion(id)
    return receiptCache.getStatus(id)
  })
  const readerCount = computed(() => status.value.readerCount)
  return { status, readerCount, isReadByOthers: computed(() => readerCount.value > 0) }
}
