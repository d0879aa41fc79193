/*
 * Picks where the view of used storage gets its data. A node takes precedence over the shell's
 * storage bridge, and the page's own chunk report is the fallback. Only the node source receives
 * `budget`, only the bridge source `db`, and only the fallback `space`.
 */
import { chunkReportSpaceSource } from '@/chat/space/chunk-report-space-source'
import type { ChatSpace } from '@/chat/space/space'
import { bridgeSpaceSource } from '@/files/space/bridge-space-source'
import type { SpaceViewSource } from '@/files/space/types'
import { getStorageBridge } from '@/platform/native/storage'
import type { ChatDatabase } from '@/storage/database'
import { nodeFacade } from './node/current-node'
import { nodeSpaceSource } from './node/node-space-source'

/** Returns the source for whatever holds this device's chunks: a node, the shell or the page. */
export function chooseSpaceSource(
  { db, space }: { db: ChatDatabase; space: ChatSpace },
  budget: () => number | null,
): SpaceViewSource {
  const node = nodeFacade()
  if (node) return nodeSpaceSource(node, budget)
  const bridge = getStorageBridge()
  return bridge ? bridgeSpaceSource(bridge, db) : chunkReportSpaceSource(space)
}
