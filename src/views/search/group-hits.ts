import type { SearchHit } from '@/search/engine'

/** Groups search hits by chat. The groups are ordered by their first hit. */
export function groupHitsByChat(hits: readonly SearchHit[]): Map<string, SearchHit[]> {
  const groups = new Map<string, SearchHit[]>()
  for (const hit of hits) {
    const group = groups.get(hit.chatId)
    if (group) group.push(hit)
    else groups.set(hit.chatId, [hit])
  }
  return groups
}
