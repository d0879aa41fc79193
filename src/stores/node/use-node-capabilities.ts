import { reactive } from 'vue'
import { useSupported } from '../chat/use-supported'

export interface NodeCapabilities {
  calls: boolean
  folders: boolean
}

/** Returns the optional features that the messaging client offers. */
export const useNodeCapabilities = (): Readonly<NodeCapabilities> =>
  reactive({ calls: useSupported('call'), folders: useSupported('folders') })
