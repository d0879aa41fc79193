import { shallowReactive, watch } from 'vue'
import type { PoolEntry } from '@/client/contract/types'
import { useChatStore } from '@/stores/chat'

/** Loads the keys of the given pools by pool id. A refused key is requested again on any change. */
export function usePoolKeys(pools: () => readonly PoolEntry[]): ReadonlyMap<string, string> {
  const store = useChatStore()
  // A pool's id is derived from its key, so an entry never goes out of date.
  const keys = shallowReactive(new Map<string, string>())

  async function loadMissing(listed: readonly PoolEntry[]): Promise<void> {
    for (const { id, slug } of listed) {
      if (keys.has(id)) continue
      const answer = await store.poolKeyOf({ pool: id })
      if (answer.ok) keys.set(id, answer.value.key)
      else console.warn(`[pools] Ключ пула ${slug} не отдан (${answer.code}):`, answer.message)
    }
  }
  watch(pools, loadMissing, { immediate: true })
  return keys
}
