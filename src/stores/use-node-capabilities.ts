import { onScopeDispose, shallowReactive } from 'vue'
import { nodeFacade } from '@/client/node/current-node'

export interface NodeCapabilities {
  calls: boolean
  folders: boolean
}

/** Returns the optional features that the local node offers, or those of the page without one. */
export function useNodeCapabilities(): Readonly<NodeCapabilities> {
  const node = nodeFacade()
  if (!node) return { calls: true, folders: false }
  const read = () => ({ calls: node.supports('call'), folders: node.supports('folders') })
  const capabilities = shallowReactive(read())
  onScopeDispose(node.onAnnounced(() => Object.assign(capabilities, read())))
  return capabilities
}
