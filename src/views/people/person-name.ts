import { useBlockedList, useBlockedPersonName } from '@/stores/blocked-list'
import { screenState } from '@/stores/screen-state'
import { placeholderName, useDisplayName } from './display-name'

/** Names the author of a message, quote, typing indicator or search hit. */
export function usePersonName() {
  const { people: blocked, isPersonBlocked } = useBlockedList()
  const blockedName = useBlockedPersonName()
  const { displayName } = useDisplayName()
  const { membershipCache } = screenState()

  /** `id` is a DID or an avatar id. A blocked person's own name is never shown. Reactive. */
  function personName(chatId: string | undefined, id: string | undefined, fallback?: string) {
    if (id && blocked.value.size) {
      const did = membershipCache.resolveMember(chatId ?? '', id)?.did ?? id
      if (isPersonBlocked(did)) return blockedName(did)
    }
    return displayName(id, chatId, fallback || (id && placeholderName(id)))
  }

  return { personName }
}
