import { onScopeDispose, readonly, type Ref, shallowRef } from 'vue'
import type { CommandName, ViewName } from '@/client/contract/types'
import { chatContract } from './chat-contract'

/** Whether the messaging client supports a view or command. Follows a local node that is updated. */
export function useSupported(name: ViewName | CommandName): Readonly<Ref<boolean>> {
  const contract = chatContract()
  const isSupported = shallowRef(contract.supports(name))
  onScopeDispose(contract.onAnnounced(() => (isSupported.value = contract.supports(name))))
  return readonly(isSupported)
}
