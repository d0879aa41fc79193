/*
 * Collects sizes from the chat caches, the lifecycle manager, the media cache and the page's
 * elements into one plain object. It first gathers the IDs of the chats that these sources know,
 * then builds one row per chat by asking each source about that ID. Page-wide totals stand beside
 * the rows.
 */
import { chatState } from '@/chat/chat-state'
import { getChatLifecycleManager } from '@/chat/shared-chat-service'
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'

/**
 * Derived from the returned object, so a field added there reaches this type and `ChatMemory`
 * without further edits.
 */
export type MemorySnapshot = ReturnType<typeof takeMemorySnapshot>
export type ChatMemory = MemorySnapshot['chats'][number]

/** Reads what the page keeps in memory for chats. Changes nothing. */
export function takeMemorySnapshot(now = Date.now()) {
  const {
    messageListRegistry: lists,
    membershipCache,
    reactionCache,
    receiptCache,
    renderedChats,
  } = chatState()
  const lifecycle = getChatLifecycleManager()
  const rendered = new Map(renderedChats.snapshot().map((chat) => [chat.chatId, chat]))
  // The set merges the sources, so a chat known to several of them gets one row. A chat found only
  // in `membershipCache` gets no row, though `membershipLists` counts it.
  const chatIds = new Set([
    ...lists.keys(),
    ...lifecycle.openChatIds,
    ...rendered.keys(),
    ...reactionCache.chatIds(),
    ...receiptCache.chatIds(),
  ])

  function rowOf(chatId: string) {
    // A chat that is not rendered has 0 renderers and no expiry. Its `ttlLeftMs` is then
    // undefined, which differs from 0: an expiry of 5000 at a `now` of 8000 gives 0, not -3000.
    const { renderers = 0, expiresAt } = rendered.get(chatId) ?? {}
    const open = lifecycle.getOpenChat(chatId)
    return {
      chatId,
      messages: lists.get(chatId)?.length,
      lifecycleStatus: open?.status,
      lifecycleOpenedAt: open?.openedAt.getTime(),
      renderers,
      ttlLeftMs: expiresAt === undefined ? undefined : Math.max(0, expiresAt - now),
      members: membershipCache.get(chatId)?.activeCount(),
      reactions: reactionCache.countForChat(chatId),
      receipts: receiptCache.countForChat(chatId),
    }
  }

  // The rows with the most renderers come first. Equal counts are ordered by chat ID, so that the
  // order does not depend on which source named a chat first.
  return {
    takenAt: now,
    heap: readHeap(),
    totals: {
      messageLists: lists.size,
      messages: lists.getStats().totalMessages,
      membershipLists: membershipCache.keys().length,
      reactionMessages: reactionCache.size,
      receiptMessages: receiptCache.size,
      openChats: lifecycle.openChatIds.length,
      presence: rendered.size,
      ttlMs: renderedChats.ttlMs,
    },
    media: getMediaBlobCache().stats(),
    dom: countElements(),
    chats: Array.from(chatIds, rowOf).sort(
      (one, other) => other.renderers - one.renderers || one.chatId.localeCompare(other.chatId),
    ),
  }
}

function readHeap() {
  // Only some browsers have `performance.memory`, so the DOM types lack it.
  const { memory } = performance as { memory?: { usedJSHeapSize: number; totalJSHeapSize: number } }
  return memory && { used: memory.usedJSHeapSize, total: memory.totalJSHeapSize }
}

function countElements() {
  // Outside a page, such as in a worker, the queries below would throw.
  if (!globalThis.document) return undefined
  const count = (selector: string) => document.querySelectorAll(selector).length
  return {
    nodes: document.getElementsByTagName('*').length,
    pages: count('.nav-host > .ion-page'),
    messageLists: count('[data-testid="messages-scroll-wrapper"]'),
    renderedRows: count('[data-message-id]'),
    modals: count('ion-modal'),
  }
}
