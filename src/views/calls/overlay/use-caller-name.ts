import { computed, type ComputedRef, shallowReactive, watch } from 'vue'
import { logError } from '@/base/errors'
import type { CallView } from '@/calls/service/types'
import { callService } from '@/stores/calls'
import { useChatStore } from '@/stores/chat'
import { waitForMember } from '@/stores/member-waits'
import { shortDidLabel } from '@/protocol/crypto/did'
import { useDisplayName } from '../../people/display-name'

/**
 * Returns the name of who calls. If it is not known yet, the chat's members are read. As long as it is not known who it
 * is, returns the chat's name.
 */
export function useCallerName(call: () => CallView | undefined): ComputedRef<string> {
  const { displayName } = useDisplayName()
  const store = useChatStore()
  /** Names that were read, by DID. */
  const learned = shallowReactive(new Map<string, string>())

  const knownName = ({ chatId, caller }: CallView): string | undefined =>
    displayName(caller?.did, chatId, '') || learned.get(caller?.did ?? '')

  watch(
    call,
    (shown) => {
      const did = shown?.caller?.did
      if (!did || knownName(shown)) return
      waitForMember(store.facade, shown.chatId, (all) => all.find((member) => member.did === did))
        .then((member) => member?.name && learned.set(did, member.name))
        .catch(logError('[CallOverlay]'))
    },
    { immediate: true },
  )

  return computed(() => {
    const shown = call()
    if (!shown) return ''
    if (!shown.caller) return store.rowOf(shown.chatId)?.title ?? ''
    const fromOffer = callService()?.observedCall(shown.chatId)?.fromName
    return knownName(shown) || fromOffer || shortDidLabel(shown.caller.did)
  })
}
