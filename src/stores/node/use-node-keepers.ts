import { onScopeDispose, shallowRef } from 'vue'
import type { CommandAnswer, CommandValues, ViewValues } from '@/client/contract/types'
import { chatContract } from '../chat/chat-contract'

export type NodeKeeper = ViewValues['keepers']['keepers'][number]

/** Kept between the screens, so that a menu has its entries at once. */
const keepers = shallowRef<readonly NodeKeeper[]>([])

/** Follows the keepers of the local node, if one runs and has any to offer. */
export function useNodeKeepers() {
  const contract = chatContract()
  const viaNode = contract.supports('keepers')
  if (viaNode)
    onScopeDispose(
      contract.watch('keepers', {}, (view) => (keepers.value = view.keepers), { origin: 'auto' }),
    )

  const invite = (
    chat: string,
    keeper: string,
    confirmed?: boolean,
  ): Promise<CommandAnswer<CommandValues['keeper.invite']>> =>
    contract.command('keeper.invite', { chat, keeper, ...(confirmed && { confirmed }) })

  return { viaNode, keepers, invite }
}
