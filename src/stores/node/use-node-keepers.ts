import { onScopeDispose, shallowRef } from 'vue'
import type { CommandAnswer, CommandValues, ViewValues } from '@/client/contract/types'
import { nodeFacade } from '@/client/node/current-node'

export type NodeKeeper = ViewValues['keepers']['keepers'][number]

/** Kept between the screens, so that a menu has its entries at once. */
const keepers = shallowRef<readonly NodeKeeper[]>([])

/** Follows the keepers of the local node, if one runs and has any to offer. */
export function useNodeKeepers() {
  const node = nodeFacade()
  const viaNode = node?.supports('keepers') ?? false
  if (node && viaNode)
    onScopeDispose(
      node.watch('keepers', {}, (view) => (keepers.value = view.keepers), { origin: 'auto' }),
    )

  async function invite(
    chat: string,
    keeper: string,
    confirmed?: boolean,
  ): Promise<CommandAnswer<CommandValues['keeper.invite']>> {
    if (node)
      return node.command('keeper.invite', { chat, keeper, ...(confirmed && { confirmed }) })
    return {
      ok: false,
      code: 'unsupported',
      message: 'Without a node, the page invites keepers itself',
    }
  }

  return { viaNode, keepers, invite }
}
