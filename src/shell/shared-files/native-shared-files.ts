import { logError } from '@/base/errors'
import { deviceFileUrl } from '@/files/shell/phone'
import type { AppPlugin, SharedFile, SharedFilesPlugin } from '@/platform/native/bridge'
import { nativePlatform } from '@/platform/native/native-platform'
import { shellPlugin } from '@/platform/native/plugins'

export type { SharedFile } from '@/platform/native/bridge'

const plugin = (): SharedFilesPlugin | undefined =>
  nativePlatform.hasNativeFilePicker ? shellPlugin('SharedFiles') : undefined

/** Shows the phone's own file picker. Release the copies that it returns when done with them. */
export async function pickFiles({
  multiple = true,
  types = [],
}: { multiple?: boolean; types?: string[] } = {}): Promise<SharedFile[]> {
  const picked = await plugin()?.pick({ multiple, ...(types.length && { types }) })
  return picked?.files ?? []
}

export async function readSharedFile({ path, name, mime }: SharedFile): Promise<File> {
  const response = await fetch(deviceFileUrl(path))
  if (!response.ok) throw new Error(`Не прочитать ${name}: HTTP ${response.status}`)
  return new File([await response.blob()], name, { type: mime })
}

/** Deletes the shell's copy. A failure is only logged. */
export async function releaseSharedFile({ path }: Pick<SharedFile, 'path'>): Promise<void> {
  try {
    await plugin()?.release({ path })
  } catch (error) {
    console.warn('[SharedFiles] A copy was not deleted:', error)
  }
}

let isWatching = false

/** Passes on the files that are shared into the app from now on, and those that wait already. */
export async function startSharedFilesWatch(onFiles: (files: SharedFile[]) => void): Promise<void> {
  const shared = plugin()
  if (!shared || isWatching) return
  isWatching = true
  const drain = createDrain(shared, onFiles)
  const app = shellPlugin<AppPlugin>('App')
  const noListener = logError('[SharedFiles] New files are not announced:')
  shared.addListener('sharedFilesReceived', drain).catch(noListener)
  app?.addListener('resume', drain).catch(noListener)
  await drain()
}

/**
 * Returns a function that takes the waiting files from the shell, one call at a time. A call that
 * comes while another runs makes that one ask again.
 */
export function createDrain(
  shared: Pick<SharedFilesPlugin, 'consumePending'>,
  onFiles: (files: SharedFile[]) => void,
): () => Promise<void> {
  let isDraining = false
  let mustAskAgain = false
  return async () => {
    mustAskAgain = true
    if (isDraining) return
    isDraining = true
    try {
      while (mustAskAgain) {
        mustAskAgain = false
        const { found, files = [] } = await shared.consumePending()
        if (found && files.length) onFiles(files)
      }
    } catch (error) {
      console.warn('[SharedFiles] The shared files were not read:', error)
    }
    isDraining = false
  }
}
