import type { NodeClient } from '@/client/contract/types'
import { createNodeFiles } from '@/client/node/files/create-node-files'
import { filePorts } from '@/files/ports'
import { fileStorePorts } from '@/stores/files/ports'

const never = (): Promise<never> => new Promise(() => {})

/** Lets the screens and the media cache read files from the local node. */
export function wireNodeFiles(client: NodeClient): void {
  const nodeFiles = createNodeFiles(client)
  filePorts.fill({ hasNode: () => true, nodeMedia: () => nodeFiles.media })
  // The page's own file service never starts, so its callers need not load the engine to wait for it.
  fileStorePorts.fill({ whenFileService: never, whenMediaPreloader: never, nodeFiles })
}
