import { bridgeSpaceSource } from '@/files/space/bridge-space-source'
import type { SpaceViewSource } from '@/files/space/types'
import { getStorageBridge } from '@/platform/native/storage'
import type { ChatDatabase } from '@/storage/database'
import { chunkReportSpaceSource } from './chunk-report-space-source'
import type { ChatSpace } from './space'

/** Returns the source for whatever holds the chunks of this page: the shell or its own database. */
export function chooseSpaceSource({
  db,
  space,
}: {
  db: ChatDatabase
  space: ChatSpace
}): SpaceViewSource {
  const bridge = getStorageBridge()
  return bridge ? bridgeSpaceSource(bridge, db) : chunkReportSpaceSource(space)
}
