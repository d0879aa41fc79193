import type { NodeRecord } from '../readers'
import type { RowCache } from './row-cache'

/** What a mapper gets besides the state that the node has sent. */
export interface ViewContext {
  /** The parameters that the view is watched with. */
  params: NodeRecord
  rows: RowCache
  /** Whether a message counts as sent only once a relay has taken it. */
  tellsRelayed: boolean
}
