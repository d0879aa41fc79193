import { computed, type MaybeRefOrGetter, toValue } from 'vue'
import { MAX_RECEIPT_MEMBERS, NO_RECEIPTS } from '@/chat/signals/caches'
import { chatState } from '@/chat/chat-state'

export { MAX_RECEIPT_MEMBERS }

/** Whether the chat's members tell each other what they have read. Reactive. */
export function hasReadReceipts(chatId: string): boolean {
  const { membershipCache } = chatState()
  membershipCache.versionOf(chatId)
  return (membershipCache.get(chatId)?.activeCount() ?? 0) <= MAX_RECEIPT_MEMBERS
}

/** Returns a message's read receipts as reactive values. */
export function useReadStatus(messageId: MaybeRefOrGetter<string | undefined>) {
  const { receiptCache } = chatState()
  const status = computed(() => {
    const id = toValue(messageId)
    if (!id) return NO_RECEIPTS
    receiptCache.getVersion(id)
    return receiptCache.getStatus(id)
  })
  const readerCount = computed(() => status.value.readerCount)
  return { status, readerCount, isReadByOthers: computed(() => readerCount.value > 0) }
}
