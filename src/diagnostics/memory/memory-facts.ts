/*
 * Turns a memory snapshot into rows of translated labels and formatted values. One function covers
 * the page-wide totals, the other the counted page elements. Both only format numbers that the
 * snapshot already holds, so neither measures anything itself.
 */
import { translate as t } from '@/locales'
import { type Fact, fact } from '../fact'
import type { MemorySnapshot } from './take-memory-snapshot'

/**
 * Counts 1024 × 1024 bytes as one megabyte, so 1,572,864 bytes become "1.5".
 */
const megabytes = (bytes: number): string => (bytes / 1_048_576).toFixed(1)

/**
 * Rounds to the nearest second: 1499 ms give "1s", 1500 ms give "2s".
 */
export const formatSeconds = (ms: number): string => `${Math.round(ms / 1000)}s`

export function totalFacts({ heap, totals, media }: MemorySnapshot): Fact[] {
  // Browsers without heap figures get a text here, because a fact without a value would not be
  // shown.
  const heapText = heap
    ? `${megabytes(heap.used)} / ${megabytes(heap.total)} MB`
    : t('memory.heap_unavailable')
  const mediaText = t('memory.media_blobs_value', {
    files: media.entries,
    held: media.held,
    mb: megabytes(media.bytes),
    idleMb: megabytes(media.idleBytes),
  })
  return [
    fact('memory.heap', heapText, 'memory-heap'),
    fact(
      'memory.message_lists',
      `${totals.messageLists} / ${totals.messages}`,
      'memory-message-lists',
    ),
    fact('memory.open_chats', totals.openChats, 'memory-open-chats'),
    fact('memory.presence', totals.presence, 'memory-presence'),
    fact('memory.ttl', formatSeconds(totals.ttlMs), 'memory-ttl'),
    fact('memory.membership_lists', totals.membershipLists),
    fact('memory.reactions_receipts', `${totals.reactionMessages} / ${totals.receiptMessages}`),
    fact('memory.media_blobs', mediaText, 'memory-media-blobs'),
  ]
}

/**
 * The snapshot has no `dom` where there is no document, so callers must check for that first.
 */
export const domFacts = (dom: NonNullable<MemorySnapshot['dom']>): Fact[] => [
  fact('memory.dom_nodes', dom.nodes, 'memory-dom-nodes'),
  fact('memory.dom_pages', dom.pages, 'memory-dom-pages'),
  fact('memory.dom_lists', `${dom.messageLists} / ${dom.renderedRows}`, 'memory-dom-lists'),
  fact('memory.dom_modals', dom.modals),
]
