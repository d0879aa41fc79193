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
  const refresh = () => void Object.assign(capabilities, read())
  // An updated node can offer more than the one before it.
  const stops = [node.onAnnounced(refresh), node.onReopen(refresh)]
  onScopeDispose(() => stops.forEach((stop) => stop()))
  return capabilities
}
