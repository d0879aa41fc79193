import { ConcurrencyLimiter } from '@/base/limiter'
import { sleep } from '@/base/sleep'
import { deviceFilesPlugin } from '../shell/phone'
import type { SavedCopy } from '../shell/types'
import { safeFileName } from './safe-file-name'
import { phoneStaging, stageBlob } from './stage-blob'

const DEFAULT_NAME = 'file'
/** How long the browser gets to start a download before its object URL is released. */
const DOWNLOAD_URL_LIFETIME_MS = 10_000
/** Browsers silently drop all but ten of the downloads that start at the same moment. */
const DOWNLOAD_GAP_MS = 150

const browserDownloads = new ConcurrencyLimiter(1)

/** Saves a blob to the user's downloads. `location` is empty if the browser took the download. */
export async function saveBlobToDevice(blob: Blob, givenName = ''): Promise<{ location: string }> {
  const name = safeFileName(givenName, DEFAULT_NAME)
  const plugin = deviceFilesPlugin()
  if (!plugin) {
    await browserDownloads.run(() => downloadInBrowser(blob, name))
    return { location: '' }
  }
  return phoneStaging.run(async () => {
    try {
      await stageBlob(plugin, name, blob)
      const saved = await plugin.saveToDownloads({ name, mime: mimeOf(blob) })
      assertSavedWhole(saved, blob.size)
      return saved
    } catch (error) {
      await plugin.discard({ name }).catch(() => {})
      throw error
    }
  })
}

/** Throws if the platform reports another size than the file has. */
export function assertSavedWhole({ location, size }: SavedCopy, expected: number): void {
  if (size !== undefined && size !== expected)
    throw new Error(`${location} has ${size} bytes instead of ${expected}`)
}

/** Opens the share sheet. Returns false only if sharing is unavailable, not if the user cancels. */
export async function shareBlob(blob: Blob, givenName = ''): Promise<boolean> {
  const name = safeFileName(givenName, DEFAULT_NAME)
  const plugin = deviceFilesPlugin()
  if (!plugin) return shareInBrowser(new File([blob], name, { type: mimeOf(blob) }))
  await phoneStaging.run(async () => {
    await stageBlob(plugin, name, blob)
    await plugin.shareFile({ name, mime: mimeOf(blob) })
  })
  return true
}

const mimeOf = (blob: Blob): string => blob.type || 'application/octet-stream'

async function downloadInBrowser(blob: Blob, name: string): Promise<void> {
  const link = document.createElement('a')
  // The sender chose the blob's type, and the URL has the app's origin: it must never run as a page.
  link.href = URL.createObjectURL(blob.slice(0, blob.size, 'application/octet-stream'))
  link.download = name
  link.click()
  setTimeout(() => URL.revokeObjectURL(link.href), DOWNLOAD_URL_LIFETIME_MS)
  await sleep(DOWNLOAD_GAP_MS)
}

async function shareInBrowser(file: File): Promise<boolean> {
  const data = { files: [file] }
  if (!globalThis.navigator?.share || navigator.canShare?.(data) === false) return false
  try {
    await navigator.share(data)
    return true
  } catch (error) {
    return error instanceof Error && error.name === 'AbortError'
  }
}
