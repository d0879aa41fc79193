import { type Ref, shallowRef, watch } from 'vue'
import type { ContractClient } from '@/client/contract/types'
import { watchView } from '@/stores/chat/watch-view'

/** Returns the ids of a chat's deleted files. They are only watched while `isNeeded` holds. */
export function useDeletedFiles(
  contract: ContractClient,
  chat: string,
  isNeeded: () => boolean,
): Readonly<Ref<ReadonlySet<string>>> {
  const deleted = shallowRef<ReadonlySet<string>>(new Set())
  const follow = () =>
    watchView(contract, 'files', { chat }, undefined, ({ files }) => {
      const ids = files.filter((file) => file.deleted).map(({ id }) => id)
      const isSame = ids.length === deleted.value.size && ids.every((id) => deleted.value.has(id))
      if (!isSame) deleted.value = new Set(ids)
    })
  watch(isNeeded, (needed, _, onCleanup) => needed && onCleanup(follow()), { immediate: true })
  return deleted
}
